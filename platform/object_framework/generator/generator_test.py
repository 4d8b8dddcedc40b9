"""What the generator refuses, with the place that it names, and which files it writes."""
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

# The text after START, the line of the mistake in it, and what is said about it.
MISTAKES = [
    ("data Bread {\n    weight int\n", 3, "a property or } expected, found the end of the file"),
    ("data Bread {\n    weight integer\n}", 2, "there is no type integer"),
    ("data Bread {\n    weight int[\n}", 2, "] expected, found the end of the line"),
    ("data Bread {\n    weight int secret secret\n}", 2, "secret is given twice"),
    ("data Bread {\n    weight int optional\n}", 2, "the end of the line expected, found optional"),
    ("data Bread {\n    weight = 3\n}", 2, "'=' has no meaning here"),
    ("data Bread {\n    weight int\n    weight int?\n}", 3, "shop.Bread has a property weight already"),
    ("data Bread {\n    weight int\n}\ndata Rye extends Bread {\n    weight int\n}", 5,
     "shop.Bread has a property weight already"),
    ("data Bread\ndata Bread", 2, "shop.Bread is declared twice"),
    ('data Bread\ndata Roll "Bread"', 2, 'the wire name "Bread" is taken by shop.Bread'),
    ('data Bread ""', 1, '"" is no name for the wire'),
    ('data Bread "white bread"', 1, '"white bread" is no name for the wire'),
    ('interface Counter {\n    sell "<Sell"()\n}', 2, '"<Sell" is no name for the wire'),
    ("data Shelf.Bread", 1, "there is no type shop.Shelf that Bread could belong to"),
    ("data Bread since version7", 1, "there is no version shop.version.version7"),
    ("data Bread extends Rye\ndata Rye extends Bread", 1, "shop.Bread extends itself"),
    ("data Bread extends ardl.MethodFault", 1, "ardl.MethodFault is no data"),
    ("data Counter.Bread\ndata CounterBread\ninterface Counter", 1,
     "shop.Counter.Bread and shop.CounterBread both become Shop::CounterBread"),
    ("enum Grain { rye wheat Rye }", 1, "shop.Grain has the value rye twice; case doesn't count"),
    ("enum Grain { rye }\ndata Bread {\n    grain Grain?\n}", 3,
     "grain can't be an enumeration here: let it be its text"),
    ("data Bread\nenum Bread.Grain { rye }\ndata Roll {\n    grain Bread.Grain\n}", 4,
     "grain: shop.Bread.Grain is for its owner only"),
    ("fault Stale from age", 1, "shop.Stale has no property age of its own"),
    ("interface Counter {\n    sell(bread: Bread)\n}", 2, "there is no type Bread"),
    ("interface Counter {\n    sell() throws MethodFault\n}", 2,
     "there is no type MethodFault here, but ardl.MethodFault"),
    ("interface Counter {\n    sell(next: Counter)\n}", 2, "next: an interface is named by ref shop.Counter"),
    ("data Bread\ninterface Counter {\n    sell(bread: ref Bread)\n}", 3,
     "bread: shop.Bread is no interface, so ref can't name it"),
    ("data Bread\ninterface Counter {\n    sell() throws Bread\n}", 3, "shop.Bread is no fault"),
    ("interface Counter {\n    sell()\n    sell()\n}", 3, 'the wire name "Sell" is taken by shop.Counter.sell'),
    ('interface Counter {\n    sell()\n    sell "SellMore"()\n}', 3, "sell and sell both become Sell"),
    ("interface Counter {\n    getBread()\n    bread string\n}", 2, "getBread and bread both become GetBread"),
    ("data Bread {\n    Bread int\n}", 2, "Bread and the class itself both become Bread"),
    ("interface Counter {\n    counter \"Tell\"()\n}", 2, "counter and the class itself both become Counter"),
    ("data Bread {\n    Grain int\n}\ndata Bread.Grain", 2, "Grain and the type shop.Bread.Grain both become Grain"),
    ("data Bread {\n    delete int\n    delete_ int\n}", 3, "delete_ and delete both become delete_"),
    ("fault Stale {\n    Exception int\n}", 2, "Exception and a member of each class both become Exception"),
    ("data Bread {\n    _Clone int\n}", 2, "'_' has no meaning here"),
    ("data union", 1, "union is a word of C++, where a type can't have it"),
    ("interface Counter {\n    sell(count: int, count: long)\n}", 2, "sell has two parameters count"),
    ("data Bread\nnamespace shop.back since version1\ndata Bread \"Old\"\ndata Shelf {\n    bread Bread\n}", 5,
     "Bread may be shop.back.Bread or shop.Bread: write it out"),
    ("shelf Bread", 1,
     "shelf is no declaration: data, fault, enum, interface, namespace, versions or register expected"),
]


class GeneratorTest(unittest.TestCase):
    def setUp(self):
        folder = self.enterContext(tempfile.TemporaryDirectory())
        self.enterContext(contextlib.chdir(folder))
        pathlib.Path("base.schema").write_text(BASE)

    def generate(self, text):
        """What the generator says; empty when it succeeds."""
        pathlib.Path("shop.schema").write_text(START + text)
        arguments = ["generate.py", "out", "--registration", "shop_registration.cpp", "--skeletons", "shop_skeletons.h",
                     "--library", "base.schema", "--library", "shop.schema"]
        with mock.patch.object(sys, "argv", arguments):
            try:
                generate.main()
            except SystemExit as end:
                return str(end)
        return ""

    def test_mistakes_are_named_with_their_place(self):
        for text, line, message in MISTAKES:
            with self.subTest(text=text):
                self.assertEqual(self.generate(text), f"shop.schema:{line + START.count(chr(10))}: {message}")
                self.assertFalse(os.path.exists("out"), "nothing is written after a mistake")

    def test_only_files_whose_text_changed_are_written(self):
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
