"""Tests maintenance mode: an administrator's client enters and leaves it, cancels its tasks, and evacuates the host.
The result of each task must match the host's actual state."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import agent_state, describe, disks, entries, evacuation, kernel_state, messages, provider

CLUSTER = "0c000000-0000-0000-0000-000000000001"
OTHER_CLUSTER = "0c000000-0000-0000-0000-000000000002"
SOCKET = "/var/run/orvanta/pexamgmtd.sock"
A = kernel_state()["nodeUuid"]
GIB = 2**30
NO_ACTION, ENSURE_ACCESS, EVACUATE = MODES = "noAction", "ensureObjectAccessibility", "evacuateAllData"
client = ardelbridge.connect(SOCKET, user="root")


def enter(action=None, by=client):
    return by.call("pexaSystemEx", "PexaEnterMaintenanceMode", action and evacuation(action), None)


def leave(by=client):
    return by.call("pexaSystemEx", "PexaExitMaintenanceMode", None)


def evacuate(timeout=0):
    return client.call("pexaSystem", "EvacuateNode", evacuation(EVACUATE), timeout)


def cancel(task):
    client.call("ha-pexa-task-tracker", "CancelTask", task)


def outcome(task):
    """Returns "running 40", "success", or the task's fault with the last part of each message key, such as "PexaFault
    newHosts(1, 500)"."""
    info = client.call(task, "GetInfo")
    if info.state == scenario.RUNNING:
        return f"running {info.progress or 0}"
    if not info.error:
        return "success"
    return " ".join([describe(info.error), *(text.rpartition("Decommissioning.")[2] for text in messages(info.error))])


def explanation(task):
    """Returns the text of the message in the task's fault."""
    message, = client.call(task, "GetInfo").error.faultMessages
    return message.message


def own_entries():
    return [entry for entry in entries("NODE_DECOM_STATE") if entry["uuid"] == A]


def host_mode():
    """Returns "in service", or the mode with which the host entered maintenance mode. If the host's saved configuration
    and its directory entries contradict each other, returns both."""
    persisted = kernel_state()["decommission"]
    phases = {(entry["decomState"], entry["decomJobType"]) for entry in own_entries()}
    if persisted["state"] == 0 and {phase for phase, _ in phases} <= {0, 5}:
        return "in service"
    if persisted["state"] == 1 and phases == {(6, persisted["mode"] - 1)}:
        return MODES[persisted["mode"] - 1]
    return f"persisted {persisted}, entries {phases}"


def neighbor_uuid(name):
    return next(node["uuid"] for cluster in kernel_state()["clusters"] for node in cluster["nodes"]
                if node["name"] == name)


def set_phase(name, phase, job_type=0):
    """Changes the maintenance phase in a directory entry. `name` is a neighbor host, which would write this entry
    itself. Without a name, changes the entry of this host, as another tool would."""
    uuid = neighbor_uuid(name) if name else A
    control("putEntry", type="NODE_DECOM_STATE", uuid=uuid, owner=uuid, decomState=phase, decomJobType=job_type)
    ardelbridge.advance_time(0)


class Maintenance(scenario.Scenario):
    """This host has data of ten objects of 1 GiB each. Two of the objects have no copy on another host. Evacuating this
    host takes 100 s."""

    objects = 0

    def setUp(self):
        provider.JoinCluster(CLUSTER, 0, "", 0)
        for name in "bd":
            control("addNode", cluster=CLUSTER, name=name, disks=3, gb=1000)
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1"))[1])
        self.uuids = [self.add_object("h1" if number < 2 else "h1 b") for number in range(10)]
        control("set", name="evacuationSeconds", value=100)
        ardelbridge.advance_time(60)

    def tearDown(self):
        for name in "missingGb", "missingHosts":
            control("set", name=name, value=0)
        for name in "bd":
            control("removeNode", name=name)
        provider.LeaveCluster()
        ardelbridge.advance_time(60)
        leave()
        ardelbridge.advance_time(0)
        super().tearDown()

    @staticmethod
    def add_object(on):
        Maintenance.objects += 1
        uuid = f"0b000000-0000-0000-0000-{Maintenance.objects:012}"
        control("addObject", uuid=uuid, on=on)
        return uuid

    def assertEnds(self, task, seconds, expected, state):
        """Checks that the task ends after this number of seconds, and not before. `expected` is the expected outcome of
        the task, and `state` the host's expected mode after that."""
        if seconds:
            ardelbridge.advance_time(seconds - 1)
            self.assertRegex(outcome(task), "^running")
        ardelbridge.advance_time(min(seconds, 1))
        self.assertEqual((outcome(task), host_mode()), (expected, state))

    def test_enters_and_leaves_maintenance_mode(self):
        calls = []
        provider.SetPhonehomeCallback("EMMCompleted", lambda *arguments: calls.append(arguments))
        self.addCleanup(provider.SetPhonehomeCallback, "EMMCompleted", None)
        before = len(control("calls"))
        task = enter(EVACUATE)
        progress = []
        for second in range(1, 100):
            ardelbridge.advance_time(1)
            info = client.call(task, "GetInfo")
            progress.append(info.progress)
            if second == 40:
                self.assertEqual([argument.value for argument in info.description.arguments], [4, 10, 4096, 10240])
        self.assertEqual((progress, progress[39], progress[-1]), (sorted(progress), 40, 90))
        self.assertEqual(calls, [])
        self.assertEnds(task, 1, "success", EVACUATE)
        self.assertEqual((client.call(task, "GetInfo").progress, len(calls)), (100, 1))
        self.assertIn("HostAgent.UpdatePexaProperty config", control("calls")[before:])
        self.assertIn("config", agent_state("updates"))
        self.assertEnds(leave(), 0, "success", "in service")

    def test_without_a_requested_mode_the_default_mode_is_used(self):
        task = enter()
        ardelbridge.advance_time(50)
        self.assertEqual(client.call(task, "GetInfo").description.arguments[1].value, 2)
        self.assertEnds(task, 50, "success", ENSURE_ACCESS)
        self.assertEnds(leave(), 0, "success", "in service")
        self.addCleanup(control, "set", name="PEXA.DefaultHostDecommissionMode", value="")
        control("set", name="PEXA.DefaultHostDecommissionMode", value="EvacuateAllData")
        self.assertEnds(enter(), 100, "success", EVACUATE)
        self.assertEnds(leave(), 0, "success", "in service")
        for name in "bd":
            control("setNode", name=name, field="alive", value=False)
        self.assertEnds(enter(), 0, "success", NO_ACTION)

    def test_the_evacuation_ends_as_predicted(self):
        control("set", name="missingGb", value=500)
        control("set", name="missingHosts", value=1)
        alone, elsewhere = self.uuids[:2], self.uuids[2:]
        answer = client.call("pexaSystemEx", "QueryWhatIfEvacuationResult", A)
        told = [(detail.success, detail.bytesToSync, detail.inaccessibleObjects, detail.incompliantObjects,
                 detail.extraSpaceNeeded) for detail in (answer.noAction, answer.ensureAccess, answer.evacAllData)]
        self.assertEqual(told, [(True, 0, alone, elsewhere, None), (True, 2 * GIB, None, elsewhere, None),
                                (False, None, None, None, 500 * GIB)])
        self.assertIs(answer.evacAllData.failedDueToInaccessibleObjects, False)
        self.assertEnds(enter(EVACUATE), 0, "PexaFault precheck.newHosts(1, 500)", "in service")
        self.assertEnds(enter(ENSURE_ACCESS), 100, "success", ENSURE_ACCESS)
        self.assertEnds(leave(), 0, "success", "in service")

        lost = self.add_object("h1")
        control("setCopy", uuid=lost, on="h1", field="bytesToSync", value=1)
        for action in ENSURE_ACCESS, EVACUATE:
            self.assertEnds(enter(action), 0, f"PexaFault precheck.notAllowed({lost})", "in service")
        answer = provider.QueryWhatIfDecommission(lost)
        self.assertEqual((answer.noAction.inaccessibleObjects, answer.ensureAccess.failedDueToInaccessibleObjects),
                         ([lost], True))

    def test_what_if_queries_accept_hosts_disks_and_objects(self):
        def moved(text):
            return provider.QueryWhatIfDecommission(text).ensureAccess.bytesToSync // GIB

        h1, = (disk["storageUuid"] for disk in kernel_state()["disks"] if disk["name"] == "h1")
        self.assertEqual((moved(A), moved(h1.upper()), moved(self.uuids[0] + "/vm.zelt"), moved(self.uuids[5])),
                         (2, 2, 1, 0))
        self.assertEqual(moved(self.uuids[1].replace("-0000-", "-000-")), 1)
        with self.assertRaisesRegex(RuntimeError, "^Invalid Pexa object UUID!$"):
            moved(self.uuids[0][:8])
        with self.assertRaisesRegex(types.Ardel.Fault.SystemError, "Error querying PEXA What-If evacuation result: "):
            moved(OTHER_CLUSTER)
        control("set", name="feature17", value=False)
        self.addCleanup(control, "set", name="feature17", value=True)
        with self.assertRaises(types.Ardel.Fault.NotImplemented):
            moved(A)

    def test_a_cancel_aborts_the_evacuation(self):
        task = enter(EVACUATE)
        ardelbridge.advance_time(40)
        cancel(task)
        ardelbridge.advance_time(0)
        self.assertEqual(outcome(task), "RequestCanceled")
        self.assertEnds(enter(EVACUATE), 101, "success", EVACUATE)
        cancel(task)
        ardelbridge.advance_time(60)
        self.assertEqual(host_mode(), EVACUATE)

    def test_a_cancel_before_the_evacuation_changes_nothing(self):
        entry = own_entries()
        self.assertEnds(enter("everything"), 0, "InvalidArgument", "in service")
        control("hold", call="PexaInfo.GetNodeType")  # the task's first call
        task = enter(EVACUATE)
        ardelbridge.advance_time(5)
        cancel(task)
        control("release", call="PexaInfo.GetNodeType")
        self.assertEnds(task, 0, "RequestCanceled", "in service")
        set_phase("b", 10)
        task = enter(EVACUATE)
        ardelbridge.advance_time(5)
        cancel(task)
        self.assertEnds(task, 0, "RequestCanceled", "in service")
        self.assertEqual(own_entries(), entry)

    def test_a_cancel_after_the_evacuation_has_no_effect(self):
        task = evacuate()
        control("hold", call="HostAgent.RefreshPexaDatastore")
        ardelbridge.advance_time(100)
        self.assertEqual((outcome(task), host_mode()), ("running 100", EVACUATE))
        cancel(task)
        ardelbridge.advance_time(5)
        control("release", call="HostAgent.RefreshPexaDatastore")
        self.assertEnds(task, 0, "success", EVACUATE)

    def test_a_kernel_that_shows_no_progress_causes_a_timeout(self):
        control("set", name="evacuationSeconds", value=30000)
        task = enter(EVACUATE)
        ardelbridge.advance_time(1800)
        self.assertRegex(outcome(task), "^running")
        control("fail", call="QUILM_UpdateEntry", what=0xbad0021)
        ardelbridge.advance_time(10)
        self.assertEqual((outcome(task), explanation(task)),
                         ("Timedout generalError()", "The storage kernel has shown no progress for 1810 seconds"))
        ardelbridge.advance_time(11)
        self.assertEqual(host_mode(), "in service")
        control("set", name="evacuationSeconds", value=17900)
        self.assertEnds(enter(EVACUATE), 17900, "success", EVACUATE)

    def test_the_task_waits_while_another_host_cancels_its_evacuation(self):
        set_phase("b", 10)
        task = enter(NO_ACTION)
        ardelbridge.advance_time(100)
        self.assertRegex(outcome(task), "^running")
        set_phase("b", 5)
        self.assertEnds(task, 0, "success", NO_ACTION)
        self.assertEnds(leave(), 0, "success", "in service")
        set_phase("b", 10)
        task = enter(NO_ACTION)
        ardelbridge.advance_time(100)
        self.assertRegex(client.call(task, "GetInfo").description.message, "^Host b is still cleaning up")
        ardelbridge.advance_time(1900)
        self.assertEqual((outcome(task), host_mode()), ("Timedout concurrentDecom()", "in service"))
        self.assertRegex(explanation(task), "^Host b is still cleaning up")
        control("setNode", name="b", field="alive", value=False)
        self.assertEnds(enter(NO_ACTION), 0, "success", NO_ACTION)

    def test_a_host_that_leaves_its_cluster_cant_finish_its_evacuation(self):
        task = enter(EVACUATE)
        ardelbridge.advance_time(20)
        provider.LeaveCluster()
        ardelbridge.advance_time(10)
        self.assertRegex(outcome(task), "Fault")
        provider.JoinCluster(CLUSTER, 0, "", 0)
        ardelbridge.advance_time(10)
        self.assertEqual(host_mode(), "in service")

    def test_a_host_that_left_its_cluster_cant_start_an_evacuation(self):
        for begin, moves_data in ((lambda: enter(EVACUATE), True), (enter, True), (evacuate, True),
                                  (lambda: enter(NO_ACTION), False)):
            control("hold", call="PexaInfo.LeaveCluster")
            client.call("pexaSystem", "Update", types.Kor.Pexa.Host.ConfigInfo(enabled=False))
            ardelbridge.advance_time(0)
            task = begin()
            ardelbridge.advance_time(0)
            self.assertRegex(outcome(task), "^running")
            control("release", call="PexaInfo.LeaveCluster")
            ardelbridge.advance_time(0)
            self.assertEqual(outcome(task), "PexaFault generalError()" if moves_data else "success")
            if moves_data:
                self.assertRegex(explanation(task), f"within cluster {CLUSTER}, which the host has left$")
            provider.JoinCluster(CLUSTER, 0, "", 0)
            ardelbridge.advance_time(60)

    def test_an_evacuation_fails_if_the_host_leaves_its_cluster_before_the_task_begins(self):
        for name in "EnterMaintenanceMode", "EvacuateNode":
            with self.subTest(name):
                task = scenario.Task()
                getattr(provider, name)(evacuation(EVACUATE), 0, task.id)
                provider.LeaveCluster()
                ardelbridge.advance_time(1)
                provider.JoinCluster(CLUSTER, 0, "", 0)
                ardelbridge.advance_time(60)
                (_, _, fault), = task.ends
                self.assertIsNotNone(fault)
                self.assertRegex(fault.faultMessages[0].message, f"within cluster {CLUSTER}, which the host has left$")

    def test_another_tool_can_start_the_evacuation(self):
        control("set", name="missingGb", value=500)
        self.assertEnds(enter(EVACUATE), 0, "PexaFault precheck.existingHosts(500)", "in service")
        control("set", name="missingGb", value=0)
        set_phase("", 1, 2)
        ardelbridge.advance_time(40)
        refused = evacuate()
        ardelbridge.advance_time(0)
        self.assertEqual(outcome(refused), "InvalidArgument badParam(Not Decommissioned, Decommission In Progress)")
        control("fail", call="QUILM_FindFullEntryByQuery", disk="NODE_DECOM_STATE", what=0xbad0021)
        unread = enter(EVACUATE)
        ardelbridge.advance_time(0)
        self.assertEqual(outcome(unread), "PexaFault generalError()")
        self.assertEnds(enter(EVACUATE), 60, "success", EVACUATE)
        self.assertEnds(leave(), 0, "success", "in service")
        set_phase("", 1, 2)
        ardelbridge.advance_time(100)
        self.assertEqual([entry["decomState"] for entry in own_entries()], [6])
        provider.RefreshPexaSystem()
        ardelbridge.advance_time(0)
        self.assertEqual(host_mode(), "in service")

    def test_another_tool_can_replace_the_evacuation(self):
        """Another tool replaces this host's evacuation by a request that doesn't evacuate any data, either during the
        evacuation or after it was stopped. The task must not succeed, because the data was not evacuated."""
        for stop, expected in ((lambda task: None, "PexaFault concurrentDecom()"), (cancel, "RequestCanceled"),
                               (lambda task: set_phase("", 0), "RequestCanceled canceledAborted()")):
            with self.subTest(expected):
                task = enter(EVACUATE)
                ardelbridge.advance_time(20)
                stop(task)
                ardelbridge.advance_time(1)
                set_phase("", 1, 0)
                self.assertEqual(outcome(task), expected)
                ardelbridge.advance_time(60)
                self.assertEqual([entry["decomState"] for entry in own_entries()], [6])
                self.assertEnds(leave(), 0, "success", "in service")

    def test_other_requests_are_refused_during_an_evacuation(self):
        first = enter(EVACUATE)
        ardelbridge.advance_time(20)
        other = ardelbridge.connect(SOCKET, user="root")
        for second in enter(EVACUATE, other), enter(NO_ACTION, other), leave(other):
            cancel(second)
            ardelbridge.advance_time(0)
            self.assertIn(outcome(second), ("PexaFault concurrentDecom()", "RequestCanceled"))
        ardelbridge.advance_time(20)
        self.assertEqual(outcome(first), "running 40")
        self.assertEnds(first, 60, "success", EVACUATE)

    def test_evacuating_the_host_can_time_out(self):
        task = evacuate(5)
        ardelbridge.advance_time(4)
        self.assertRegex(outcome(task), "^running")
        ardelbridge.advance_time(1)
        self.assertEqual(outcome(task), "Timedout")
        ardelbridge.advance_time(1)
        self.assertEqual(host_mode(), "in service")

    def test_stays_in_maintenance_mode_after_a_failure(self):
        self.assertEnds(enter(ENSURE_ACCESS), 100, "success", ENSURE_ACCESS)
        self.assertEnds(evacuate(), 0, "InvalidArgument badParam(Not Decommissioned, Decommissioned)", ENSURE_ACCESS)
        task = enter(EVACUATE)
        ardelbridge.advance_time(50)
        cancel(task)
        ardelbridge.advance_time(1)
        self.assertEqual((outcome(task), host_mode()), ("RequestCanceled", ENSURE_ACCESS))
        control("set", name="missingGb", value=500)
        self.assertEnds(enter(EVACUATE), 0, "PexaFault precheck.existingHosts(500)", ENSURE_ACCESS)
        control("fail", call="PexaInfoCluster.GetClusterInfoDetailed", what="PexaCtlException")
        task = enter(EVACUATE)
        ardelbridge.advance_time(1)
        self.assertRegex(outcome(task), "Fault|SystemError")
        self.assertEqual(host_mode(), ENSURE_ACCESS)
        recommissioning = client.call("pexaSystem", "RecommissionNode")
        self.assertEnds(recommissioning, 0, "success", "in service")

    def test_users_without_the_privilege_are_refused(self):
        nobody = ardelbridge.connect(SOCKET, user="nobody")
        for object, method, *arguments in (("pexaSystemEx", "PexaEnterMaintenanceMode", None, None),
                                           ("pexaSystemEx", "PexaExitMaintenanceMode", None),
                                           ("pexaSystem", "EvacuateNode", None, None),
                                           ("pexaSystem", "RecommissionNode")):
            with self.subTest(method), self.assertRaises(types.Ardel.Fault.AccessDenied):
                nobody.call(object, method, *arguments)
        task = enter(EVACUATE)
        with self.assertRaises(types.Ardel.Fault.AccessDenied):
            nobody.call("ha-pexa-task-tracker", "CancelTask", task)
        self.assertEnds(task, 100, "success", EVACUATE)


class Witness(scenario.Scenario):
    def test_enters_maintenance_mode_in_all_clusters_without_evacuation(self):
        for cluster in CLUSTER, OTHER_CLUSTER:
            provider.JoinCluster(cluster, 1, "", 0)
            self.addCleanup(provider.LeaveCluster)
            control("addNode", cluster=cluster, name="b" + cluster[-1], disks=3, gb=1000)
        ardelbridge.advance_time(60)
        for action, expected, state in ((ENSURE_ACCESS, "InvalidArgument", "in service"), (None, "success", NO_ACTION)):
            task = enter(action)
            ardelbridge.advance_time(0)
            self.assertEqual((outcome(task), host_mode()), (expected, state))
        self.assertEqual(len(own_entries()), 2)
        third = "0c000000-0000-0000-0000-000000000003"
        provider.JoinCluster(third, 1, "", 0)
        self.addCleanup(provider.LeaveCluster)
        ardelbridge.advance_time(0)
        self.assertEqual((len(own_entries()), host_mode()), (3, NO_ACTION))
        with self.assertRaises(types.Ardel.Fault.NotSupported) as context:
            provider.QueryWhatIfDecommission(A)
        self.assertEqual(messages(context.exception),
                         ["kor.quayd.pexaDecommissioning.whatIfNotSupportedOnWitnessHost()"])
        task = leave()
        ardelbridge.advance_time(0)
        self.assertEqual((outcome(task), host_mode()), ("success", "in service"))


if __name__ == "__main__":
    scenario.main()
