#include "platform/kernel_control/uuids.h"

#include <cstdio>
#include <cstring>
#include <random>

#include "platform/directory/container_id.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/status_gate.h"

char* UUID_CreateRandom() {
    if (EnterCFunction("UUID_CreateRandom") != KELM_OK) return nullptr;
    std::random_device random;
    PEXAUUID uuid{};
    for (uint64_t& word : uuid.words) word = uint64_t{random()} << 32 | random();
    return strdup(PexaUuidToText(uuid).c_str());
}

int UUID_PackText(const char* text, char* packed, int length) {
    PEXAUUID uuid;
    if (!PexaUuidFromText(text, uuid)) return 0;
    const std::string canonical = PexaUuidToText(uuid);
    return std::snprintf(packed, static_cast<size_t>(length), "%s", canonical.c_str()) < length ? 1 : 0;
}

namespace KelmCtl::Pexa::PexaUtil {

bool IsValidUuid(const std::string& text) {
    PEXAUUID uuid;
    return PexaUuidFromText(text, uuid);
}

PEXAUUID StringToPexaUuid(const std::string& text) {
    PEXAUUID uuid;
    if (!PexaUuidFromText(text, uuid))
        throw HostCtl::Lib::Pexa::PexaCtlException("\"" + text + "\" is not a valid uuid");
    return uuid;
}

PEXAUUID ConvertFromPexaUuidStr(const std::string& text) { return StringToPexaUuid(text); }
std::string PexaUuidToString(const PEXAUUID& uuid) { return PexaUuidToText(uuid); }

std::string PexaFmtUuidToNuvkoFmtStr(const PEXAUUID& uuid) {
    constexpr std::size_t kHalf = 16;
    std::string digits = PexaUuidToText(uuid);
    std::erase(digits, '-');
    return kContainerPrefix + digits.substr(0, kHalf) + "-" + digits.substr(kHalf);
}

}  // namespace KelmCtl::Pexa::PexaUtil
