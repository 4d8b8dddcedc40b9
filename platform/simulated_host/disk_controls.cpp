/*
 * Registers named controls that edit the simulated host's disks. Each handler takes its arguments
 * first and then changes the state inside World::ApplyToDevices(), where disks are looked up by
 * name.
 */
#include "platform/simulated_host/control_arguments.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {

namespace json = boost::json;

namespace {

void AddDisk(Arguments& arguments) {
    Disk disk;
    // Decimal gigabytes: a `gb` of 4 gives 4,000,000,000 bytes, which is too small for
    // GetFreeDisk().
    disk.size = json::value_to<uint64_t>(arguments.Take("gb")) * 1'000'000'000;
    ReadFields(arguments.TakeRest(), disk);
    World::Get().ApplyToDevices([&](Host& state) { state.disks.push_back(disk); });
}

void SetDisk(Arguments& arguments) {
    const std::string name = arguments.TakeText("name");
    // Wraps the single field in an object, so ReadFields() can handle it like the fields of
    // addDisk.
    const json::value field = json::object{{arguments.TakeText("field"), arguments.Take("value")}};
    World::Get().ApplyToDevices([&](Host& state) { ReadFields(field, GetDisk(state, name)); });
}

std::function<void(Arguments&)> ForDisk(void (*change)(Host& state, const std::string& name)) {
    return [change](Arguments& arguments) {
        const std::string name = arguments.TakeText("name");
        World::Get().ApplyToDevices([&](Host& state) { change(state, name); });
    };
}

}  // namespace

void RegisterDiskControls() {
    RegisterControl("addDisk", FieldNames<Disk>({"gb"}), AddDisk);
    RegisterControl("setDisk", {"name", "field", "value"}, SetDisk);
    RegisterControl("pullDisk", {"name"}, ForDisk(PullDisk));
    RegisterControl("returnDisk", {"name"}, ForDisk(ReturnDisk));
}

}  // namespace SimulatedHost
