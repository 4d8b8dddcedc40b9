// A fuzz target for object configurations. Malformed payloads must be rejected without a crash or a memory leak.
// Payloads that are accepted must be unchanged after they were written and read again.

#include <cstdlib>
#include <vector>

#include "platform/directory/object_configuration.h"

namespace {

std::vector<PexaDobmNode> ListNodes(const std::vector<uint8_t>& payload) {
    std::vector<PexaDobmNode> nodes;
    PexaDobmNode* root = nullptr;
    if (PEXADOBM_UmshSingleConfiguration(&kZeroingAlloc, payload.data(), static_cast<uint32_t>(payload.size()),
                                         &root) != KELM_OK)
        return nodes;
    PexaDobmTraversal traversal;
    const auto add = [](const PexaDobmNode* node, PexaDobmTraversal*, void* context) {
        static_cast<std::vector<PexaDobmNode>*>(context)->push_back(*node);
        return KELM_ReturnStatus{KELM_OK};
    };
    PEXADOBM_TraverseConfiguration(&traversal, root, add, &nodes);
    PEXADOBM_DeallocConfiguration(&kZeroingAlloc, root);
    return nodes;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::vector<PexaDobmNode> nodes = ListNodes({data, data + size});
    if (nodes.empty()) return 0;
    const std::vector<uint8_t> payload = MakeConfigurationPayload(nodes);
    if (MakeConfigurationPayload(ListNodes(payload)) != payload) std::abort();
    return 0;
}
