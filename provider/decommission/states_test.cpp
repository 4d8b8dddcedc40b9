/*
 * Checks the conversions of states and modes and the texts of the progress and precheck messages.
 * The tests are mostly tables of plain numbers, so they also pin down the phase and job type
 * values that directory records contain. Messages are compared as short strings that Describe()
 * builds from the key and the arguments, which covers the order of the arguments as well.
 */
#include "provider/decommission/states.h"

#include <gtest/gtest.h>

#include "platform/object_framework/base_faults.h"
#include "provider/decommission/progress.h"

namespace Hostsvc {
namespace {

using Mode = HostDecommissionMode;
using State = HostDecommissionState;

TEST(DecommissionStates, ConvertsRecordsToStatesAndBack) {
    struct Case {
        uint32_t phase, jobType;
        KELM_ReturnStatus status;
        State state;
        Mode mode;
    };
    // The last two rows show how the two errors differ. Job type 3 is unknown, but the state and
    // version of phase 6 are still filled in. Phase 11 is unknown, so `info` keeps its defaults.
    // Phase 5 with job type 7 succeeds, because the job type doesn't count while the host is in
    // service.
    for (const Case& c : {
             Case{0, 2, KELM_OK, State::NotDecommissioned, Mode::None},
             Case{5, 7, KELM_OK, State::NotDecommissioned, Mode::None},
             Case{1, 0, KELM_OK, State::InProgress, Mode::NoAction},
             Case{3, 1, KELM_OK, State::InProgress, Mode::EnsureAccessibility},
             Case{8, 2, KELM_OK, State::InProgress, Mode::EvacuateAllData},
             Case{6, 2, KELM_OK, State::Decommissioned, Mode::EvacuateAllData},
             Case{9, 0, KELM_OK, State::Cancelling, Mode::NoAction},
             Case{10, 0, KELM_OK, State::Cancelling, Mode::NoAction},
             Case{6, 3, KELM_BAD_PARAM, State::Decommissioned, Mode::None},
             Case{11, 0, KELM_BAD_PARAM, State::NotDecommissioned, Mode::None},
         }) {
        // All rows share the same assertions, so a failure message needs the phase to show which
        // row it came from.
        SCOPED_TRACE(c.phase);
        QuilmDecomStateEntry record{};
        record.decomState = c.phase;
        record.decomJobType = c.jobType;
        record.majorVersion = 4;
        HostDecommissionInfo info;
        EXPECT_EQ(ToHostDecommissionState(record, info), c.status);
        // Version 4 differs from the default of 0, so the comparison shows whether `info` was
        // written at all. Only phases above 10 must leave it at 0.
        EXPECT_EQ(info, (HostDecommissionInfo{c.state, c.mode, c.phase > 10 ? 0U : 4U}));
    }
    // Converting a persisted state to a directory record and back must not change the state.
    for (const HostDecommissionInfo& info :
         {HostDecommissionInfo{}, HostDecommissionInfo{State::Decommissioned, Mode::NoAction, 3},
          HostDecommissionInfo{State::Decommissioned, Mode::EvacuateAllData, 1}}) {
        HostDecommissionInfo read;
        // A decommissioned state must carry a real mode to survive this. None would be written as
        // job type 0 and read back as NoAction.
        EXPECT_EQ(ToHostDecommissionState(MakeDecommissionRecord(info), read), KELM_OK);
        EXPECT_EQ(read, info);
    }
}

TEST(DecommissionModes, ParsesTheRequestedModeAndTheDefaultMode) {
    // An empty `action` stands for a request without a `pexaMode`, not for one with an empty
    // action name.
    const auto choose = [](const std::string& action, bool isWitness) -> std::optional<Mode> {
        Kor::Host::MaintenanceSpec specification;
        if (!action.empty()) {
            specification.pexaMode = new Kor::Pexa::Host::DecommissionMode;
            specification.pexaMode->objectAction = action;
        }
        return ToHostDecommissionMode(&specification, isWitness);
    };
    EXPECT_EQ(ToHostDecommissionMode(nullptr, false), std::nullopt);
    EXPECT_EQ(choose("", false), std::nullopt);
    // A witness may use this mode, as it moves no data.
    EXPECT_EQ(choose("noAction", true), Mode::NoAction);
    EXPECT_EQ(choose("ensureObjectAccessibility", false), Mode::EnsureAccessibility);
    EXPECT_EQ(choose("evacuateAllData", false), Mode::EvacuateAllData);
    // The same action succeeds for a data node in the line above, so only the witness flag causes
    // the exception.
    EXPECT_THROW(choose("evacuateAllData", true), Ardel::Fault::InvalidArgument::Exception);
    // Requests must match the case exactly. The default mode below accepts the same spelling.
    EXPECT_THROW(choose("EvacuateAllData", false), Ardel::Fault::InvalidArgument::Exception);
    EXPECT_EQ(ToDefaultMode("NOACTION"), Mode::NoAction);
    EXPECT_EQ(ToDefaultMode("EvacuateAllData"), Mode::EvacuateAllData);
    // The trailing space makes the value unknown, so it falls back to the default like the empty
    // string does.
    EXPECT_EQ(ToDefaultMode("evacuateAllData "), Mode::EnsureAccessibility);
    EXPECT_EQ(ToDefaultMode(""), Mode::EnsureAccessibility);
}

/// Returns the end of the message's key, with the arguments in parentheses, for example "progress(4, 10, 2, 3)".
std::string Describe(const Ardel::LocalizableMessage& message) {
    // The common prefix is cut off by its length and isn't compared, so a wrong prefix of the same
    // length would go unnoticed.
    std::string text = message.key.substr(std::string("kor.quayd.pexaDecommissioning.").size()) + "(";
    if (!message.arguments) return text + ")";
    for (const Ardel::KeyAnyValue* argument : *message.arguments) {
        // An opening parenthesis at the end means that no argument has been added yet, so no comma
        // is needed.
        if (text.back() != '(') text += ", ";
        // The pointer casts return null if the type doesn't match, so the types can be tried in
        // turn. int and long print alike, so the expected strings don't show which of them a
        // message contains.
        if (const auto* number = dynamic_cast<Ardel::Primitive<int>*>(argument->value.Get())) {
            text += std::to_string(number->GetValue());
        } else if (const auto* big = dynamic_cast<Ardel::Primitive<long>*>(argument->value.Get())) {
            text += std::to_string(big->GetValue());
        } else {
            // This cast to a reference throws std::bad_cast for any other type, so an unexpected
            // argument type fails the test instead of being skipped.
            text += dynamic_cast<Ardel::Primitive<std::string>&>(*argument->value).GetValue();
        }
    }
    return text + ")";
}

TEST(DecommissionMessages, ReportsProgressAndMissingCapacity) {
    QuilmDecomStateEntry record{};
    // The record claims to be complete, but the percentage must stop at 99.
    record.progress = 100;
    record.numObjectsEvacuated = 4;
    record.totalObjectstoEvacuate = 10;
    // This is exactly 3 MB, of which 1 MB remains, so the message must report 2 of 3.
    record.totalBytesToSync = 3'145'728;
    record.bytesToSyncRemaining = 1'048'576;
    EXPECT_EQ(Describe(*MakeProgressMessage(GetEvacuationProgress(record))), "progress(4, 10, 2, 3)");
    EXPECT_EQ(GetEvacuationProgress(record).percent, 99);
    // More bytes remain than the total of 3,145,728. The moved amount must then be 0, and not a
    // huge number from an unsigned underflow.
    record.bytesToSyncRemaining = 5'000'000;
    EXPECT_EQ(Describe(*MakeProgressMessage(GetEvacuationProgress(record))), "progress(4, 10, 0, 3)");

    const std::string uuid = "0e000000-0000-0000-0000-000000000001";
    struct Case {
        uint32_t newHosts, newGb, existingGb;
        std::string detail, message;
    };
    // The rows without `detail` cover each choice of key, including a need of 0 GB. With "out of
    // memory", the same numbers as in the row before must disappear from the message. The last row
    // has the known refusal text after "x ", and since it isn't at the start, the result is an
    // internal failure.
    for (const Case& c : {
             Case{0, 0, 0, "", "precheck.existingHosts(0)"},
             Case{0, 0, 7, "", "precheck.existingHosts(7)"},
             Case{2, 5, 0, "", "precheck.newHosts(2, 5)"},
             Case{2, 5, 7, "", "precheck.existingAndNewHosts(7, 2, 5)"},
             Case{2, 5, 7, "out of memory", "precheck.internalFailure()"},
             Case{0, 0, 0, "Decommission is not allowed with object " + uuid, "precheck.notAllowed(" + uuid + ")"},
             Case{0, 0, 0, "x Decommission is not allowed with object " + uuid, "precheck.internalFailure()"},
         }) {
        EXPECT_EQ(Describe(*MakePrecheckFaultMessage(c.newHosts, c.newGb, c.existingGb, c.detail)), c.message);
    }
}

}  // namespace
}  // namespace Hostsvc
