"""Tests the requests of API clients that read the storage policies of objects, and check whether objects comply with
them."""
import ardelbridge
from ardelbridge import control, types

import scenario
from scenario import disks, kernel_state, provider

CLUSTER = "0c000000-0000-0000-0000-000000000001"
A = kernel_state()["nodeUuid"]
O1, O2, O3 = OBJECTS = [f"0e000000-0000-0000-0000-{number:012}" for number in range(1, 4)]
client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")
Spec = types.Kor.Pexa.Host.PexaComplianceQuerySpec


def ask(method, *arguments):
    return client.call("pexaSystemEx", method, *arguments)


def policy(profile="P", generation=3, rules=""):
    return f'(("gavroProfileId" "{profile}") ("gavroProfileGenerationNumber" l+{generation}){rules})'


def set_policy(object, *arguments, **fields):
    provider.SetPexaObjectPolicy(object, policy(*arguments, **fields))
    ardelbridge.advance_time(0)


def page(profile="P", start=None, limit=None, generation=None):
    """Returns ({generation of the profile: objects}, offset of the next page)."""
    result = ask("GetAssociatedObjects", profile, generation, start, limit)
    return {part.gavroProfileGenerationNum: part.pexaObjects for part in result.data}, result.offset


def profiles(*objects):
    return [(info.pexaObjectUuid, info.gavroProfileId, info.gavroProfileGenerationNum)
            for info in ask("GetAssociatedGavroProfile", list(objects))]


class Policies(scenario.Scenario):
    """This host owns three objects with the storage profile P. It is in a cluster with the neighbor host b."""

    def setUp(self):
        provider.JoinCluster(CLUSTER, 0, "", 0)
        control("addNode", cluster=CLUSTER, name="b", disks=1, gb=1000)
        self.assertIsNone(self.run_task(provider.AddDisks, disks("s1 h1"))[1])
        for object in OBJECTS:
            control("addObject", uuid=object, on="h1 b", policy=policy())

    def tearDown(self):
        control("reset")
        for object in kernel_state()["objects"]:
            control("removeObject", uuid=object["uuid"])
        control("removeNode", name="b")
        super().tearDown()
        provider.LeaveCluster()
        ardelbridge.advance_time(10)


class Profiles(Policies):
    def test_pages_stay_complete_while_objects_change(self):
        first, offset = page(limit=2)
        self.assertEqual(first, {3: [O1, O2]})
        set_policy(O1, "Q")
        set_policy(O1)
        self.assertEqual(page(start=offset, limit=2), ({3: [O3]}, -1))
        control("loseEvents")
        ardelbridge.advance_time(0)
        self.assertEqual(page(start=offset, limit=2), ({3: [O3]}, -1))
        self.assertEqual(page(), ({3: OBJECTS}, -1))

    def test_lists_objects_of_one_generation_or_of_all(self):
        set_policy(O2, generation=4)
        self.assertEqual(page(), ({3: [O1, O3], 4: [O2]}, -1))
        self.assertEqual(page(generation=4), ({4: [O2]}, -1))
        self.assertEqual(page(generation=5), ({5: None}, -1))
        self.assertEqual(page(start=5, limit=0), ({-1: None}, 6))
        self.assertEqual(ask("GetAssociatedObjects", "R").limit, 1024)
        control("setObject", uuid=O3, field="policy", value="")
        ardelbridge.advance_time(0)
        self.assertEqual(page(""), ({0: [O3]}, -1))
        self.assertEqual(profiles(O2, "nope", O3), [(O2, "P", 4), ("nope", "", -1), (O3, "", 0)])
        self.assertEqual(profiles(), [])

    def test_an_object_is_listed_until_another_host_has_taken_it_over(self):
        for events_are_lost in False, True:
            control("set", name="moveSeconds", value=10)
            self.assertEqual(page(), ({3: OBJECTS}, -1))
            control("setObject", uuid=O3, field="owner", value="b")
            if events_are_lost:
                control("loseEvents")
            ardelbridge.advance_time(5)
            self.assertEqual(page(), ({3: OBJECTS}, -1))
            ardelbridge.advance_time(5 + 1)
            self.assertEqual(page(), ({3: [O1, O2]}, -1))
            control("set", name="moveSeconds", value=1)
            control("setObject", uuid=O3, field="owner", value=A)
            ardelbridge.advance_time(2)

    def test_lists_are_up_to_date_after_leaving_and_joining_the_cluster(self):
        def update(enabled):
            cluster = types.Kor.Pexa.Host.ConfigInfo.ClusterInfo(uuid=CLUSTER)
            client.call("pexaSystem", "Update", types.Kor.Pexa.Host.ConfigInfo(enabled=enabled, clusterInfo=cluster))

        control("set", name="mode", value="Mode_None")
        self.addCleanup(control, "set", name="mode", value="Mode_Storage")
        for leave, join in ((lambda: update(False), lambda: update(True)),
                            (provider.LeaveCluster, lambda: provider.JoinCluster(CLUSTER, 0, "", 0))):
            self.assertEqual(page()[0][3], OBJECTS)
            leave()
            ardelbridge.advance_time(20)
            control("setObject", uuid=O1, field="policy", value=policy("Q"))
            join()
            ardelbridge.advance_time(20)
            self.assertEqual(page(), ({3: [O2, O3]}, -1))
            control("setObject", uuid=O1, field="policy", value=policy())
            ardelbridge.advance_time(0)
        provider.LeaveCluster()
        self.assertEqual(page(), ({-1: None}, -1))
        self.assertEqual(find(rule("gavroProfileId", "PexaString", "P")), [])
        provider.JoinCluster(CLUSTER, 0, "", 0)

    def test_lists_are_up_to_date_if_the_host_also_uses_another_cluster(self):
        def use(*datastores):
            config = types.Kor.Pexa.DatastoreConfig(datastores=list(datastores))
            client.call("pexaSystem", "Update", types.Kor.Pexa.Host.ConfigInfoEx(datastoreInfo=config))
            ardelbridge.advance_time(20)

        use(types.Kor.Pexa.RemoteDatastoreConfig(uuid="0d000000-0000-0000-0000-000000000001", name="shared",
                                                 clusterUuid="0c000000-0000-0000-0000-000000000002", pexaConfig="pexa"))
        self.assertEqual(page(), ({3: OBJECTS}, -1))
        provider.LeaveCluster()
        ardelbridge.advance_time(20)
        self.assertEqual(page(), ({-1: None}, -1))
        provider.JoinCluster(CLUSTER, 0, "", 0)
        ardelbridge.advance_time(20)
        self.assertEqual(page(), ({3: OBJECTS}, -1))
        set_policy(O1, "Q")
        self.assertEqual(page(), ({3: [O2, O3]}, -1))
        use()


def rule(policy, type, value):
    return types.Kor.Host.PexaObjectPolicyFilterSpec(policy=policy, type=type, value=value)


def find(*rules, limit=None):
    return [(result.profileId, result.profileName, result.objects)
            for result in ask("QueryObjectsWithPolicy", list(rules), limit)]


class Rules(Policies):
    def test_finds_objects_by_the_rules_in_their_policies(self):
        width, nowhere = rule("stripeWidth", "uint32", "2"), rule("locality", "PexaString", "None")
        provider.SetPexaObjectPolicy(O1, '(("stripeWidth" i2) ("locality" "None"))')
        set_policy(O2, rules=' ("gavroProfileName" "Gold \\"(\\\\") ("stripeWidth" i20) ("CSN" l7)')
        for filter in width, nowhere:
            self.assertEqual(find(filter), [(None, None, [O1])])
        self.assertEqual(find(width, nowhere), [(None, None, [O1, O1])])
        gold = ("P", 'Gold "(\\', [O2])
        for filter in (rule("gavroProfileName", "PexaString", 'Gold \\"(\\\\'), rule("CSN", "uint64", "7"),
                       rule("gavroProfileGenerationNumber", "int64", "3")):
            self.assertIn(O2, find(filter)[0][2])
        wide = rule("stripeWidth", "uint32", "20")
        self.assertEqual(find(wide, width), [gold, (None, None, [O1])])
        self.assertEqual(find(wide, width, limit=1), [gold])
        self.assertEqual(find(rule("", "uint32", "2")), [])
        self.assertEqual(find(), [])
        with self.assertRaises(types.Ardel.Fault.NotSupported):
            find(width, rule("stripeWidth", "float", "2"))
        with self.assertRaises(types.Ardel.Fault.InvalidArgument) as caught:
            find(rule("stripeWidth", "uint32", 2))
        self.assertRegex(caught.exception.invalidProperty, '^value: .*"stripeWidth" must be a string')


def compliance(*specs):
    """Returns {(policy, generation): {object: (status, health, and (rule, expected value, current value) for each
    violation)}}."""
    results = {}
    for result in ask("GetObjectComplianceDetail", list(specs)):
        details = results.setdefault((result.policyId, result.policyGen), {})
        for detail in result.objComplianceDetail:
            assert detail.objectUUID not in details
            details[detail.objectUUID] = (detail.complianceStatus, detail.objectHealth, *(
                (status.id, status.expectedValue, status.currentValue) for status in detail.violatedPolicies or []))
    return results


def now():
    """Returns the time on the daemon's clock."""
    return ask("GetObjectComplianceDetail", [Spec(uuids=["nope"])])[0].checkTime


class Compliance(Policies):
    def test_reports_which_objects_comply_with_their_policies(self):
        set_policy(O2, rules=' ("stripeWidth" i2)')
        control("setObject", uuid=O2, field="current", value='(("stripeWidth" i1))')
        told = compliance(Spec(uuids=[O1, O2, "nope", O1, O1 + "::x"]))
        self.assertEqual(told, {
            ("P", 3): {O1: ("compliant", 0), O1 + "::x": ("compliant", 0),
                       O2: ("nonCompliant", 1, ("stripeWidth", "2", "1"))},
            (None, None): {"nope": ("unknown", 2)}})
        for profile, generation, status in (("P", 2, "outOfDate"), ("P", 3, "compliant"), ("P", None, "compliant"),
                                            ("Q", 3, "outOfDate"), ("", 2, "outOfDate"), ("", 3, "compliant"),
                                            (None, 2, "compliant")):
            with self.subTest(profile=profile, generation=generation):
                told = compliance(Spec(uuids=[O1], gavroProfileId=profile, gavroProfileGenerationId=generation))
                self.assertEqual(told, {("P", 3): {O1: (status, 0)}})
        control("setObject", uuid=O3, field="policy", value="")
        told = compliance(Spec(uuids=[O3, "nope"], gavroProfileId="P", gavroProfileGenerationId=3))
        self.assertEqual(told, {("P", 3): {O3: ("outOfDate", 0), "nope": ("unknown", 2)}})

    def test_checks_again_if_the_library_requests_it(self):
        for times, seconds, expected in (2, 2, {("P", 3): {O1: ("compliant", 0), O2: ("compliant", 0)}}), \
                (99, 4, {("P", 3): {O2: ("compliant", 0)}, (None, None): {O1: ("unknown", 2)}}):
            for call in "PexaCompliance_IsObjectAccessible", "PexaCompliance_GetComplianceDetail":
                control("reset")
                control("fail", call=call, disk=O1, what=0xbad011f, times=times)
                begin = now()
                self.assertEqual(compliance(Spec(uuids=[O1, O2])), expected)
                self.assertEqual((now() - begin).total_seconds(), seconds)

    def test_objects_without_failure_tolerance_need_a_preferred_site(self):
        control("addNode", cluster=CLUSTER, name="w", type=1)
        self.addCleanup(control, "removeNode", name="w")
        set_policy(O1, rules=' ("hostFailuresToTolerate" i0) ("locality" "None")')
        set_policy(O2, rules=' ("hostFailuresToTolerate" i0) ("locality" "Preferred")')
        told = compliance(Spec(uuids=OBJECTS))
        self.assertEqual(told, {("P", 3): {
            O1: ("nonCompliant", 0, ("locality", "Preferred or NonePreferred", "None")),
            O2: ("compliant", 0), O3: ("compliant", 0)}})
        control("fail", call="PexaUtil.IsInStretchedClusterMode", what="PexaCtlException")
        told = compliance(Spec(uuids=OBJECTS))
        self.assertEqual(told, {(None, None): {O1: ("unknown", 2)}, ("P", 3): {O2: ("compliant", 0), O3: ("compliant", 0)}})


if __name__ == "__main__":
    scenario.main()
