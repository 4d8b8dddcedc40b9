// Converts the payloads of directory entries to JSON objects, and changes single fields of a payload by name.
#pragma once

#include <boost/json/object.hpp>
#include <cstdint>
#include <string_view>
#include <vector>

/// Returns the payload's fields. `record` is the name of the payload's record type. If the content isn't an object but,
/// for example, an array, it is returned in the field "content". Returns an empty object if the payload doesn't match
/// the record type.
boost::json::object PayloadToJson(std::string_view record, const std::vector<uint8_t>& payload);

/// Returns a payload in which the given fields are changed. An empty `payload` means that all other fields are zero.
/// Throws std::exception if a field doesn't exist or its value has the wrong type.
std::vector<uint8_t> ChangePayload(std::string_view record, const std::vector<uint8_t>& payload,
                                   const boost::json::object& fields);
