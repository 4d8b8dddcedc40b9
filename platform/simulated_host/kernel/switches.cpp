#include "platform/kernel_control/switches.h"

#include "platform/kernel_control/advanced_options.h"
#include "platform/simulated_host/kernel/operation.h"
#include "platform/simulated_host/status_gate.h"

namespace KelmCtl {

using SimulatedHost::World;

namespace {

bool IsOn(const char* name) {
    const World::Snapshot host = World::Get().Read();
    const auto found = host->switches.find(name);
    return found != host->switches.end() && found->second;
}

}  // namespace

#define SWITCH(name)                        \
    bool Pexa::PexaUtil::name() {           \
        Pexa::EnterGate("PexaUtil." #name); \
        return IsOn(#name);                 \
    }
#include "platform/kernel_control/switches.def"
#undef SWITCH

int64_t Adv::AdvancedOptionApi::AdvOptGetIntegerValue(const std::string& group, const std::string& name) {
    Pexa::EnterGate("AdvancedOptionApi.AdvOptGetIntegerValue", name);
    const World::Snapshot host = World::Get().Read();
    if (const auto found = host->options.find(name); found != host->options.end()) return found->second;
#define OPTION(known, standard) \
    if (name == #known) return standard;
#include "platform/kernel_control/options.def"
#undef OPTION
    throw HostCtl::Lib::HostCtlException("There is no option " + group + "." + name);
}

}  // namespace KelmCtl

bool Pexa_IsVFVCSDCompatible(const PEXAUUID* cluster) {
    constexpr const char* kName = "Pexa_IsVFVCSDCompatible";
    return EnterCFunction(kName, PexaUuidToText(*cluster)) == KELM_OK && KelmCtl::IsOn(kName);
}

// Doesn't pass the call gate. Tests recognize C functions by the underscore in their names, so they would make this one
// throw an exception.
bool PexaIsEncryptedCluster(const PEXAUUID*) { return KelmCtl::IsOn("PexaIsEncryptedCluster"); }
