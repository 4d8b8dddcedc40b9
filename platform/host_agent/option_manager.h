// The managed object through which clients read the host agent's advanced options.
#pragma once

#include "platform/base_types/tasks.h"
#include "platform/host_agent/inventory.h"
#include "platform/object_framework/any.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/runtime/call_gate.h"

namespace HostAgent {

class OptionManager : public Kor::Option::OptionManager, public Ardel::ManagedObjectImpl {
public:
    explicit OptionManager(Inventory* inventory) : ManagedObjectImpl("ha-adv-options"), _inventory(inventory) {}

    /// Returns the option with this name, or all options if `name` isn't set.
    void QueryOptions(const Welmo::Optional<std::string>& name,
                      Welmo::Ref<Ardel::DataArray<Kor::Option::OptionValue>>& result) override {
        Welmo::CallGate::Enter("HostAgent.QueryOptions", name.GetValueOr(""));
        result = new Ardel::DataArray<Kor::Option::OptionValue>;
        if (_inventory == nullptr) return;
        for (const auto& [key, value] : _inventory->Options()) {
            if (name.IsSet() && name.GetValue() != key) continue;
            const Welmo::Ref<Kor::Option::OptionValue> option(new Kor::Option::OptionValue);
            option->key = key;
            option->value = new Ardel::Primitive<std::string>(value);
            result->push_back(option);
        }
    }

private:
    Inventory* const _inventory;
};

}  // namespace HostAgent
