"""Parses schema files into declarations. These still contain the names of other types as text, which model.py resolves.

README.md in this folder describes the language.
"""
import re
from dataclasses import dataclass, field


@dataclass(frozen=True)
class Place:
    file: str
    line: int


class SchemaError(Exception):
    def __init__(self, place, message):
        super().__init__(f"{place.file}:{place.line}: {message}")


@dataclass
class Item:
    """A property, a parameter or a method's result."""
    place: Place
    name: str
    type: str
    is_reference: bool = False
    is_array: bool = False
    is_optional: bool = False
    is_secret: bool = False
    needs: str | None = None
    since: str | None = None


@dataclass
class Method:
    place: Place
    name: str
    wire: str | None
    parameters: list[Item]
    result: Item | None = None
    needs: str | None = None
    throws: list[str] = field(default_factory=list)
    since: str | None = None
    is_marked: bool = False


@dataclass
class Declaration:
    """A data object, a fault, an enumeration or an interface."""
    place: Place
    kind: str
    namespace: "Namespace"
    name: str
    wire: str | None = None
    parent: str | None = None
    since: str | None = None
    made_from: list[str] = field(default_factory=list)
    properties: list[Item] = field(default_factory=list)
    methods: list[Method] = field(default_factory=list)
    values: list[str] = field(default_factory=list)


@dataclass
class Namespace:
    name: str
    cpp: str | None = None
    since: str | None = None
    has_full_wire_names: bool = False


@dataclass
class Version:
    place: Place
    kind: str
    name: str
    text: str
    release: str | None = None
    wire_namespace: str | None = None
    includes: list[str] = field(default_factory=list)


@dataclass
class VersionTable:
    place: Place
    namespace: str
    wire_namespace: str
    parents: list[str]
    product: str | None = None
    releases: list[str] = field(default_factory=list)
    versions: list[Version] = field(default_factory=list)


@dataclass
class File:
    path: str
    declarations: list[Declaration] = field(default_factory=list)
    version_tables: list[VersionTable] = field(default_factory=list)
    registered_first: list[str] = field(default_factory=list)


TYPE_KINDS = ("data", "fault", "enum", "interface")
VERSION_KINDS = ("release", "feature", "development", "disabled")
TOKEN = re.compile(r"""[ \t]+ | //[^\n]* | (?P<newline>\n) | (?P<text>"[^"\n]*") | (?P<word>[A-Za-z]\w*(?:\.[A-Za-z]\w*)*)
                       | (?P<mark>->|[(){}\[\]?,:])""", re.VERBOSE)
END = ("end", "the end of the file")


def split_into_tokens(path, text):
    """Splits a file into tokens. The end of a line is a token only where it can end a statement: not in parentheses,
    and not after a comma or an opening brace."""
    tokens = []
    line, position, depth = 1, 0, 0
    while position < len(text):
        match = TOKEN.match(text, position)
        if not match:
            raise SchemaError(Place(path, line), f"unexpected character {text[position]!r}")
        position = match.end()
        kind, value = match.lastgroup, match.group()
        if kind == "newline":
            if not depth and tokens and tokens[-1][1] not in ("\n", ",", "{"):
                tokens.append((kind, value, line))
            line += 1
        elif kind:
            depth += (value == "(") - (value == ")")
            tokens.append((kind, value, line))
    return tokens + [("newline", "\n", line), (*END, line)]


class Parser:
    def __init__(self, path, text):
        self.file = File(path)
        self.tokens = split_into_tokens(path, text)
        self.next = 0
        self.namespace = None

    # Tokens

    def place(self):
        return Place(self.file.path, self.tokens[self.next][2])

    def peek(self, ahead=0):
        return self.tokens[min(self.next + ahead, len(self.tokens) - 1)][1]

    def fail(self, expected):
        found = self.peek()
        found = "the end of the line" if found == "\n" else found
        raise SchemaError(self.place(), f"expected {expected}, found {found}")

    def take(self, kind, expected):
        found, value, _ = self.tokens[self.next]
        if found != kind:
            self.fail(expected)
        self.next += 1
        return value

    def word(self, expected):
        return self.take("word", expected)

    def name(self, expected):
        name = self.word(expected)
        if "." in name:
            raise SchemaError(self.place(), f"expected {expected}, found {name}")
        return name

    def text(self, expected):
        return self.take("text", expected)[1:-1]

    def accept(self, value):
        if self.peek() != value:
            return False
        self.next += 1
        return True

    def expect(self, value):
        if not self.accept(value):
            self.fail("the end of the line" if value == "\n" else value)

    def skip_lines(self):
        while self.accept("\n"):
            pass

    def words(self, expected):
        words = [self.word(expected)]
        while self.accept(","):
            words.append(self.word(expected))
        return words

    def optional_text(self):
        return self.text("") if self.peek().startswith('"') else None

    def clauses(self, across_lines=False, **known):
        """Reads the clauses at the end of a declaration, such as "since version20", and returns their values. `known`
        maps the first word of each allowed clause to the function that reads the rest. A clause may occur only once.
        With `across_lines`, clauses can also be on the following lines."""
        found = {}
        while True:
            if across_lines and self.peek() == "\n" and self.peek(1) in known and not self.begins_method(1):
                self.next += 1
            if self.peek() not in known:
                return found
            clause = self.peek()
            if clause in found:
                raise SchemaError(self.place(), f"{clause} is used twice")
            self.next += 1
            found[clause] = known[clause]()

    def begins_method(self, ahead=0):
        following = self.peek(ahead + 1)
        return following == "(" or following.startswith('"')

    # Declarations

    def parse(self):
        self.skip_lines()
        while self.peek() != END[1]:
            place, what = self.place(), self.word("a declaration")
            if what == "namespace":
                self.parse_namespace()
            elif what == "versions":
                self.parse_versions(place)
            elif what == "register":
                self.file.registered_first += self.words("a namespace or a type")
            elif what in TYPE_KINDS:
                self.parse_type(place, what)
            else:
                raise SchemaError(place, f"expected {', '.join(TYPE_KINDS)}, namespace, versions or register, "
                                         f"found {what}")
            self.expect("\n")
            self.skip_lines()
        return self.file

    def parse_namespace(self):
        name = self.word("a namespace")
        found = self.clauses(**{"as": lambda: self.text("a C++ namespace in quotes"), "since": self.version,
                                "fullWireNames": lambda: True})
        self.namespace = Namespace(name, found.get("as"), found.get("since"), "fullWireNames" in found)

    def version(self):
        return self.word("a version")

    def privilege(self):
        names = [self.word("a privilege")]
        while self.accept("and"):
            names.append(self.word("a privilege"))
        return " ".join(names)

    def parse_type(self, place, kind):
        if self.namespace is None:
            raise SchemaError(place, "a namespace statement is missing before the first type")
        declaration = Declaration(place, kind, self.namespace, self.word("the type's name"), self.optional_text())
        known = {"since": self.version}
        if kind in ("data", "fault"):
            known["extends"] = lambda: self.word("a type")
        if kind == "fault":
            known["from"] = lambda: self.words("a property")
        found = self.clauses(**known)
        declaration.since = found.get("since", self.namespace.since)
        declaration.parent = found.get("extends")
        declaration.made_from = found.get("from", [])
        if declaration.since is None:
            raise SchemaError(place, f"{declaration.name} has no version: add since to the type or its namespace")
        if self.accept("{"):
            self.skip_lines()
            while not self.accept("}"):
                if kind == "enum":
                    declaration.values.append(self.name("a value"))
                elif kind == "interface" and self.begins_method():
                    declaration.methods.append(self.parse_method())
                else:
                    declaration.properties.append(self.parse_property(kind == "interface"))
                self.skip_lines()
        self.file.declarations.append(declaration)

    def parse_property(self, of_interface):
        item = self.parse_item(self.name("a property or }"), secret=not of_interface, needs=of_interface)
        if self.peek() != "}":
            self.expect("\n")
        return item

    def parse_item(self, name, *, secret=False, needs=False, since=True):
        place = self.place()
        is_reference = self.accept("ref")
        item = Item(place, name, self.word("a type"), is_reference)
        if self.accept("["):
            self.expect("]")
            item.is_array = True
        item.is_optional = self.accept("?")
        known = {}
        if secret:
            known["secret"] = lambda: True
        if needs:
            known["needs"] = self.privilege
        if since:
            known["since"] = self.version
        found = self.clauses(**known)
        item.is_secret, item.needs, item.since = "secret" in found, found.get("needs"), found.get("since")
        return item

    def parse_method(self):
        place = self.place()
        method = Method(place, self.name("a method"), self.optional_text(), [])
        self.expect("(")
        while not self.accept(")"):
            name = self.name("a parameter")
            self.expect(":")
            method.parameters.append(self.parse_item(name, needs=True))
            if self.peek() != ")":
                self.expect(",")
        if self.accept("->"):
            method.result = self.parse_item("result", since=False)
        found = self.clauses(across_lines=True, needs=self.privilege, throws=lambda: self.words("a fault"),
                             since=self.version, marked=lambda: True)
        method.needs, method.throws = found.get("needs"), found.get("throws", [])
        method.since, method.is_marked = found.get("since"), "marked" in found
        if self.peek() != "}":
            self.expect("\n")
        return method

    def parse_versions(self, place):
        namespace = self.word("a namespace")
        found = self.clauses(**{"as": lambda: self.text("a name in quotes"),
                                "extends": lambda: self.words("a namespace")})
        table = VersionTable(place, namespace, found.get("as", namespace), found.get("extends", []))
        self.expect("{")
        self.skip_lines()
        while not self.accept("}"):
            place, kind = self.place(), self.word("a version or }")
            if kind == "product":
                table.product = self.text("the product's name")
                table.releases = [self.text("a release")]
                while self.accept(","):
                    table.releases.append(self.text("a release"))
            elif kind in VERSION_KINDS:
                table.versions.append(self.parse_version(place, kind))
            else:
                raise SchemaError(place, f"expected product, {', '.join(VERSION_KINDS)} or }}, found {kind}")
            self.expect("\n")
            self.skip_lines()
        self.file.version_tables.append(table)

    def parse_version(self, place, kind):
        version = Version(place, kind, self.name("a version's name"), self.text("the version's text"))
        found = self.clauses(**{"product": lambda: self.text("a release"), "as": lambda: self.text("a name in quotes"),
                                "includes": lambda: self.words("a version")})
        version.release, version.wire_namespace = found.get("product"), found.get("as")
        version.includes = found.get("includes", [])
        return version


def parse_file(path, text):
    """Raises SchemaError, with the file and the line, if the text doesn't follow the schema language."""
    return Parser(path, text).parse()
