// Payloads as JSON values, for those who look at fields or change them by name.
#pragma once

#include <boost/json/object.hpp>
#include <cstdint>
#include <string_view>
#include <vector>

/// What AppendPayloadText writes; if that is no object, it is the one field "content". Empty when the payload isn't the
/// record's.
boost::json::object PayloadToJson(std::string_view record, const std::vector<uint8_t>& payload);

/// The payload with the given fields set and the others as they were. An empty payload starts with zeros. Throws
/// std::exception for a field that the record doesn't have, or a value that doesn't fit.
std::vector<uint8_t> ChangePayload(std::string_view record, const std::vector<uint8_t>& payload,
                                   const boost::json::object& fields);
