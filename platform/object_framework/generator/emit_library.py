"""Generates the C++ code that exists once per library: its versions, the registration of its types, and the skeletons
of its interfaces."""
from cpp_forms import parameter_form, row, text
from emit_types import enum_class, in_namespaces, operations
from model import header_of

VERSION_KINDS = {"release": "VERSION_RELEASE", "feature": "VERSION_FEATURE", "development": "VERSION_DEVELOPMENT",
                 "disabled": "VERSION_DISABLED"}
TASK_TYPE = "kor.Task"


def slot_count(table):
    """Returns the length of the arrays of versions. They contain all releases, and the framework sets an additional
    last element to the newest release."""
    return sum(version.kind == "release" for version in table.versions) + 1


def declare_versions(library, tables):
    lines = ['#include "platform/object_framework/type.h"']
    for table in tables:
        count = slot_count(table)
        lines += ["", f"namespace {library.cpp_namespace(table.namespace)} {{", "",
                  "extern std::int32_t ardlNamespaceId;",
                  "/// These two arrays contain the releases, newest first, and then the newest one again.",
                  f"extern Ardel::Version* officialVersions[{count}];",
                  f"extern Ardel::Version* internalVersions[{count}];",
                  "/// Returns the newest release, or null if the library isn't registered yet.",
                  "Ardel::Version* GetRcVersion();",
                  "extern const Ardel::ArdlVersions ardlVersions;", "", "}"]
    return lines


def define_versions(library, tables):
    lines = []
    for table in tables:
        wire, count = text(table.wire_namespace), slot_count(table)
        releases = "nullptr"
        lines += ["", f"namespace {library.cpp_namespace(table.namespace)} {{", "",
                  "std::int32_t ardlNamespaceId = -1;",
                  f"Ardel::Version* officialVersions[{count}];",
                  f"Ardel::Version* internalVersions[{count}];",
                  "static Ardel::Version* sRcVersion;",
                  "Ardel::Version* GetRcVersion() { return sRcVersion; }", ""]
        if table.releases:
            releases = "kReleases"
            lines.append(f"static const char* const kReleases[] = {row(*map(text, table.releases))};")
        product = row(text(table.product), len(table.releases), releases)
        lines += [f"static constinit const Ardel::ProductInfo kProduct = {product};",
                  f"static const char* const kParents[] = {row(*map(text, table.parents), 'nullptr')};",
                  "static constinit const Ardel::VersionInfo kVersions[] = {"]
        for version in table.versions:
            own_wire = text(version.wire_namespace) if version.wire_namespace else wire
            record = row(text(f"{table.namespace}.version.{version.name}"), own_wire, text(version.text),
                         text(version.release), text(TASK_TYPE), wire, f"Ardel::{VERSION_KINDS[version.kind]}", 0)
            lines.append(f"    {record},")
        inclusions = library.inclusions(table)
        lines += ["};", "static constinit const Ardel::VersionInclusion kInclusions[] = {",
                  *(f"    {row(text(version), text(included))}," for version, included in inclusions),
                  "    {},", "};", ""]
        record = row(text(table.namespace), "&ardlNamespaceId", "kParents", "&kProduct", "kVersions", "kInclusions",
                     "officialVersions", "internalVersions", "&sRcVersion", len(table.versions), count, len(inclusions),
                     len(table.parents), row(1, 1, count - 1), -1)
        lines += [f"constinit const Ardel::ArdlVersions ardlVersions = {record};", "", "}"]
    return lines


def in_registration_order(library):
    """Returns the types in the order in which they are registered: first data objects and faults, each after its
    parent, then enumerations, then interfaces. Types of the same kind are sorted by name.

    Register statements can change this order. The namespaces that they list come after all others, one after the other.
    The types that they list come before the other types of their kind."""
    named = library.registered_first
    namespaces = [name for name in named if name not in library.types]

    def group_of(type_):
        fitting = [group for group in namespaces if type_.name.startswith(group + ".")]
        return namespaces.index(max(fitting, key=len)) if fitting else -1

    in_order = []
    types = sorted(library.own_types, key=lambda type_: (
        named.index(type_.name) if type_.name in named else len(named), type_.name))
    for group in sorted({group_of(type_) for type_ in types}):
        waiting = [type_ for type_ in types if type_.is_data and group_of(type_) == group]
        own = set(waiting)
        while waiting:
            later = []
            for type_ in waiting:  # a type whose parent isn't registered yet must wait
                if type_.parent in own:
                    later.append(type_)
                else:
                    in_order.append(type_)
                    own.remove(type_)
            waiting = later
        for kind in ("enum", "interface"):
            in_order += [type_ for type_ in types if type_.kind == kind and group_of(type_) == group]
    return in_order


def emit_registration(library):
    types = in_registration_order(library)
    tables = library.version_tables or [library.main_versions]
    headers = {type_.header for type_ in types} | {header_of(table.place.file) for table in tables}
    headers.add("platform/object_framework/registration.h")
    member = {"enum": enum_class, "interface": lambda type_: f"{type_.cpp}::sRecord"}
    descriptors = [f"{library.cpp_namespace(table.namespace)}::ardlVersions" for table in tables]
    return ["// Registers the types of a library, in this order.", "#include <iterator>", "",
            *(f'#include "{header}"' for header in sorted(headers)), "", "namespace {", "",
            "constinit const Ardel::RegisteredType kTypes[] = {",
            *(f"    {member.get(type_.kind, lambda type_: f'{type_.cpp}::sClass')(type_)}," for type_ in types), "};",
            "Ardel::Type* sTypes[std::size(kTypes)];", "",
            "Ardel::Type** CreateAllTypes(int& count) {",
            "    count = std::size(kTypes);", "    return Ardel::CreateTypes(kTypes, sTypes);", "}", "",
            "const Ardel::TypeInfoLoader kLoaders[] = {",
            *(f"    {{&{descriptor}, {'&CreateAllTypes' if index == 0 else '&Ardel::CreateNoTypes'}}},"
              for index, descriptor in enumerate(descriptors)), "};", "", "}  // namespace"]


def define_skeleton(type_):
    lines = [f"class {type_.cpp_name}Skeleton : public virtual {type_.cpp_name} {{", "public:"]
    for operation, parameters, (returned, delivered), _ in operations(type_):
        forms = [parameter_form(item) for item in parameters] + ([f"Welmo::Ref<{delivered}>&"] if delivered else [])
        lines.append(f"    {returned} {operation}({', '.join(forms)}) override {{ Ardel::ThrowNotImplemented(); }}")
    return lines + ["};"]


def emit_skeletons(library):
    interfaces = [type_ for type_ in library.own_types if type_.kind == "interface"]
    headers = {type_.header for type_ in interfaces} | {"platform/object_framework/managed_object_impl.h"}
    return ["// Base classes for managed objects that implement only some operations. The others throw NotImplemented.",
            "#pragma once", "", *(f'#include "{header}"' for header in sorted(headers)),
            *in_namespaces([(type_.cpp_namespace, define_skeleton(type_)) for type_ in interfaces])]
