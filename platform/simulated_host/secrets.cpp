#include "platform/simulated_host/secrets.h"

#include <map>
#include <optional>

#include "platform/runtime/locks.h"

namespace SimulatedHost {

using HostCtl::Lib::Pexa::PexaCtlException;

namespace {

struct Secrets {
    Welmo::System::MutexValue mutex;
    std::map<std::string, std::optional<std::string>> values GUARDED_BY(mutex) = {
        {"sharedSecret", {}}, {"accessKeyId", {}}, {"secretAccessKey", {}}, {"sessionToken", {}}, {"region", {}}};
};

Secrets& GetSecrets() {
    static auto* const secrets = new Secrets;
    return *secrets;
}

}  // namespace

void SetSecret(const std::string& name, const std::string& value) {
    Secrets& secrets = GetSecrets();
    const Welmo::System::ScopedLock guard(secrets.mutex);
    const auto found = secrets.values.find(name);
    if (found == secrets.values.end()) throw PexaCtlException("Unknown secret: " + name);
    found->second = value;
}

std::string GetSecret(const std::string& name) {
    Secrets& secrets = GetSecrets();
    const Welmo::System::ScopedLock guard(secrets.mutex);
    const std::optional<std::string>& value = secrets.values.at(name);
    if (!value) throw PexaCtlException("The host's secret " + name + " isn't set");
    return *value;
}

}  // namespace SimulatedHost
