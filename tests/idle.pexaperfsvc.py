"""Tests that the daemon stops if storage is disabled on its host and the daemon has nothing to do."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import disks, evacuation, provider, query

PERIOD = 300  # seconds between two checks whether the daemon is idle


class Idle(scenario.Scenario):
    def test_handles_other_calls_during_a_long_update(self):
        control("set", name="mode", value="Mode_None")
        provider.RefreshPexaSystem()
        ardelbridge.advance_time(1)
        client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")
        control("hold", call="PexaInfo.JoinCluster")
        client.call("pexaSystem", "Update", types.Kor.Pexa.Host.ConfigInfo(enabled=True))
        provider.QueueThrottledNotify("refresh", provider.RefreshPexaSystem, 1)
        ardelbridge.advance_time(1)
        answers = []
        provider.QueueThrottledNotify("another call", lambda: answers.append(
            client.call("ha-pexa-internal-system", "QueryQuilm", None)), 1)
        ardelbridge.advance_time(1)
        self.assertEqual(len(answers), 1)
        control("release", call="PexaInfo.JoinCluster")
        ardelbridge.advance_time(10)
        client.call("pexaSystem", "Update", types.Kor.Pexa.Host.ConfigInfo(enabled=False))
        ardelbridge.advance_time(60)
        control("set", name="mode", value="Mode_Storage")
        provider.RefreshPexaSystem()

    def test_stops_when_it_has_nothing_to_do(self):
        self.run_task(provider.AddDisks, disks("s1 h1 h2"))
        ardelbridge.advance_time(10 * PERIOD)
        control("set", name="mode", value="Mode_None")
        control("set", name="evacuationSeconds", value=2 * PERIOD)
        provider.RefreshPexaSystem()

        ardelbridge.advance_time(PERIOD - 1)
        query()
        ardelbridge.advance_time(PERIOD)
        provider.RemoveDisk(disks("h1"), evacuation(), 0, scenario.Task().id)
        ardelbridge.advance_time(2 * PERIOD)  # the first check finds the call, the second one its running task
        self.assertEqual(query("h1"), {"h1": "eligible"})

        control("set", name="sanitizeSeconds", value=2 * PERIOD)
        provider.WipeDisk(["h4"], scenario.Task().id)
        ardelbridge.advance_time(2 * PERIOD)  # the daemon keeps running while a disk is being erased

        client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")
        for _ in range(12):
            client.call("ha-pexa-internal-system", "QueryQuilm", None)
            ardelbridge.advance_time(50)  # calls that no script handles keep the daemon running, too

        control("hold", call="PexaInfoDisk.TrimDisks")
        trimmed = types.Kor.Pexa.Host.TrimDiskSpec(disks=[types.Kor.Pexa.Host.TrimDiskEntry(diskName="h1")])
        trim = client.call("ha-pexa-disk-management-system", "TrimPexaDisks", trimmed, None)
        ardelbridge.advance_time(2 * PERIOD)  # the daemon keeps running while a client's task is running
        control("release", call="PexaInfoDisk.TrimDisks")
        ardelbridge.advance_time(0)
        self.assertEqual(client.call(trim, "GetInfo").state, scenario.SUCCESS)

        control("hold", call="PexaInfoDisk.QueryDisks")
        provider.QueueThrottledNotify("a call on another thread", query, 1)
        ardelbridge.advance_time(2 * PERIOD)  # the daemon keeps running while a call is in progress
        control("release", call="PexaInfoDisk.QueryDisks")

        control("fail", call="PexaUtil.StopPexaMgmtDaemon", disk="", what="PexaCtlException")
        self.assertNotIn("PexaUtil.StopPexaMgmtDaemon", control("calls"))
        ardelbridge.advance_time(PERIOD)
        self.assertIn("PexaUtil.StopPexaMgmtDaemon", control("calls"))
        self.assertEqual(query("h1"), {"h1": "eligible"}, "A daemon that could not be stopped must still handle calls")

        ardelbridge.advance_time(2 * PERIOD)
        with self.assertRaisesRegex(types.Ardel.Fault.SystemError, "KELM_SHUTTING_DOWN"):
            query()
        ardelbridge.run()  # returns immediately, because the daemon is stopping

    def tearDown(self):
        pass


if __name__ == "__main__":
    scenario.main()
