"""Represents the types of a library. Resolves the names in their declarations, checks them, and adds what the C++ code
needs, such as the names of classes."""
import re
from dataclasses import dataclass, field

from syntax import File, Item, Method, SchemaError, VersionTable

# All types derive from one of these. The first two have no schema: the framework contains their C++ classes.
ROOT_DATA = "ardl.DynamicData"
ROOT_INTERFACE = "ardl.ManagedObject"
ROOT_FAULT = "ardl.MethodFault"

PLAIN_VERSION = "ardl.version.version0"

KEYWORDS = set("""alignas alignof and and_eq asm auto bitand bitor bool break case catch char char16_t char32_t char8_t
    class co_await co_return co_yield compl concept const consteval constexpr constinit const_cast continue decltype
    default delete do double dynamic_cast else enum explicit export extern false float for friend goto if inline int long
    mutable namespace new noexcept not not_eq nullptr operator or or_eq private protected public register
    reinterpret_cast requires return short signed sizeof static static_assert static_cast struct switch template this
    thread_local throw true try typedef typeid typename union unsigned using virtual void volatile wchar_t while xor
    xor_eq""".split())
# The members that the generator or the framework's macros add to each class, so that no property can have these names.
OWN_MEMBERS = {"data": ["sClass"], "fault": ["sClass", "Exception", "ThrowInternal", "CreateException"],
               "interface": ["sRecord"]}


@dataclass(eq=False)
class Type:
    kind: str  # data, fault, enum, interface or plain
    name: str  # "kor.pexa.host.ConfigInfoEx"
    wire: str
    since: str
    cpp: str  # "Kor::Pexa::Host::ConfigInfoEx"
    record: str  # "gKorPexaHostConfigInfoExTypeInfo"
    header: str
    parent: "Type | None" = None
    owner: "Type | None" = None  # the type that contains this nested type
    nested: list["Type"] = field(default_factory=list)
    made_from: list[Item] = field(default_factory=list)  # the parameters of the constructor of a fault's exception
    properties: list[Item] = field(default_factory=list)
    methods: list[Method] = field(default_factory=list)
    values: list[str] = field(default_factory=list)

    @property
    def is_data(self):
        return self.kind in ("data", "fault")

    @property
    def cpp_namespace(self):
        return self.cpp.rpartition("::")[0]

    @property
    def cpp_name(self):
        return self.cpp.rpartition("::")[2]


def capitalize(name):
    return name[:1].upper() + name[1:]


def member_name(name):
    return name + "_" if name in KEYWORDS else name


def header_of(path):
    return path.replace("/schema/", "/").removesuffix(".schema") + ".h"


def make_known_types():
    """Returns the types that the framework itself defines, without a schema."""
    plain = {"any": "Ardel::Any", "bool": "bool", "int": "int", "long": "long", "float": "float",
             "string": "std::string", "dateTime": "Welmo::System::DateTime", "binary": "Ardel::Binary"}
    types = {word: Type("plain", word, word, PLAIN_VERSION, cpp, f"Ardel::g{capitalize(word)}TypeInfo", "")
             for word, cpp in plain.items()}
    types[ROOT_DATA] = Type("data", ROOT_DATA, "DynamicData", PLAIN_VERSION, "Ardel::DynamicData",
                            "gArdlDynamicDataTypeInfo", "platform/object_framework/data_object.h")
    types[ROOT_INTERFACE] = Type("interface", ROOT_INTERFACE, "ManagedObject", PLAIN_VERSION, "Ardel::ManagedObject",
                                 "Ardel::gArdlManagedObjectTypeInfo", "platform/object_framework/managed_object.h")
    return types


class Library:
    """The types that a library declares. They can refer to each other, and to the types of the libraries in `below`."""

    def __init__(self, files: list[File], below: list["Library"]):
        self.files = files
        self.types = make_known_types()
        self.versions = {}
        self._cpp_namespaces = {}
        for library in below:
            self.types |= library.types
            self.versions |= library.versions
            self._cpp_namespaces |= library._cpp_namespaces
        self._cpp_namespaces |= {declaration.namespace.name: declaration.namespace.cpp for file in files
                                 for declaration in file.declarations if declaration.namespace.cpp}
        self.version_tables: list[VersionTable] = [table for file in files for table in file.version_tables]
        for table in self.version_tables:
            for version in table.versions:
                self._declare_version(table, version)
        self.main_versions = self.version_tables[0] if self.version_tables else below[-1].main_versions
        self._wire_names = {type_.wire: type_.name for type_ in self.types.values()}
        self._wire_names |= {method.wire: f"{type_.name}.{method.name}"
                             for type_ in self.types.values() for method in type_.methods}
        declared = [(self._declare(file, declaration), declaration)
                    for file in files for declaration in file.declarations]
        self.own_types = [type_ for type_, _ in declared]
        self._name_in_cpp(declared)
        for type_, declaration in declared:
            self._complete(type_, declaration)
        for type_, declaration in declared:
            self._check_tree(type_, declaration)
            self._check_members(type_)
        self.registered_first = [name for file in files for name in file.registered_first]

    def cpp_namespace(self, name):
        """Returns the C++ name of a namespace, such as Kor::Host for kor.host. A namespace statement can give it
        another name."""
        if name in self._cpp_namespaces:
            return self._cpp_namespaces[name]
        outer, _, last = name.rpartition(".")
        return (self.cpp_namespace(outer) + "::" if outer else "") + capitalize(last)

    # Versions

    def _declare_version(self, table, version):
        name = f"{table.namespace}.version.{version.name}"
        if name in self.versions:
            raise SchemaError(version.place, f"version {name} is declared twice")
        self.versions[name] = version

    def _find_version(self, place, name):
        """Returns the full name of a version. A name without dots means a version of this library or, if the library
        declares no versions, of the library below it."""
        full = name if "." in name else f"{self.main_versions.namespace}.version.{name}"
        if full not in self.versions:
            raise SchemaError(place, f"there is no version {full}")
        return full

    def inclusions(self, table):
        """Returns pairs of a version and another version that it includes. Each version includes those that its
        declaration lists, and in addition:

        - A release includes the release before it.
        - A feature includes the newest release, and the features of the same name in the parent namespaces.
        - The development version includes the newest release and all features.
        - The disabled version includes the development version.
        """
        versions = [(version, f"{table.namespace}.version.{version.name}") for version in reversed(table.versions)]
        names = {kind: [name for version, name in versions if version.kind == kind]
                 for kind in ("release", "feature", "development")}
        newest = names["release"][-1:]
        previous = []
        pairs = []
        for kind in ("release", "feature", "development", "disabled"):
            for version, name in versions:
                if version.kind != kind:
                    continue
                included = [self._find_version(version.place, other) for other in version.includes]
                if kind == "release":
                    included += previous
                    previous = [name]
                elif kind == "feature":
                    same = (f"{parent}.version.{version.name}" for parent in table.parents)
                    included += [other for other in same if other in self.versions] + newest
                elif kind == "development":
                    included += newest + names["feature"]
                else:
                    included += names["development"]
                pairs += [(name, other) for other in included]
        return pairs

    # Types

    def _declare(self, file, declaration):
        name = f"{declaration.namespace.name}.{declaration.name}"
        if name in self.types:
            raise SchemaError(declaration.place, f"{name} is declared twice")
        full_name = "".join(capitalize(part) for part in name.split("."))
        wire = full_name if declaration.namespace.has_full_wire_names else declaration.name
        wire = wire if declaration.wire is None else declaration.wire
        self._take_wire_name(wire, name, declaration.place)
        since = self._find_version(declaration.place, declaration.since)
        self.types[name] = Type(declaration.kind, name, wire, since, "", f"g{full_name}TypeInfo", header_of(file.path))
        return self.types[name]

    def _take_wire_name(self, wire, name, place):
        if not re.fullmatch(r"[\w.]+", wire):
            raise SchemaError(place, f'"{wire}" isn\'t a valid wire name')
        if wire in self._wire_names:
            raise SchemaError(place, f'the wire name "{wire}" is already used by {self._wire_names[wire]}')
        self._wire_names[wire] = name

    def _name_in_cpp(self, declared):
        """Sets the C++ names of the types. C++ can't forward-declare a nested class, so the class is declared next to
        its owner. Its name joins both names, and the owner contains an alias for it. Only enumerations are really
        nested."""
        taken = {}
        # Sorted by length, the name of a type comes before the names of the types nested in it.
        for type_, declaration in sorted(declared, key=lambda pair: len(pair[0].name)):
            outer, _, name = type_.name.rpartition(".")
            type_.owner = self.types.get(outer)
            if type_.owner is None:
                if "." in declaration.name:
                    raise SchemaError(declaration.place, f"{name} is nested in {outer}, which doesn't exist")
                type_.cpp = f"{self.cpp_namespace(declaration.namespace.name)}::{name}"
            else:
                type_.owner.nested.append(type_)
                type_.cpp = type_.owner.cpp + ("::" if type_.kind == "enum" else "") + name
                if type_.kind == "enum" and type_.owner.header != type_.header:
                    raise SchemaError(declaration.place, f"{declaration.name} must be declared in the file of {outer}")
            if name in KEYWORDS:
                raise SchemaError(declaration.place, f"{name} is a C++ keyword, so it can't be the name of a type")
            if type_.cpp in taken:
                raise SchemaError(declaration.place, f"{type_.name} and {taken[type_.cpp]} would both be "
                                                     f"{type_.cpp} in C++")
            taken[type_.cpp] = type_.name

    def _find(self, scope, name, place):
        """Finds a type by its name in `scope` and in the namespaces around it. Raises SchemaError if there is no such
        type, or more than one."""
        parts = scope.split(".")
        scopes = [".".join(parts[:count]) + "." for count in range(len(parts), 0, -1)] + [""]
        found = [self.types[outer + name] for outer in scopes if outer + name in self.types]
        if not found:
            elsewhere = sorted(known for known in self.types if known.endswith("." + name))
            raise SchemaError(place, f"there is no type {name}" + (
                f" here, did you mean {' or '.join(elsewhere[:3])}?" if elsewhere else ""))
        if len(found) > 1:
            raise SchemaError(place, f"{name} is ambiguous, use {' or '.join(type_.name for type_ in found)}")
        return found[0]

    def _complete(self, type_, declaration):
        place = declaration.place
        scope = type_.name
        if declaration.parent:
            type_.parent = self._find(declaration.namespace.name, declaration.parent, place)
            if type_.parent.kind != type_.kind:
                raise SchemaError(place, f"{type_.name} can't extend {type_.parent.name}, which isn't declared as "
                                         f"{type_.kind}")
        elif type_.is_data:
            is_root = type_.kind == "data" or type_.name == ROOT_FAULT
            type_.parent = self.types[ROOT_DATA if is_root else ROOT_FAULT]
        type_.properties = declaration.properties
        type_.methods = declaration.methods
        type_.values = declaration.values
        for item in type_.properties:
            self._complete_item(item, scope, type_.since)
            if item.type.kind == "enum" and (item.is_optional and not item.is_array or type_.kind == "interface"):
                raise SchemaError(item.place, f"{item.name} can't be an enumeration here, use string instead")
            if item.type.kind == "enum" and item.type.owner not in (None, type_):
                raise SchemaError(item.place, f"{item.name}: only {item.type.owner.name} can use its enumeration "
                                              f"{item.type.name}")
        for method in type_.methods:
            method.wire = capitalize(method.name) if method.wire is None else method.wire
            self._take_wire_name(method.wire, f"{type_.name}.{method.name}", method.place)
            method.since = self._find_version(method.place, method.since) if method.since else type_.since
            method.throws = [self._find(scope, name, method.place) for name in method.throws]
            for fault in method.throws:
                if fault.kind != "fault":
                    raise SchemaError(method.place, f"{fault.name} isn't a fault")
            for item in method.parameters + ([method.result] if method.result else []):
                self._complete_item(item, scope, method.since)
                if item.type.kind == "enum":
                    raise SchemaError(item.place, f"{item.name} can't be an enumeration here, use string instead")
                if sum(other.name == item.name for other in method.parameters) > 1:
                    raise SchemaError(item.place, f"{method.name} has two parameters named {item.name}")
        properties = {item.name: item for item in type_.properties}
        for name in declaration.made_from:
            if name not in properties:
                raise SchemaError(place, f"{type_.name} doesn't declare a property {name}")
            type_.made_from.append(properties[name])

    def _complete_item(self, item, scope, since):
        item.type = self._find(scope, item.type, item.place)
        item.since = self._find_version(item.place, item.since) if item.since else since
        if item.is_reference != (item.type.kind == "interface"):
            raise SchemaError(item.place, f"{item.name}: " + (
                f"{item.type.name} isn't an interface, so it can't follow ref" if item.is_reference else
                f"use ref {item.type.name}, because it is an interface"))
        if item.is_array and item.type.name == "any":
            raise SchemaError(item.place, f"{item.name}: arrays of any are not supported")

    @staticmethod
    def _check_tree(type_, declaration):
        """Raises SchemaError if a type extends itself, has a property with the name of an inherited one, or has a value
        twice."""
        tree = [type_]
        while tree[-1].parent:
            if tree[-1].parent in tree:
                raise SchemaError(declaration.place, f"{tree[-1].parent.name} extends itself")
            tree.append(tree[-1].parent)
        owners = {}
        for owner in reversed(tree):
            for item in owner.properties:
                if item.name in owners:
                    raise SchemaError(item.place, f"{owners[item.name]} already has a property {item.name}")
                owners[item.name] = owner.name
        constants = [value.upper() for value in type_.values]
        for value in type_.values:
            if constants.count(value.upper()) > 1:
                raise SchemaError(declaration.place, f"{type_.name} has the value {value} twice, ignoring case")

    @staticmethod
    def _check_members(type_):
        """Raises SchemaError if two members of a type's C++ class would have the same name."""
        taken = {name: "a member of every class" for name in OWN_MEMBERS.get(type_.kind, [])}
        taken |= {nested.name.rpartition(".")[2]: f"the type {nested.name}" for nested in type_.nested}
        taken[type_.cpp_name] = "the class itself"
        if type_.kind == "interface":
            taken[type_.cpp_name + "Stub"] = "the class of its stubs"
        for item in type_.properties + type_.methods:
            names = [capitalize(item.name), f"METHOD_{item.name}".upper()]
            if item in type_.properties:
                getter = "Get" + capitalize(item.name)
                names = [getter] if type_.kind == "interface" else [member_name(item.name)] + [getter] * item.is_array
            for name in names:
                if name in taken:
                    raise SchemaError(item.place, f"{item.name} and {taken[name]} would both be {name} in C++")
                taken[name] = item.name
