"""Tests which mistakes the generator reports, and which files it writes."""
import contextlib
import os
import pathlib
import sys
import tempfile
import unittest
from unittest import mock

import generate

BASE = """versions ardl {
    release version1 "1"
}
namespace ardl since version1
fault MethodFault
"""
START = """versions shop {
    release version1 "1"
}
namespace shop since version1
"""

# Each case contains the text that follows START, the line in this text that has a mistake, and the error message.
MISTAKES = [
    ("data Bread {\n    weight int\n", 3, "expected a property or }, found the end of the file"),
    ("data Bread {\n    weight integer\n}", 2, "there is no type integer"),
    ("data Bread {\n    weight int[\n}", 2, "expected ], found the end of the line"),
    ("data Bread {\n    weight int secret secret\n}", 2, "secret is used twice"),
    ("data Bread {\n    weight int optional\n}", 2, "expected the end of the line, found optional"),
    ("data Bread {\n    weight = 3\n}", 2, "unexpected character '='"),
    ("data Bread {\n    weight int\n    weight int?\n}", 3, "shop.Bread already has a property weight"),
    ("data Bread {\n    weight int\n}\ndata Rye extends Bread {\n    weight int\n}", 5,
     "shop.Bread already has a property weight"),
    ("data Bread\ndata Bread", 2, "shop.Bread is declared twice"),
    ('data Bread\ndata Roll "Bread"', 2, 'the wire name "Bread" is already used by shop.Bread'),
    ('data Bread ""', 1, '"" isn\'t a valid wire name'),
    ('data Bread "white bread"', 1, '"white bread" isn\'t a valid wire name'),
    ('interface Counter {\n    sell "<Sell"()\n}', 2, '"<Sell" isn\'t a valid wire name'),
    ("data Shelf.Bread", 1, "Bread is nested in shop.Shelf, which doesn't exist"),
    ("data Bread since version7", 1, "there is no version shop.version.version7"),
    ("data Bread extends Rye\ndata Rye extends Bread", 1, "shop.Bread extends itself"),
    ("data Bread extends ardl.MethodFault", 1,
     "shop.Bread can't extend ardl.MethodFault, which isn't declared as data"),
    ("data Counter.Bread\ndata CounterBread\ninterface Counter", 1,
     "shop.Counter.Bread and shop.CounterBread would both be Shop::CounterBread in C++"),
    ("enum Grain { rye wheat Rye }", 1, "shop.Grain has the value rye twice, ignoring case"),
    ("enum Grain { rye }\ndata Bread {\n    grain Grain?\n}", 3,
     "grain can't be an enumeration here, use string instead"),
    ("data Bread\nenum Bread.Grain { rye }\ndata Roll {\n    grain Bread.Grain\n}", 4,
     "grain: only shop.Bread can use its enumeration shop.Bread.Grain"),
    ("fault Stale from age", 1, "shop.Stale doesn't declare a property age"),
    ("interface Counter {\n    sell(bread: Bread)\n}", 2, "there is no type Bread"),
    ("interface Counter {\n    sell() throws MethodFault\n}", 2,
     "there is no type MethodFault here, did you mean ardl.MethodFault?"),
    ("interface Counter {\n    sell(next: Counter)\n}", 2, "next: use ref shop.Counter, because it is an interface"),
    ("data Bread\ninterface Counter {\n    sell(bread: ref Bread)\n}", 3,
     "bread: shop.Bread isn't an interface, so it can't follow ref"),
    ("data Bread\ninterface Counter {\n    sell() throws Bread\n}", 3, "shop.Bread isn't a fault"),
    ("interface Counter {\n    sell()\n    sell()\n}", 3, 'the wire name "Sell" is already used by shop.Counter.sell'),
    ('interface Counter {\n    sell()\n    sell "SellMore"()\n}', 3, "sell and sell would both be Sell in C++"),
    ("interface Counter {\n    getBread()\n    bread string\n}", 2, "getBread and bread would both be GetBread in C++"),
    ("data Bread {\n    Bread int\n}", 2, "Bread and the class itself would both be Bread in C++"),
    ("interface Counter {\n    counter \"Tell\"()\n}", 2, "counter and the class itself would both be Counter in C++"),
    ("data Bread {\n    Grain int\n}\ndata Bread.Grain", 2,
     "Grain and the type shop.Bread.Grain would both be Grain in C++"),
    ("data Bread {\n    delete int\n    delete_ int\n}", 3, "delete_ and delete would both be delete_ in C++"),
    ("fault Stale {\n    Exception int\n}", 2, "Exception and a member of every class would both be Exception in C++"),
    ("data Bread {\n    _Clone int\n}", 2, "unexpected character '_'"),
    ("data union", 1, "union is a C++ keyword, so it can't be the name of a type"),
    ("interface Counter {\n    sell(count: int, count: long)\n}", 2, "sell has two parameters named count"),
    ("data Bread\nnamespace shop.back since version1\ndata Bread \"Old\"\ndata Shelf {\n    bread Bread\n}", 5,
     "Bread is ambiguous, use shop.back.Bread or shop.Bread"),
    ("shelf Bread", 1,
     "expected data, fault, enum, interface, namespace, versions or register, found shelf"),
]


class GeneratorTest(unittest.TestCase):
    def setUp(self):
        folder = self.enterContext(tempfile.TemporaryDirectory())
        self.enterContext(contextlib.chdir(folder))
        pathlib.Path("base.schema").write_text(BASE)

    def generate(self, text):
        """Runs the generator. Returns its error message, or an empty text if it succeeds."""
        pathlib.Path("shop.schema").write_text(START + text)
        arguments = ["generate.py", "out", "--registration", "shop_registration.cpp", "--skeletons", "shop_skeletons.h",
                     "--library", "base.schema", "--library", "shop.schema"]
        with mock.patch.object(sys, "argv", arguments):
            try:
                generate.main()
            except SystemExit as end:
                return str(end)
        return ""

    def test_reports_mistakes_with_their_file_and_line(self):
        for text, line, message in MISTAKES:
            with self.subTest(text=text):
                self.assertEqual(self.generate(text), f"shop.schema:{line + START.count(chr(10))}: {message}")
                self.assertFalse(os.path.exists("out"), "nothing is written after a mistake")

    def test_writes_only_files_that_have_changed(self):
        self.assertEqual(self.generate("data Bread"), "")
        files = [pathlib.Path("out", name) for name in ("shop.h", "shop.cpp", "shop_registration.cpp")]
        for file in files:
            os.utime(file, (0, 0))
        self.assertEqual(self.generate("data Bread // the daily one"), "")
        self.assertEqual([file.stat().st_mtime for file in files], [0, 0, 0])
        self.assertEqual(self.generate("data Bread {\n    weight int\n}"), "")
        self.assertEqual([file.stat().st_mtime != 0 for file in files], [True, True, False])


if __name__ == "__main__":
    unittest.main()
