// Converts the simulated host's structures to and from JSON. The lists of fields in state.h define the names.
#pragma once

#include <boost/json.hpp>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/simulated_host/state.h"

namespace SimulatedHost {

template <class T>
concept Record = requires(T& record) { VisitFields(record, [](const char*, auto&) {}); };

template <class T>
boost::json::value WriteFields(T& value) {
    if constexpr (Record<T>) {
        boost::json::object object;
        VisitFields(value, [&](const char* name, auto& field) { object[name] = WriteFields(field); });
        return object;
    } else {
        return boost::json::value_from(value);
    }
}

template <Record T>
boost::json::value WriteFields(std::vector<T>& items) {
    boost::json::array array;
    for (T& item : items) array.push_back(WriteFields(item));
    return array;
}

/// Returns the exception's message. For a JSON error, returns only the reason, because the exception's own text also
/// contains a source location in the JSON library.
inline std::string ReasonOf(const std::exception& e) {
    const auto* jsonError = dynamic_cast<const boost::system::system_error*>(&e);
    return jsonError != nullptr ? jsonError->code().message() : e.what();
}

/// Sets the fields that the JSON value contains, and leaves the others unchanged. If a field is unknown or has an
/// invalid value, throws an exception derived from std::exception that names the field.
template <class T>
void ReadFields(const boost::json::value& json, T& value) {
    if constexpr (Record<T>) {
        boost::json::object rest = json.as_object();
        VisitFields(value, [&](const char* name, auto& field) {
            const boost::json::value* found = rest.if_contains(name);
            if (found == nullptr) return;
            try {
                ReadFields(*found, field);
            } catch (const std::exception& e) {
                throw std::runtime_error(std::string(name) + ": " + ReasonOf(e));
            }
            rest.erase(name);
        });
        if (!rest.empty()) throw std::runtime_error("unknown field " + std::string(rest.begin()->key()));
    } else {
        value = boost::json::value_to<T>(json);
    }
}

template <Record T>
void ReadFields(const boost::json::value& json, std::vector<T>& items) {
    items.clear();
    for (const boost::json::value& item : json.as_array()) ReadFields(item, items.emplace_back());
}

}  // namespace SimulatedHost
