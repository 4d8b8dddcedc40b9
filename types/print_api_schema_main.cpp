// Prints the types, properties and methods of API libraries as JSON, as the libraries have registered them.
#include <dlfcn.h>

#include <boost/json.hpp>
#include <cstdio>
#include <filesystem>
#include <iostream>
#include <string>
#include <string_view>
#include <vector>

#include "platform/object_framework/type.h"
#include "platform/runtime/exception.h"

namespace {

using boost::json::array;
using boost::json::object;

/// Returns the type's name as one word, for example "KorPexaHostConfigInfo" for "kor.pexa.host.ConfigInfo".
std::string GetTypeName(const Ardel::TypeInfo& type) {
    // These kinds get fixed names. Every other kind, including data objects and enumerations,
    // falls through to the name that the type was registered with.
    switch (type.kind) {
        case Ardel::KIND_ANY:
            return "Any";
        case Ardel::KIND_BOOL:
            return "Bool";
        case Ardel::KIND_BINARY:
            return "Binary";
        default:
            break;
    }
    std::string name;
    bool begins = true;
    // The flag is true at the start and right after a dot, so the dots vanish and the next
    // lowercase ASCII letter becomes a capital. All other characters stay as they are: "a.b1.cD"
    // becomes "AB1CD".
    for (const char c : std::string_view(type.name)) {
        if (c != '.') name += begins && c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
        begins = c == '.';
    }
    return name;
}

// Serves properties, parameters and method results alike. The flags and the privilege are written
// only when they apply, so a reader has to take a missing key as false or none. For an array,
// "type" names the type of the elements.
object PrintItem(const Ardel::PropertyInfo& info) {
    object item{{"name", info.name}, {"type", GetTypeName(*info.type)}, {"since", info.version}};
    if (info.IsArray()) item["array"] = true;
    if (info.IsOptional()) item["optional"] = true;
    if (info.IsSecret()) item["secret"] = true;
    if (info.privilege != nullptr) item["privilege"] = info.privilege;
    return item;
}

object PrintMethod(const Ardel::ManagedMethod& method) {
    const Ardel::MethodInfo& info = *method.GetInfo();
    object printed{{"name", method.GetName()}, {"wire", method.GetWireName()}, {"since", info.version}};
    if (method.GetPrivilege() != nullptr) printed["privilege"] = method.GetPrivilege();
    // A method without a result has no type here. PrintItem dereferences the type, so this check
    // has to come first.
    if (method.GetResult().type != nullptr) {
        object result = PrintItem(method.GetResult());
        // The result is described by the same kind of record as a property, but its name is of no
        // use to a reader of the method.
        result.erase("name");
        printed["result"] = result;
    }
    array parameters;
    for (const Ardel::PropertyInfo* parameter : method.GetParameters()) parameters.push_back(PrintItem(*parameter));
    printed["parameters"] = parameters;
    array faults;
    // The list has no count and ends with a null pointer, so the pointer to the list itself must
    // not be null, even for a method without faults.
    for (const Ardel::TypeInfo* const* fault = info.faults; *fault != nullptr; fault++) {
        faults.emplace_back(GetTypeName(**fault));
    }
    printed["faults"] = faults;
    if (method.IsTask()) printed["mark1"] = true;
    if (info.mark != 0) printed["mark2"] = true;
    return printed;
}

// The casts choose the form of the output. A type that matches none of the three classes is still
// printed, with an empty list of properties and without a "kind".
object PrintType(const Ardel::Type& type) {
    object printed{{"schema", type.GetName()}, {"wire", type.GetWireName()}, {"since", type.GetVersion()}};
    array properties;
    if (const auto* data = dynamic_cast<const Ardel::DataObjectType*>(&type)) {
        printed["kind"] = type.GetKind() == Ardel::KIND_FAULT ? "fault" : "data object";
        if (type.GetParent() != nullptr) printed["parent"] = GetTypeName(type.GetParent()->GetInfo());
        for (const Ardel::Property& property : data->Properties()) {
            // Properties() also yields inherited properties. Only those that this class declares
            // are printed, and a reader finds the others by following "parent".
            if (property.owner == &data->GetRecord()) properties.push_back(PrintItem(*property.info));
        }
    } else if (const auto* enumeration = dynamic_cast<const Ardel::EnumType*>(&type)) {
        printed["kind"] = "enumeration";
        array values;
        for (int i = 0; i < enumeration->GetCount(); i++) values.emplace_back(enumeration->GetTag(i));
        printed["values"] = values;
    } else if (const auto* managed = dynamic_cast<const Ardel::ManagedObjectType*>(&type)) {
        printed["kind"] = "interface";
        for (const Ardel::ManagedMethod* property : managed->Properties()) {
            // A property of a managed object is represented as a method, and that method's result
            // holds the property's name, type and flags.
            properties.push_back(PrintItem(property->GetResult()));
        }
        array methods;
        for (const Ardel::ManagedMethod* method : managed->Methods()) methods.push_back(PrintMethod(*method));
        printed["methods"] = methods;
    }
    printed["properties"] = properties;
    return printed;
}

const char* GetKindName(Ardel::VersionKind kind) {
    switch (kind) {
        case Ardel::VERSION_RELEASE:
            return "release";
        case Ardel::VERSION_FEATURE:
            return "feature";
        case Ardel::VERSION_DEVELOPMENT:
            return "development";
        default:
            return "disabled";
    }
}

// Adds its keys to the given object. The versions are counted, whereas the list of inclusions ends
// at the first entry whose version is null.
void PrintVersions(const Ardel::ArdlVersions& table, object& library) {
    array releases;
    for (std::uint64_t i = 0; i < table.product->releaseCount; i++) releases.emplace_back(table.product->releases[i]);
    // The releases are printed only together with a label. Without one, the list that was just
    // built is dropped.
    if (table.product->label != nullptr) {
        library["product"] = object{{"label", table.product->label}, {"releases", releases}};
    }
    array versions;
    for (std::uint32_t i = 0; i < table.versionCount; i++) {
        const Ardel::VersionInfo& info = table.versions[i];
        object version{{"id", info.id}, {"string", info.text}, {"kind", GetKindName(info.kind)}};
        if (info.release != nullptr) version["release"] = info.release;
        versions.push_back(version);
    }
    library["versions"] = versions;
    array included;
    for (const Ardel::VersionInclusion* pair = table.inclusions; pair->version != nullptr; pair++) {
        included.push_back(array{pair->version, pair->included});
    }
    library["included"] = included;
}

/// Returns the name of the library that contains this record.
std::string GetLibrary(const void* record) {
    // dladdr finds the loaded file whose address range contains the record. This works for static
    // data in a library, but not for memory from the heap.
    Dl_info info{};
    if (::dladdr(record, &info) == 0) return "";
    const std::string_view path = info.dli_fname;
    // If the path has no slash, rfind returns npos and adding 1 wraps around to 0, which keeps the
    // whole path. For example, "/x/lib/libquayd-types.so" gives "libquayd-types".
    const std::string_view file = path.substr(path.rfind('/') + 1);
    return std::string(file.substr(0, file.find(".so")));
}

// The registry covers the whole process, including libraries that were loaded as dependencies, so
// each table and type is matched to its library by the address of its record. The name must have
// no folder and no ".so", or nothing matches.
object PrintLibrary(const std::string& name) {
    object library{{"name", name}};
    for (const Ardel::ArdlVersions* table : Ardel::TypeRegistry::Namespaces()) {
        if (GetLibrary(table) == name) PrintVersions(*table, library);
    }
    array types;
    for (const Ardel::Type* type : Ardel::TypeRegistry::All()) {
        if (GetLibrary(&type->GetInfo()) == name) types.push_back(PrintType(*type));
    }
    library["types"] = types;
    return library;
}

}  // namespace

/// The arguments are names of libraries, which are loaded in this order. Without arguments, the program prints the two
/// libraries of the management API.
int main(int argc, char** argv) {
    std::vector<std::string> names(argv + 1, argv + argc);
    if (names.empty()) names = {"libpexamgmt-types", "libquayd-types"};
    const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../lib";
    for (const std::string& name : names) {
        // The handles are never closed, because the registry's records lie inside the libraries.
        // RTLD_NOW makes an unresolved function fail here, before anything is printed.
        if (::dlopen((folder / (name + ".so")).c_str(), RTLD_NOW) == nullptr) {
            std::fprintf(stderr, "%s\n", ::dlerror());
            return 1;
        }
    }
    try {
        // Runs after the last library is loaded and before the registry is first read.
        Ardel::InitializeStaticTypes();
        array libraries;
        for (const std::string& name : names) libraries.push_back(PrintLibrary(name));
        // The document is complete before it is written, so an exception while building it leaves
        // the standard output empty.
        std::cout << object{{"libraries", libraries}} << '\n';
    } catch (const std::exception& e) {
        std::fprintf(stderr, "%s\n", e.what());
        return 1;
    }
    return 0;
}
