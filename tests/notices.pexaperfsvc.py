"""Tests which changes the daemon reports to the host agent, and when it calls functions of scripts."""
import gc
import weakref

import ardelbridge
from ardelbridge import control

import scenario
from scenario import agent_state, provider


class Notices(scenario.Scenario):
    def test_reports_the_hosts_state_to_the_host_agent_after_the_start(self):
        ardelbridge.advance_time(0)
        self.assertLessEqual({"config.pexaHostConfig", "runtime.pexaRuntimeInfo", "vm.objectMonitor.init"},
                             agent_state("updates").keys())
        self.assertEqual(provider.PIS_IGNORE_DOBM_COMPMGRS_STATS, 1)

    def test_combines_requests_to_refresh_the_host(self):
        before = len(control("calls"))
        for _ in range(10):
            provider.RefreshPexaSystem()
        ardelbridge.advance_time(0)
        self.assertEqual(control("calls")[before:].count("PexaUtil.OnPexaSystemRefresh"), 2)
        control("fail", call="PexaUtil.OnPexaSystemRefresh", disk="", what="PexaCtlException")
        provider.RefreshPexaSystem()
        ardelbridge.advance_time(0)
        provider.RefreshPexaSystem()
        ardelbridge.advance_time(0)
        self.assertEqual(control("calls")[before:].count("PexaUtil.OnPexaSystemRefresh"), 4)

    def test_throttled_functions_run_at_most_once_in_each_interval(self):
        calls = []
        provider.QueueThrottledNotify("tag", lambda: calls.append("first"), 10)
        ardelbridge.advance_time(0)
        self.assertEqual(calls, ["first"])
        for number in range(4):
            provider.QueueThrottledNotify("tag", lambda: calls.append(number), 10)
        ardelbridge.advance_time(9)
        self.assertEqual(calls, ["first"])
        ardelbridge.advance_time(30)
        self.assertEqual(calls, ["first", "first"])

    def test_checks_callbacks_and_releases_them(self):
        class Callback:
            def __call__(self, *_):
                pass

        for setter in (provider.SetObjStatusCallback, lambda callback: provider.SetPhonehomeCallback("name", callback)):
            callback = Callback()
            released = weakref.ref(callback)
            setter(callback)
            del callback
            gc.collect()
            self.assertIsNotNone(released())
            setter(None)
            self.assertIsNone(released())
            with self.assertRaisesRegex(RuntimeError, "^Callback should be None or a callable object.$"):
                setter(3)
        with self.assertRaisesRegex(TypeError, "^second argument must be callable$"):
            provider.QueueThrottledNotify("tag", None, 1)


if __name__ == "__main__":
    scenario.main()
