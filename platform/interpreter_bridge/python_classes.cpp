/*
 * Creates Python classes for the types of the API when they are first asked for, and finds the
 * type that belongs to a Python class or object. The single Classes instance first runs the script
 * api_types.py, whose functions make_class and make_data_class build the classes from type
 * information; the script calls back into FindClass(), FindInterface() and Format(). Classes and
 * names are cached in maps without a lock of their own, so callers must hold the interpreter lock.
 * GetClass(), GetTypes() and GetMoRefClass() return borrowed references.
 */
#include "platform/interpreter_bridge/python_classes.h"

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>

#include "platform/interpreter_bridge/api_types.h"
#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/interpreter_bridge/py_text.h"
#include "platform/interpreter_bridge/py_values.h"
#include "platform/object_framework/data_object.h"
#include "platform/object_framework/text.h"

namespace PyCppArdel {

namespace {

/// Returns the default value of a property in scripts, or null if the default is None. For an array, returns the class
/// `list`, from which api_types.py creates an empty list for each object.
PyObject* MakeDefault(const Ardel::PropertyInfo& property) {
    // This comes before the test for arrays, so an optional array defaults to None and not to an
    // empty list. Null isn't an error here; Create() turns it into None.
    if (property.IsOptional()) return nullptr;
    if (property.IsArray()) return Py_NewRef(reinterpret_cast<PyObject*>(&PyList_Type));
    switch (property.type->kind) {
        case Ardel::KIND_BOOL:
            return Py_NewRef(Py_False);
        case Ardel::KIND_INT:
        case Ardel::KIND_LONG:
            return PyLong_FromLong(0);
        case Ardel::KIND_FLOAT:
            return PyFloat_FromDouble(0);
        case Ardel::KIND_STRING:
            return MakeText("");
        case Ardel::KIND_BINARY:
            return PyBytes_FromString("");
        case Ardel::KIND_DATETIME:
            return PyObject_FromArdelAny(
                Welmo::Ref<Ardel::Any>(new Ardel::Primitive<Welmo::System::DateTime>({})).Get());
        case Ardel::KIND_ENUM:
            return MakeText(static_cast<Ardel::EnumType*>(Ardel::FindType(*property.type))->GetTag(0));
        // Other kinds, such as data objects, have no neutral value and start as None even if they
        // are mandatory.
        default:
            return nullptr;
    }
}

class Classes {
public:
    // If the object itself were a static variable, a second thread could wait for its
    // initialization while holding the interpreter lock, which the first thread needs to finish
    // the script. With a pointer, both may build an instance; the first one stored stays for good
    // and the other is deleted.
    static Classes& Instance() {
        static Classes* classes = nullptr;
        if (classes != nullptr) return *classes;
        // The constructor runs a script. Meanwhile, another thread may have taken the interpreter lock and created the
        // instance.
        std::unique_ptr<Classes> created(new Classes);
        if (classes == nullptr) classes = created.release();
        return *classes;
    }

    // Returns a borrowed reference, which `_classes` keeps alive.
    PyObject* Get(Ardel::Type* type) {
        if (const auto found = _classes.find(type); found != _classes.end()) return found->second.Get();
        PyRef created = Create(type);
        // Create() runs a script. Meanwhile, another thread may have taken the interpreter lock and created the same
        // class. In this case, emplace() keeps the existing class.
        const auto [place, isNew] = _classes.emplace(type, created);
        // `_types` doesn't own its keys. A class that came second is released on return, so its
        // address must not be entered here.
        if (isNew) _types.emplace(created.Get(), type);
        return place->second.Get();
    }

    Ardel::Type* FindType(PyObject* pythonClass) const {
        const auto found = _types.find(pythonClass);
        return found != _types.end() ? found->second : nullptr;
    }

    Ardel::Type* FindType(const std::string& name) {
        // The index is extended only when the number of registered types has changed. emplace()
        // leaves names that are already there as they are.
        if (const std::vector<Ardel::Type*> types = Ardel::TypeRegistry::All(); types.size() != _knownTypes) {
            for (Ardel::Type* type : types) {
                if (type->GetKind() >= Ardel::KIND_ENUM) _names.emplace(GetScriptName(type->GetInfo()), type);
            }
            _knownTypes = types.size();
        }
        const auto found = _names.find(name);
        return found != _names.end() ? found->second : nullptr;
    }

    /// Returns the class or namespace with this name, or null if there is none.
    PyObject* Find(const std::string& name) {
        if (Ardel::Type* type = FindType(name)) return Get(type);
        // The names are sorted, so the first one from "Ardel.Fault." onward shows whether anything
        // lies below Ardel.Fault, for example Ardel.Fault.NotSupported. FindType() has to run
        // before this, since it fills the index.
        const auto below = _names.lower_bound(name + ".");
        if (below == _names.end() || !below->first.starts_with(name + ".")) return nullptr;
        PyRef& found = _namespaces[name];
        if (!found) found = Call("make_class", "(s(){})", name.c_str());
        return found.Get();
    }

    // Returns a borrowed reference to a global variable of the script.
    PyObject* GetMember(const char* name) const { return CheckPy(PyDict_GetItemString(_script.Get(), name)); }

private:
    Classes() : _script(CheckPy(PyDict_New())) {
        // Static because the function objects keep pointers to these entries for as long as they
        // exist.
        static PyMethodDef functions[] = {{"_find", FindClass, METH_O, nullptr},
                                          {"_interface", FindInterface, METH_O, nullptr},
                                          {"_format", Format, METH_O, nullptr}};
        for (PyMethodDef& function : functions) {
            const PyRef object(CheckPy(PyCFunction_New(&function, nullptr)));
            PyDict_SetItemString(_script.Get(), function.ml_name, object.Get());
        }
        const PyRef name(MakeText("ardelbridge"));
        PyDict_SetItemString(_script.Get(), "__name__", name.Get());
        PyDict_SetItemString(_script.Get(), "__builtins__", PyEval_GetBuiltins());  // needed by import statements
        const PyRef code(CheckPy(Py_CompileString(kApiTypesScript, "ardelbridge/api_types.py", Py_file_input)));
        const PyRef done(CheckPy(PyEval_EvalCode(code.Get(), _script.Get(), _script.Get())));
        // The script itself defines the class of the root type. Entering it by hand ends the
        // recursion in Create(), which asks for the class of the parent before it makes a data
        // class.
        Ardel::Type* root = Ardel::FindType(gArdlDynamicDataTypeInfo);
        PyObject* rootClass = GetMember("DynamicData");
        _classes.emplace(root, PyRef::Borrow(rootClass));
        _types.emplace(rootClass, root);
    }

    template <class... Arguments>
    PyRef Call(const char* function, const char* format, Arguments... arguments) const {
        const PyRef tuple(CheckPy(Py_BuildValue(format, arguments...)));
        return PyRef(CheckPy(PyObject_CallObject(GetMember(function), tuple.Get())));
    }

    PyRef Create(Ardel::Type* type) {
        const std::string name = GetScriptName(type->GetInfo());
        if (type->GetKind() == Ardel::KIND_MANAGED_OBJECT) return Call("make_class", "(s(){})", name.c_str());
        const PyRef members(CheckPy(PyDict_New()));
        if (type->GetKind() == Ardel::KIND_ENUM) {
            const auto* enumeration = static_cast<const Ardel::EnumType*>(type);
            for (int i = 0; i < enumeration->GetCount(); i++) {
                // Each tag is its own value, so types.Sample.Color.green is simply the string
                // "green".
                const PyRef tag(MakeText(enumeration->GetTag(i)));
                PyDict_SetItem(members.Get(), tag.Get(), tag.Get());
            }
            return Call("make_class", "(s()O)", name.c_str(), members.Get());
        }
        const Ardel::DataTypeInfo& record = static_cast<const Ardel::DataObjectType*>(type)->GetRecord();
        const PyRef secrets(CheckPy(PyList_New(0)));
        for (const Ardel::PropertyInfo* property = record.properties; property->type != nullptr; property++) {
            const PyRef value(MakeDefault(*property));
            PyDict_SetItemString(members.Get(), property->name, value ? value.Get() : Py_None);
            if (!Ardel::IsConfidential(*property)) continue;
            const PyRef secret(MakeText(property->name));
            PyList_Append(secrets.Get(), secret.Get());
        }
        // Get() creates missing ancestors first, up to DynamicData.
        return Call("make_data_class", "(sOOOi)", name.c_str(), Get(type->GetParent()), members.Get(), secrets.Get(),
                    type->GetKind() == Ardel::KIND_FAULT ? 1 : 0);
    }

    // The script api_types.py calls the next functions.

    static PyObject* FindClass(PyObject*, PyObject* name) {
        // Find() returns a borrowed reference, but Python takes ownership of a function's result,
        // hence the new reference.
        return Guarded([&] {
            PyObject* found = Instance().Find(GetText(name));
            return Py_NewRef(found != nullptr ? found : Py_None);
        });
    }
    static PyObject* FindInterface(PyObject*, PyObject* classOrName) {
        return Guarded([&] { return Py_NewRef(GetClass(GetInterface(classOrName))); });
    }
    static PyObject* Format(PyObject*, PyObject* object) {
        return Guarded([&] {
            try {
                return MakeText(Ardel::FormatValue(PyObject_AsArdelAny(object).Get(), true));
            } catch (const Welmo::Exception& e) {  // print the problem instead of the object
                // An object that can't be converted still gets a text. PaintFault(detail=3), for
                // instance, gives "(Sample.PaintFault) Type Mismatch" and the details.
                return MakeText("(" + GetScriptName(GetDataType(object)->GetInfo()) + ") " + e.GetMessage());
            }
        });
    }

    const PyRef _script;  // the global variables of api_types.py
    std::unordered_map<Ardel::Type*, PyRef> _classes;
    // The keys are borrowed; `_classes` owns the same classes.
    std::unordered_map<PyObject*, Ardel::Type*> _types;
    std::map<std::string, Ardel::Type*> _names;
    std::size_t _knownTypes = 0;
    std::map<std::string, PyRef> _namespaces;
};

}  // namespace

std::string GetScriptName(const Ardel::TypeInfo& type) {
    std::string name = Ardel::GetClassName(type);
    // For example, Ardel::Fault::NotSupported becomes Ardel.Fault.NotSupported.
    for (std::size_t i = name.find("::"); i != std::string::npos; i = name.find("::", i)) name.replace(i, 2, ".");
    return name;
}

PyObject* GetClass(Ardel::Type* type) { return Classes::Instance().Get(type); }

Ardel::DataObjectType* GetDataType(PyObject* object) {
    // The ancestors start with the class itself and follow in Python's lookup order, so an object
    // of a class derived in a script, such as Dripping from PaintFault, gets the nearest type of
    // the API.
    const PyObject* ancestors = Py_TYPE(object)->tp_mro;
    for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(ancestors); i++) {
        Ardel::Type* type = Classes::Instance().FindType(PyTuple_GET_ITEM(ancestors, i));
        if (type != nullptr && type->GetKind() <= Ardel::KIND_FAULT) {
            return static_cast<Ardel::DataObjectType*>(type);
        }
    }
    return nullptr;
}

Ardel::ManagedObjectType* GetInterface(PyObject* classOrName) {
    Ardel::Type* type = nullptr;
    if (PyUnicode_Check(classOrName)) {
        const std::string name = GetText(classOrName);
        type = Classes::Instance().FindType(name);
        // Besides script names such as Sample.Painter, the names of the type registry are
        // accepted, such as sample.Painter.
        if (type == nullptr) type = Ardel::TypeRegistry::Find(name);
    } else {
        type = Classes::Instance().FindType(classOrName);
    }
    if (type != nullptr && type->GetKind() == Ardel::KIND_MANAGED_OBJECT) {
        return static_cast<Ardel::ManagedObjectType*>(type);
    }
    const PyRef text(CheckPy(PyObject_Str(classOrName)));
    throw Welmo::NotFoundException("There is no interface " + GetText(text.Get()));
}

PyObject* GetTypes() { return Classes::Instance().GetMember("types"); }

PyObject* GetMoRefClass() { return Classes::Instance().GetMember("MoRef"); }

}  // namespace PyCppArdel
