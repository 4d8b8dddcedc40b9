// Payloads as JSON, by their records' descriptors: what people and tests read and write.
#pragma once

#include <boost/json/object.hpp>
#include <cstdint>
#include <string_view>
#include <vector>

/// The fields by name; uuids and addresses are texts, raw bytes hexadecimal, absent texts null. Empty for a payload
/// without such a record.
boost::json::object PayloadToJson(std::string_view record, const std::vector<uint8_t>& payload);

/// The payload with the given fields set and the others as they were. An empty payload starts with zeros. Throws
/// std::exception for a field that the record doesn't have, or a value that doesn't fit.
std::vector<uint8_t> ChangePayload(std::string_view record, const std::vector<uint8_t>& payload,
                                   const boost::json::object& fields);
