// A fuzz target for storage policies. The input is a policy as text or as a payload. If it is valid, its text must be
// unchanged after it was converted to a payload and back.

#include <cstdlib>
#include <memory>
#include <string>

#include "platform/directory/policy_text.h"
#include "platform/runtime/exception.h"

namespace {

std::string ToText(const std::vector<uint8_t>& policy) {
    char* text = nullptr;
    if (PEXA_PexaExpressionToGavro(policy.data(), static_cast<uint32_t>(policy.size()), &text) != KELM_OK) return {};
    return std::unique_ptr<char, decltype(&std::free)>(text, std::free).get();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string text = ToText({data, data + size});
    if (text.empty()) {
        try {
            text = ToText(PolicyFromText({reinterpret_cast<const char*>(data), size}));
        } catch (const Welmo::Exception&) {
            return 0;
        }
    }
    if (ToText(PolicyFromText(text)) != text) std::abort();
    return 0;
}
