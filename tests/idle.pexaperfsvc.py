"""A daemon without storage and without work ends."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import disks, evacuation, provider, query

PERIOD = 300


class Idle(scenario.Scenario):
    def test_calls_are_answered_while_an_update_takes_long(self):
        control("set", name="mode", value="Mode_None")
        provider.RefreshPexaSystem()
        ardelbridge.advance_time(1)
        client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")
        control("hold", call="PexaInfo.JoinCluster")
        client.call("pexaSystem", "Update", types.Kor.Pexa.Host.ConfigInfo(enabled=True))
        provider.QueueThrottledNotify("looks whether there is storage", provider.RefreshPexaSystem, 1)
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

    def test_the_daemon_stops_when_it_has_nothing_to_do(self):
        self.run_task(provider.AddDisks, disks("s1 h1 h2"))
        ardelbridge.advance_time(10 * PERIOD)
        control("set", name="mode", value="Mode_None")
        control("set", name="evacuationSeconds", value=2 * PERIOD)
        provider.RefreshPexaSystem()

        ardelbridge.advance_time(PERIOD - 1)
        query()
        ardelbridge.advance_time(PERIOD)
        provider.RemoveDisk(disks("h1"), evacuation(), 0, scenario.Task().id)
        ardelbridge.advance_time(2 * PERIOD)  # the call counts for the first period, its work for the second
        self.assertEqual(query("h1"), {"h1": "eligible"})

        control("set", name="sanitizeSeconds", value=2 * PERIOD)
        provider.WipeDisk(["h4"], scenario.Task().id)
        ardelbridge.advance_time(2 * PERIOD)  # and for erasing

        client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")
        for _ in range(12):
            client.call("ha-pexa-internal-system", "QueryQuilm", None)
            ardelbridge.advance_time(50)  # nor does it leave a client that no script answers

        control("hold", call="PexaInfoDisk.TrimDisks")
        trimmed = types.Kor.Pexa.Host.TrimDiskSpec(disks=[types.Kor.Pexa.Host.TrimDiskEntry(diskName="h1")])
        trim = client.call("ha-pexa-disk-management-system", "TrimPexaDisks", trimmed, None)
        ardelbridge.advance_time(2 * PERIOD)  # or whose task runs
        control("release", call="PexaInfoDisk.TrimDisks")
        ardelbridge.advance_time(0)
        self.assertEqual(client.call(trim, "GetInfo").state, scenario.SUCCESS)

        control("hold", call="PexaInfoDisk.QueryDisks")
        provider.QueueThrottledNotify("a call on another thread", query, 1)
        ardelbridge.advance_time(2 * PERIOD)  # the same goes for a call that takes long
        control("release", call="PexaInfoDisk.QueryDisks")

        control("fail", call="PexaUtil.StopPexaMgmtDaemon", disk="", what="PexaCtlException")
        self.assertNotIn("PexaUtil.StopPexaMgmtDaemon", control("calls"))
        ardelbridge.advance_time(PERIOD)
        self.assertIn("PexaUtil.StopPexaMgmtDaemon", control("calls"))
        self.assertEqual(query("h1"), {"h1": "eligible"}, "A daemon that could not be stopped serves on")

        ardelbridge.advance_time(2 * PERIOD)
        with self.assertRaisesRegex(types.Ardel.Fault.SystemError, "KELM_SHUTTING_DOWN"):
            query()
        ardelbridge.run()  # returns, because the daemon is to stop

    def tearDown(self):
        pass


if __name__ == "__main__":
    scenario.main()
