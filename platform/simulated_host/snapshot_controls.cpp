#include "platform/simulated_host/control_arguments.h"
#include "platform/simulated_host/snapshot_transport.h"

namespace SimulatedHost {

namespace json = boost::json;

void RegisterSnapshotControls() {
    RegisterControl("startSync", {"snapshot", "target", "machine", "path", "text"}, [](Arguments& arguments) {
        IncomingSync sync{.snapshot = arguments.TakeText("snapshot"), .target = arguments.TakeText("target")};
        ProtectedMachine& machine = sync.machines.emplace_back(arguments.TakeText("machine"));
        machine.files.push_back({.path = arguments.TakeText("path"), .bytes = arguments.TakeText("text")});
        StartSync(sync);
    });
    RegisterControl("cancelSync", {"snapshot"},
                    [](Arguments& arguments) { CancelSync(arguments.TakeText("snapshot")); });
    RegisterQuery("syncs", {}, [](Arguments&) {
        std::vector<std::string> texts;
        for (const FinishedSync& sync : ListFinishedSyncs()) {
            texts.push_back(json::serialize(json::object{
                {"snapshot", sync.snapshot}, {"status", sync.status}, {"result", json::value_from(sync.result)}}));
        }
        return MakeTexts(texts);
    });
}

}  // namespace SimulatedHost
