#include <algorithm>
#include <array>
#include <boost/crc.hpp>
#include <charconv>
#include <tuple>

#include "policy/gavro_lib.h"

// Peers compare these hashes: the texts under them, with their missing separators, stay as they are.

namespace TekuGavro {

namespace {

/// The CRC-32 in hexadecimal without leading zeros; empty for an empty text.
std::string CrcText(const std::string& text) {
    if (text.empty()) return {};
    boost::crc_32_type crc;
    crc.process_bytes(text.data(), text.size());
    std::array<char, 8> digits{};
    const auto end = std::to_chars(digits.begin(), digits.end(), crc.checksum(), 16).ptr;
    return {digits.begin(), end};
}

std::string HashText(GavroPolicyInfo& policy) {
    // Names, ids and descriptions count up to their first NUL byte, blobs whole.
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
