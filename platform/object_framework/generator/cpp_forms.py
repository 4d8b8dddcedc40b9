"""Functions that return the C++ types, names and declarations of properties, parameters and results."""
import json

from model import capitalize, member_name

SMALL = ("bool", "int", "long", "float")
MO_REF = "Ardel::MoRef"


def text(value):
    return "nullptr" if value is None else json.dumps(value)


def row(*fields):
    """Returns the C++ initializer of a struct with these fields."""
    return "{" + ", ".join(map(str, fields)) + "}"


def getter_name(item):
    return "Get" + capitalize(item.name)


def array_class(item):
    kind = item.type.kind
    if kind in ("plain", "enum"):
        return f"Ardel::Array<{item.type.cpp}>"
    return f"Ardel::DataArray<{MO_REF if kind == 'interface' else item.type.cpp}>"


def counted_class(item):
    """Returns the class of a value that C++ code holds by a reference-counted pointer, or None for other values."""
    if item.is_array:
        return array_class(item)
    if item.type.kind == "interface":
        return MO_REF
    return item.type.cpp if item.type.is_data or item.type.name == "any" else None


def plain_class(item):
    return f"Welmo::Optional<{item.type.cpp}>" if item.is_optional else item.type.cpp


def member(item):
    """Returns the declaration of a data member."""
    counted = counted_class(item)
    if counted:
        return f"Welmo::Ref<{counted}> {member_name(item.name)};"
    needs_value = not item.is_optional and (item.type.kind == "enum" or item.type.name in SMALL)
    return f"{plain_class(item)} {member_name(item.name)}{'{}' if needs_value else ''};"


def member_kind(item):
    if item.is_array:
        return "Array"
    if item.type.kind == "plain":
        return ("Optional" if item.is_optional and item.type.name != "any" else "") + capitalize(item.type.name)
    return {"data": "DataObject", "fault": "DataObject", "interface": "Reference", "enum": "Enum"}[item.type.kind]


def parameter_form(item):
    counted = counted_class(item)
    if counted:
        return counted + "*"
    if item.is_optional or item.type.name not in SMALL:
        return f"const {plain_class(item)}&"
    return item.type.cpp


def parameter(item):
    return f"{parameter_form(item)} {parameter_name(item)}"


def parameter_name(item):
    return member_name(item.name) + ("_" if item.name in ("result", "callback", "item") else "")


def flags(item, of_interface=False):
    return item.is_array + 2 * item.is_optional + 4 * of_interface + 512 * item.is_secret
