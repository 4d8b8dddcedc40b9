// Functions for tests that compare the settings of the simulated host before and after an update.
#pragma once

#include <boost/json.hpp>
#include <set>
#include <string>

#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/fields.h"
#include "provider/testing/host.h"

namespace Pexasvc {

/// Adds a line for each setting in `value` to `lines`, for example "settings.unmap=true". `path` is the part before the
/// setting's own name. Items of a list are identified by fields such as their uuid or name, so that their order doesn't
/// matter.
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

/// Returns all settings of the simulated host, and its role in each of its clusters, with one line for each value.
inline std::set<std::string> ListSettings() {
    SimulatedHost::Host state = *SimulatedHost::World::Get().Read();
    std::set<std::string> lines{"mode=" + state.mode, "personality=" + std::to_string(state.personality),
                                "faultDomain=" + state.faultDomain,
                                "stretchedClient=" + std::to_string(static_cast<int>(state.stretchedClient))};
    ListValues(SimulatedHost::WriteFields(state.settings), "settings", lines);
    ListValues(SimulatedHost::WriteFields(state.agents), "agents", lines);
    ListValues(SimulatedHost::WriteFields(state.nics), "nics", lines);
    ListValues(SimulatedHost::WriteFields(state.encryption), "encryption", lines);
    for (const SimulatedHost::Cluster* cluster : SimulatedHost::ListClusters(state)) {
        lines.insert("cluster " + cluster->uuid + "=" + std::to_string(GetNodeType(state, *cluster)));
    }
    return lines;
}

/// Checks the settings after an update that may have failed halfway: each setting must have its old or its new value.
/// `before` and `after` are the results of ListSettings() before and after a successful update, and `now` is the
/// current result.
inline void ExpectOldOrNew(const std::set<std::string>& before, const std::set<std::string>& now,
                           const std::set<std::string>& after) {
    for (const std::string& line : now) EXPECT_TRUE(before.contains(line) || after.contains(line)) << line;
    for (const std::string& line : before) EXPECT_TRUE(!after.contains(line) || now.contains(line)) << line;
}

}  // namespace Pexasvc
