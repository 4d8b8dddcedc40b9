#include "platform/directory/object_configuration.h"

#include <algorithm>
#include <iterator>

#include "platform/directory/expression.h"

// The payload is a flat list. Each element consists of a node's depth and its attributes. This makes it possible to
// read a tree of any depth without recursion.

namespace {

using Schema = PayloadSchema<PexaDobmNodeAttributes>;

constexpr uint64_t SizeOf(const QuilmFieldDescriptor& attribute) {
    return attribute.presentOffset - attribute.valueOffset;
}

// The code below relies on two facts: nodes own no memory, and there is no padding between an attribute and its
// `Present` field.
static_assert(std::ranges::all_of(Schema::kFields, [](const QuilmFieldDescriptor& attribute) {
    switch (attribute.kind) {
        case QuilmFieldKind::Uint32:
            return SizeOf(attribute) == sizeof(uint32_t);
        case QuilmFieldKind::Uint64:
        case QuilmFieldKind::Uint32Pair:
            return SizeOf(attribute) == sizeof(uint64_t) || attribute.name == nullptr;
        default:
            return attribute.kind == QuilmFieldKind::Uuid && SizeOf(attribute) == sizeof(PEXAUUID);
    }
}));

bool ReadNode(ExpressionReader& reader, const PexaDobmNode* previous, PexaDobmNode& node) {
    uint32_t parts = 0;
    uint64_t depth = 0;
    if (!reader.List(parts) || parts != 2 || !reader.Integer(depth)) return false;
    const uint64_t deepest = previous == nullptr ? 0 : std::min(previous->depth + 1, PexaDobmNode::kMaxDepth);
    if (depth > deepest || (depth == 0 && previous != nullptr)) return false;
    node.depth = static_cast<uint32_t>(depth);
    const uint8_t* start = reader.Position();
    return reader.Skip() &&
           ExprMsh_UmshSingleAttributeList(&exprDefaultAlloc, Schema::kFields, start,
                                           static_cast<uint32_t>(reader.Position() - start), Schema::kName,
                                           static_cast<PexaDobmNodeAttributes*>(&node)) == KELM_OK;
}

void Link(PexaDobmNode& previous, PexaDobmNode& node) {
    if (node.depth > previous.depth) {
        node.parent = &previous;
        previous.firstChild = &node;
        return;
    }
    PexaDobmNode* sibling = &previous;
    while (sibling->depth > node.depth) sibling = sibling->parent;
    node.parent = sibling->parent;
    sibling->nextSibling = &node;
}

}  // namespace

KELM_ReturnStatus PEXADOBM_UmshSingleConfiguration(const ExprAllocator* allocator, const void* payload, uint32_t length,
                                                   PexaDobmNode** root) {
    ExpressionReader reader(payload, length);
    uint32_t count = 0;
    if (!reader.List(count) || count == 0) return KELM_BAD_PARAM;
    auto* nodes = static_cast<PexaDobmNode*>(allocator->alloc(allocator->context, count * sizeof(PexaDobmNode)));
    if (nodes == nullptr) return KELM_NO_MEMORY;
    bool good = true;
    for (uint32_t i = 0; i < count && good; ++i) {
        PexaDobmNode& node = nodes[i];
        node.parent = node.firstChild = node.nextSibling = nullptr;
        good = ReadNode(reader, i > 0 ? &nodes[i - 1] : nullptr, node);
        if (good && i > 0) Link(nodes[i - 1], node);
    }
    if (!good || !reader.AtEnd()) {
        PEXADOBM_DeallocConfiguration(allocator, nodes);
        return KELM_BAD_PARAM;
    }
    *root = nodes;
    return KELM_OK;
}

void PEXADOBM_DeallocConfiguration(const ExprAllocator* allocator, PexaDobmNode* root) {
    allocator->free(allocator->context, root);
}

KELM_ReturnStatus PEXADOBM_TraverseConfiguration(PexaDobmTraversal* traversal, const PexaDobmNode* top,
                                                 PexaDobmCallback callback, void* context) {
    const PexaDobmNode*& node = traversal->node;
    const auto visit = [&]() noexcept { return callback(node, traversal, context); };
    for (node = top;;) {
        if (const KELM_ReturnStatus status = visit()) return status;
        if (node->firstChild != nullptr) {
            node = node->firstChild;
            continue;
        }
        while (node != top && node->nextSibling == nullptr) node = node->parent;
        if (node == top) return KELM_OK;
        node = node->nextSibling;
    }
}

std::vector<uint8_t> MakeConfigurationPayload(const std::vector<PexaDobmNode>& nodes) {
    ExpressionWriter writer;
    writer.List(static_cast<uint32_t>(nodes.size()));
    for (const PexaDobmNode& node : nodes) {
        PexaDobmNodeAttributes attributes = node;
        auto* bytes = reinterpret_cast<uint8_t*>(&attributes);
        for (const auto* attribute = Schema::kFields; attribute->name != nullptr; ++attribute) {
            const uint8_t* value = bytes + attribute->valueOffset;
            if (std::any_of(value, value + SizeOf(*attribute), [](uint8_t byte) { return byte != 0; }))
                bytes[attribute->presentOffset] |= 1;
        }
        writer.List(2).Integer(node.depth).Elements(MakePayload(attributes));
    }
    return writer.Bytes();
}
