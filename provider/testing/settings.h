// What a simulated host was told to be, for tests that compare it.
#pragma once

#include <boost/json.hpp>
#include <set>
#include <string>

#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/fields.h"
#include "provider/testing/host.h"

namespace Pexasvc {

/// "settings.unmap=true": a line for each value. What stands in a list is named by its first field.
inline void ListValues(const boost::json::value& value, const std::string& path, std::set<std::string>& lines) {
    if (const auto* object = value.if_object()) {
        for (const auto& [name, member] : *object) ListValues(member, path + "." + std::string(name), lines);
    } else if (const auto* array = value.if_array()) {
        for (const boost::json::value& item : *array) {
            boost::json::object rest = item.as_object();
            std::string name = path;
            for (const char* key : {"uuid", "cluster", "address", "name"}) {
                if (const auto* found = rest.if_contains(key)) name += "/" + boost::json::serialize(*found);
                rest.erase(key);
            }
            ListValues(rest, name, lines);
        }
    } else {
        lines.insert(path + "=" + boost::json::serialize(value));
    }
}

/// The host's settings and its part in clusters.
inline std::set<std::string> ListSettings() {
    SimulatedHost::Host state = *SimulatedHost::World::Get().Read();
    std::set<std::string> lines{"mode=" + state.mode, "personality=" + std::to_string(state.personality),
                                "faultDomain=" + state.faultDomain};
    ListValues(SimulatedHost::WriteFields(state.settings), "settings", lines);
    ListValues(SimulatedHost::WriteFields(state.agents), "agents", lines);
    ListValues(SimulatedHost::WriteFields(state.nics), "nics", lines);
    ListValues(SimulatedHost::WriteFields(state.encryption), "encryption", lines);
    for (const SimulatedHost::Cluster* cluster : SimulatedHost::ListClusters(state)) {
        lines.insert("cluster " + cluster->uuid + "=" + std::to_string(GetNodeType(state, *cluster)));
    }
    return lines;
}

/// After an update that may have failed half-way.
inline void ExpectOldOrNew(const std::set<std::string>& before, const std::set<std::string>& now,
                           const std::set<std::string>& after) {
    for (const std::string& line : now) EXPECT_TRUE(before.contains(line) || after.contains(line)) << line;
    for (const std::string& line : before) EXPECT_TRUE(!after.contains(line) || now.contains(line)) << line;
}

}  // namespace Pexasvc
