// Computes hashes of the cached storage policies and datastores. API clients can compare these hashes, so the hashed
// texts must not change, even though they lack separators.
#include <algorithm>
#include <array>
#include <boost/crc.hpp>
#include <charconv>
#include <tuple>

#include "policy/gavro_lib.h"

namespace TekuGavro {

namespace {

/// Returns the CRC-32 of the text in hexadecimal, without leading zeros. The result for an empty text is empty.
std::string CrcText(const std::string& text) {
    if (text.empty()) return {};
    boost::crc_32_type crc;
    crc.process_bytes(text.data(), text.size());
    std::array<char, 8> digits{};
    const auto end = std::to_chars(digits.begin(), digits.end(), crc.checksum(), 16).ptr;
    return {digits.begin(), end};
}

std::string HashText(GavroPolicyInfo& policy) {
    // Names, ids and descriptions are only hashed up to their first NUL byte, but blobs are hashed completely.
    std::string text = policy.policyName.c_str();
    text += policy.policyId.c_str();
    text += policy.policyDescription.c_str();
    text += std::to_string(policy.generationNumber);
    std::ranges::sort(policy.policyBlobs, {}, &GavroPolicyBlob::dsNamespace);
    for (const GavroPolicyBlob& blob : policy.policyBlobs) text += blob.dsNamespace + blob.policyBlob;
    return text;
}

std::string HashText(const GavroDatastoreInfo& datastore) {
    return datastore.datastoreUrl + datastore.dsNamespace + datastore.defaultPolicyId;
}

template <typename Record>
std::string HashOf(std::vector<Record>& sorted) {
    std::string hashes;
    for (Record& record : sorted) hashes += CrcText(HashText(record));
    return CrcText(hashes);
}

}  // namespace

GavroTekuConfHash GavroLib::GetDbHash() {
    std::vector<GavroPolicyInfo> policies = ListPolicyInfo();
    std::ranges::sort(policies, {},
                      [](const GavroPolicyInfo& policy) { return std::tie(policy.policyId, policy.policyName); });
    std::vector<GavroDatastoreInfo> datastores = ListDatastoreInfo();
    std::ranges::sort(datastores, {}, &GavroDatastoreInfo::datastoreUrl);
    return {HashOf(policies), HashOf(datastores)};
}

}  // namespace TekuGavro
