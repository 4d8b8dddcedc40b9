#include "platform/interpreter_bridge/test_controls.h"

#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"

namespace PyCppArdel {

namespace {

struct Table {
    static Table& Instance() {
        static Table* const table = new Table;
        return *table;
    }

    Welmo::System::MutexValue lock;
    std::map<std::string, Control> controls GUARDED_BY(lock);
};

}  // namespace

void RegisterControl(const std::string& name, Control control) {
    Table& table = Table::Instance();
    Welmo::System::ScopedLock guard(table.lock);
    table.controls[name] = std::move(control);
}

Welmo::Ref<Ardel::Any> CallControl(const std::string& name, const ControlArguments& arguments) {
    Table& table = Table::Instance();
    Control control;
    std::string known;
    {
        Welmo::System::ScopedLock guard(table.lock);
        const auto found = table.controls.find(name);
        if (found != table.controls.end()) control = found->second;
        for (const auto& entry : table.controls) known += " " + entry.first;
    }
    if (!control) throw Welmo::NotFoundException("There is no control " + name + ". Known controls:" + known);
    return control(arguments);
}

}  // namespace PyCppArdel
