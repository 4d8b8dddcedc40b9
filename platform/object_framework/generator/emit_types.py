"""Generates the C++ code of one schema file: its classes, and the constant tables that describe them to the
framework."""
from cpp_forms import (MO_REF, array_class, counted_class, flags, getter_name, member, member_kind, member_name,
                       parameter, parameter_name, plain_class, row, text)
from model import PLAIN_VERSION, ROOT_DATA, ROOT_FAULT, capitalize

KINDS = {"data": "KIND_DATA_OBJECT", "fault": "KIND_FAULT", "enum": "KIND_ENUM", "interface": "KIND_MANAGED_OBJECT"}
CALLBACK = "const Ardel::Completion& callback, Welmo::Ref<Welmo::System::ScheduledItem>& item"


def in_namespaces(blocks):
    """Puts blocks of code into their namespaces. Each block is a pair of a namespace and lines. Adjacent blocks with
    the same namespace are put into it together."""
    lines, current = [], ""
    for namespace, block in blocks:
        if namespace != current:
            if current:
                lines += ["", f"}}  // namespace {current}"]
            lines.append("")
            if namespace:
                lines.append(f"namespace {namespace} {{")
            current = namespace
        lines += ["", *block]
    return lines + (["", f"}}  // namespace {current}"] if current else [])


def ordered(types):
    """Sorts types so that enumerations come first, and each type comes before the types that extend it."""
    done = []

    def add(type_):
        if type_ not in done:
            if type_.parent in types:
                add(type_.parent)
            done.append(type_)

    for type_ in sorted(types, key=lambda type_: type_.kind != "enum"):
        add(type_)
    return done


def items_of(type_):
    items = list(type_.properties)
    for method in type_.methods:
        items += method.parameters + ([method.result] if method.result else [])
    return items


def base_class(type_):
    return "Ardel::FaultBase" if type_.name == ROOT_FAULT else type_.parent.cpp


# Header files


def forward_declarations(types):
    by_namespace = {}
    for type_ in types:
        for other in [type_, *type_.nested, *(item.type for item in items_of(type_))]:
            if other.is_data or (other.kind == "enum" and other.owner is None):
                what = "class" if other.is_data else "enum class"
                underlying = " : std::int32_t" if other.kind == "enum" else ""
                by_namespace.setdefault(other.cpp_namespace, set()).add(f"{what} {other.cpp_name}{underlying};")
    return [line for namespace in sorted(by_namespace)
            for line in (f"namespace {namespace} {{", *sorted(by_namespace[namespace]), "}")]


def aliases(type_):
    return [f"    using {nested.name.rpartition('.')[2]} = {nested.cpp};" for nested in type_.nested if nested.is_data]


def value_constant(type_, value):
    return f"{type_.cpp_name}_{value}".upper()


def declare_enum(type_, indent="", storage="extern"):
    lines = [f"{indent}enum class {type_.cpp_name} : std::int32_t {{}};"]
    return lines + [f"{indent}{storage} const char {value_constant(type_, value)}[];" for value in type_.values]


def nested_enums(type_):
    return [line for nested in type_.nested if nested.kind == "enum" for line in declare_enum(nested, "    ", "static")]


def declare_data(type_):
    lines = [f"class {type_.cpp_name} : public {base_class(type_)} {{", "public:",
             *aliases(type_), *nested_enums(type_), *(f"    {member(item)}" for item in type_.properties)]
    made_from = ""
    if type_.made_from:
        made_from = f", explicit Exception({', '.join(parameter(item) for item in type_.made_from)});"
    macro = "ARDEL_FAULT" if type_.kind == "fault" else "ARDEL_DATA_OBJECT"
    arguments = f"{type_.cpp_name}, {base_class(type_)}{made_from}" if type_.kind == "fault" else type_.cpp_name
    lines.append(f"    {macro}({arguments})")
    lines += [f"    {array_class(item)}* {getter_name(item)}();" for item in type_.properties if item.is_array]
    return lines + ["};"]


def delivers_task(method):
    """Returns true if the method returns a task. The result that the method declares is then the result of the task."""
    return method.wire.endswith("_Task")


def result_forms(result, is_task=False):
    """Returns two C++ types: the return type of an operation, and the class of its output parameter, which is None if
    the operation has none."""
    if is_task:
        return "void", MO_REF
    if result is None:
        return "void", None
    counted = counted_class(result)
    return ("void", counted) if counted else (plain_class(result), None)


def operations(type_):
    """Yields the C++ operations of an interface: first the getters of its properties, then its methods. Each operation
    is a tuple of its name, parameters, result_forms() and index. Unlike this order, the indexes count the methods
    first."""
    for index, item in enumerate(type_.properties):
        yield getter_name(item), [], result_forms(item), len(type_.methods) + index
    for index, method in enumerate(type_.methods):
        yield capitalize(method.name), method.parameters, result_forms(method.result, delivers_task(method)), index


def signature(name, parameters, delivered=None):
    forms = [parameter(item) for item in parameters] + ([f"Welmo::Ref<{delivered}>& result"] if delivered else [])
    return f"{name}({', '.join(forms)})"


def asynchronous(name, parameters):
    return f"{name}({', '.join([parameter(item) for item in parameters] + [CALLBACK])})"


def method_constant(method):
    return f"METHOD_{method.name}".upper()


def declare_interface(type_):
    name = type_.cpp_name
    lines = [f"class {name} : public virtual Ardel::ManagedObject {{", "public:", *aliases(type_), *nested_enums(type_),
             "    Ardel::ManagedObjectType* _GetType() const override;",
             "    static const Ardel::TypeInfo& _GetStaticTypeInfo();",
             "    static const Ardel::ManagedTypeInfo sRecord;"]
    stub = [f"class {name}Stub : public virtual {name}, public Ardel::StubImpl {{", "public:",
            "    using StubImpl::StubImpl;"]
    for operation, parameters, (returned, delivered), _ in operations(type_):
        lines.append(f"    virtual {returned} {signature(operation, parameters, delivered)} = 0;")
        stub.append(f"    {returned} {signature(operation, parameters, delivered)} override;")
        stub.append(f"    void {asynchronous(operation, parameters)};")
    lines += [f"    static const char {method_constant(method)}[];" for method in type_.methods]
    return lines + ["};", "", *stub, "};"]


def emit_header(source, types):
    kinds = {type_.kind for type_ in types}
    includes = {type_.parent.header for type_ in types if type_.parent}
    includes.add("platform/object_framework/any.h")
    if "interface" in kinds:
        includes |= {"platform/object_framework/managed_object.h", "platform/object_framework/array.h"}
    if "fault" in kinds:
        includes.add("platform/object_framework/fault.h")
    if kinds & {"data", "fault"}:
        includes.add("platform/object_framework/mo_ref.h")
    includes = {include for include in includes if include != types[0].header}
    declare = {"enum": declare_enum, "interface": declare_interface, "data": declare_data, "fault": declare_data}
    blocks = [(type_.cpp_namespace, declare[type_.kind](type_)) for type_ in ordered(types)
              if type_.kind != "enum" or type_.owner is None]
    enums = [type_ for type_ in types if type_.kind == "enum"]
    interfaces = [type_ for type_ in types if type_.kind == "interface"]
    records = [f"ARDEL_TYPE_INFO_OF({type_.cpp}, ::{type_.record});" for type_ in enums]
    return [f"// Generated from {source}.", "#pragma once", "",
            *(f'#include "{include}"' for include in sorted(includes)), "",
            *forward_declarations(types), *in_namespaces(blocks), "",
            *(f"extern const Ardel::TypeInfo {type_.record};" for type_ in types),
            *(f"extern const Ardel::EnumClass {enum_class(type_)};" for type_ in enums),
            *(f"extern Ardel::ManagedMethod* {method_objects(type_)}[];" for type_ in interfaces),
            *(["", "namespace Ardel {", *records, "}"] if records else [])]


# Source files


def enum_class(type_):
    return type_.record.removesuffix("TypeInfo") + "EnumClass"


def method_objects(type_):
    return type_.record.removesuffix("TypeInfo") + "MethodObjects"


def address(type_):
    return f"&::{type_.record}"


def descriptor(item, of_interface=False):
    return row(address(item.type), flags(item, of_interface), 0, text(item.name), text(item.needs), text(item.since))


def define_enum(type_):
    scope = f"{type_.owner.cpp_name}::" if type_.owner else ""
    name = scope.replace("::", "") + type_.cpp_name
    values = [scope + value_constant(type_, value) for value in type_.values]
    return [*(f"const char {constant}[] = {text(value)};" for constant, value in zip(values, type_.values)),
            f"static const char* const k{name}Values[] = {row(*values, 'nullptr')};",
            f"static constinit const Ardel::EnumTypeInfo k{name}Record = {row(address(type_), f'k{name}Values')};"]


def define_data(type_):
    name, base = type_.cpp_name, base_class(type_)
    properties = type_.properties
    lines = [f"static constinit const Ardel::PropertyInfo k{name}Properties[] = {{",
             *(f"    {descriptor(item)}," for item in properties), "    {},", "};"]
    if properties:
        lines += [f"static constexpr auto k{name}Members = Ardel::MakeMembers<{len(properties)}>({{{{"]
        for item in properties:
            create = f"&Ardel::CreateArray<{array_class(item)}>" if item.is_array else "nullptr"
            record = row(f"offsetof({name}, {member_name(item.name)})", f"Ardel::MemberKind::{member_kind(item)}",
                         flags(item) & 3, 0, 0, create)
            lines.append(f"    {record},")
        lines += ["}});"]
    has_properties = "true" if properties else "false"
    has_optional = "true" if any(item.is_optional for item in properties) else "false"
    members = f"k{name}Members.data()" if properties else "nullptr"
    data_class = row(f"&k{name}Record", f"&{base}::sClass", members, len(properties), f"&s{name}Type")
    macro = "ARDEL_DEFINE_FAULT" if type_.kind == "fault" else "ARDEL_DEFINE_DATA_OBJECT"
    lines += [f"static constinit const Ardel::DataTypeInfo k{name}Record = Ardel::MakeDataTypeInfo<{name}>(",
              f"    ::{type_.record}, ::{type_.parent.record}, k{name}Properties, {has_properties}, {has_optional});",
              f"static Ardel::Type* s{name}Type;",
              f"constinit const Ardel::DataClass {name}::sClass = {data_class};",
              f"{macro}({name}, {base}, ::{type_.record})"]
    if type_.made_from:
        lines += [f"{name}::Exception::Exception({', '.join(parameter(item) for item in type_.made_from)}) : "
                  "Exception() {",
                  f"    auto* fault = static_cast<{name}*>(GetFault());",
                  *(f"    fault->{member_name(item.name)} = {parameter_name(item)};" for item in type_.made_from), "}"]
    for item in properties:
        if item.is_array:
            lines.append(f"{array_class(item)}* {name}::{getter_name(item)}() "
                         f"{{ return Ardel::EnsureArray({member_name(item.name)}); }}")
    return lines


def define_method_record(name, index, method):
    """Returns the lines that define the tables of a method's record, and the line with the record itself."""
    parameters, faults = "Ardel::kNoItems", "Ardel::kNoFaults"
    lines = []
    if method.parameters:
        parameters = f"k{name}Parameters{index}"
        table = row(*(descriptor(item) for item in method.parameters), "{}")
        lines.append(f"static constinit const Ardel::PropertyInfo {parameters}[] = {table};")
    if method.throws:
        faults = f"k{name}Faults{index}"
        table = row(*(address(fault) for fault in method.throws), "nullptr")
        lines.append(f"static constinit const Ardel::TypeInfo* const {faults}[] = {table};")
    # The version of a result is the version of its type.
    result = row("nullptr", 0, 0, text("result"), "nullptr", text(PLAIN_VERSION))
    if method.result:
        result = row(address(method.result.type), flags(method.result), 0, text("result"), "nullptr",
                     text(method.result.type.since))
    record = row(text(method.name), text(method.wire), text(method.needs), "nullptr", result, parameters, faults,
                 text(method.since), 0, 0, int(delivers_task(method)), int(method.is_marked), "{}")
    return lines, f"    {record},"


def define_stub_operation(name, objects, operation, parameters, forms, index):
    returned, delivered = forms
    method = f"::{objects}[{index}]"
    names = "".join(f", {parameter_name(item)}" for item in parameters)
    if delivered:
        call = f"Ardel::CallInto(result, this, {method}{names})"
    elif returned == "void":
        call = f"Ardel::Call(this, {method}{names})"
    else:
        call = f"return Ardel::CallFor<{returned}>(this, {method}{names})"
    return [f"{returned} {name}Stub::{signature(operation, parameters, delivered)} {{ {call}; }}",
            f"void {name}Stub::{asynchronous(operation, parameters)} "
            f"{{ Ardel::StartCall(this, {method}, callback, item{names}); }}"]


def define_interface(type_):
    name, objects = type_.cpp_name, method_objects(type_)
    lines = [f"const char {name}::{method_constant(method)}[] = {text(f'{type_.name}.{method.name}')};"
             for method in type_.methods]
    records = []
    for index, method in enumerate(type_.methods):
        tables, record = define_method_record(name, index, method)
        lines += tables
        records.append(record)
    lines += [f"static constinit const Ardel::MethodInfo k{name}Methods[] = {{", *records, "    {},", "};",
              f"static constinit const Ardel::PropertyInfo k{name}Properties[] = {{",
              *(f"    {descriptor(item, of_interface=True)}," for item in type_.properties), "    {},", "};"]
    rows = sorted(operations(type_), key=lambda operation: operation[3])
    if rows:
        lines += [f"static constinit const Ardel::Operation<{name}> k{name}Operations[] = {{",
                  *(f"    Ardel::kOperation<{name}, &{name}::{operation}>," for operation, *_ in rows), "};"]
    for operation in operations(type_):
        lines += define_stub_operation(name, objects, *operation)
    table = f"k{name}Operations" if rows else "{}"
    lines += [
        f"static void Invoke{name}(Ardel::ManagedObject* object, int index, const Ardel::ArgumentList& arguments, "
        "Welmo::Ref<Ardel::Any>& result) {",
        f"    Ardel::InvokeOperation<{name}>({table}, object, index, arguments, result);", "}"]
    find = "nullptr"
    if type_.properties:
        find = f"&Find{name}Property"
        lines += [f"static int Find{name}Property(const char* name, int length) "
                  f"{{ return Ardel::FindItem(k{name}Properties, name, length); }}"]
    lines += [f"constinit const Ardel::ManagedTypeInfo {name}::sRecord = {{",
              f"    {address(type_)}, &Ardel::gArdlManagedObjectTypeInfo, k{name}Properties, k{name}Methods, {find},",
              f"    &Invoke{name}, &Ardel::CreateStub<{name}Stub>, ::{objects}}};",
              f"Ardel::ManagedObjectType* {name}::_GetType() const {{ return Ardel::GetMoType<{name}>(); }}",
              f"const Ardel::TypeInfo& {name}::_GetStaticTypeInfo() {{ return ::{type_.record}; }}"]
    return lines


def define_records(types):
    """Defines the records of the types, which are outside all namespaces."""
    lines = []
    for type_ in types:
        record = row(f"Ardel::{KINDS[type_.kind]}", 0, text(type_.name), text(type_.wire), text(type_.since))
        lines.append(f"constinit const Ardel::TypeInfo {type_.record} = {record};")
        if type_.kind == "interface":
            count = len(type_.methods) + len(type_.properties) + 1
            lines.append(f"Ardel::ManagedMethod* {method_objects(type_)}[{count}];")
    return lines


def emit_source(source, types):
    header = types[0].header
    named = [item.type for type_ in types for item in items_of(type_)]
    included = {type_.header for type_ in named if type_.is_data or type_.kind == "enum"}
    included |= {"platform/object_framework/registration.h", "platform/object_framework/mo_ref.h"}
    if any(type_.kind == "interface" for type_ in types):
        included.add("platform/object_framework/calls.h")
    # Only the records of these types are needed. Declaring them makes it unnecessary to include the headers.
    declared = [type_ for type_ in named if type_.kind == "interface"]
    declared += [fault for type_ in types for method in type_.methods for fault in method.throws]
    declared = {type_.record for type_ in declared if type_.name not in (ROOT_DATA, "ardl.ManagedObject")}
    define = {"enum": define_enum, "interface": define_interface, "data": define_data, "fault": define_data}
    blocks = []
    for type_ in ordered(types):
        namespace = (type_.owner or type_).cpp_namespace if type_.kind == "enum" else type_.cpp_namespace
        blocks.append((namespace, define[type_.kind](type_)))
        if type_.kind == "enum":
            record = f"k{(type_.owner.cpp_name if type_.owner else '') + type_.cpp_name}Record"
            blocks.append(("", [f"constinit const Ardel::EnumClass {enum_class(type_)} = {{&{namespace}::{record}, "
                                f"&Ardel::kEnumFuncs<{type_.cpp}>}};"]))
    return [f"// Generated from {source}.", f'#include "{header}"', "", "#include <cstddef>", "",
            *(f'#include "{include}"' for include in sorted(included - {header, ""})), "",
            *(f"extern const Ardel::TypeInfo {record};" for record in sorted(declared)),
            *define_records(types), *in_namespaces(blocks)]
