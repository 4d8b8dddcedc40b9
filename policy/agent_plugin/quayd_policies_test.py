"""Tests how API clients use the storage-policy cache through the host agent, while scripts use the same cache."""

import contextlib
import os
import shutil
import sqlite3
import subprocess
import sys
import tempfile
import unittest

import ardelbridge
import libpygavro as g
from ardelbridge import types

QUAYD = os.path.join(os.path.dirname(sys.executable), "quayd")
SOCKET = "/var/run/orvanta/quayd.sock"
CONFIG = """<config>
    <log><level>trivia</level><outputToConsole>true</outputToConsole></log>
    <plugins>
        <missing>libNoSuchPlugin.so</missing>
        <other>libgavro.so</other>
        <storagePolicies>libTekuGavroSvc.so</storagePolicies>
    </plugins>
    <security><users><admin>Host.Config.Storage</admin><guest>System.Read</guest></users></security>
</config>"""

Blob = types.Kor.Host.HostGavroPolicyBlobInfo
Policy = types.Kor.Host.HostGavroPolicyInfo
Datastore = types.Kor.Host.HostGavroDatastoreInfo

GOLD = Policy(profileId="p-1", name="Gold", description="fast", generationId=3,
              policyBlobInfo=[Blob(policyBlob="blobG", namespace="PEXA"), Blob(policyBlob="blobG2", namespace="ns2")])
SILVER = Policy(profileId="p-2", name="Silver", description="", generationId=-1,
                policyBlobInfo=[Blob(policyBlob="blobS", namespace="PEXA")])
DATASTORES = [Datastore(datastoreUrl="ds:///vol/one/", namespace="ns2", defaultProfileId="p-1"),
              Datastore(datastoreUrl="ds:///vol/two/", namespace="PEXA", defaultProfileId="p-2")]
METHODS = {"pushPolicyInfo": [[GOLD]], "pushDatastoreInfo": [DATASTORES], "computeHashInfo": [],
           "retrieveAllPolicyInfo": [], "retrieveAllDatastoreInfo": [], "fetchDefaultPolicyBlob": ["ds:///vol/one/"],
           "fetchApplicablePolicyBlob": ["p-1", "ds:///vol/one/"]}


def fill_by_script():
    """Writes the policies GOLD and SILVER and the datastores into the cache, as a script on the host would."""
    policies = g.GavroPolicyInfoVector()
    for wire in (GOLD, SILVER):
        p = g.GavroPolicyInfo()
        p.policyName, p.policyId, p.policyDescription, p.generationNumber = (
            wire.name, wire.profileId, wire.description, wire.generationId)
        for blob in wire.policyBlobInfo:
            b = g.GavroPolicyBlob()
            b.policyBlob, b.dsNamespace = blob.policyBlob, blob.namespace
            p.policyBlobs.append(b)
        policies.append(p)
    g.AddPolicyInfo(policies)
    datastores = g.GavroDatastoreInfoVector()
    for wire in DATASTORES:
        d = g.GavroDatastoreInfo()
        d.datastoreUrl, d.dsNamespace, d.defaultPolicyId = wire.datastoreUrl, wire.namespace, wire.defaultProfileId
        datastores.append(d)
    g.AddDatastoreInfo(datastores)


class HostAgent(unittest.TestCase):
    def setUp(self):
        self.etc = os.environ["PEXA_ROOT"] + "/etc/orvanta"
        self.store = self.etc + "/settingstore.db"
        shutil.rmtree(self.etc, ignore_errors=True)
        os.makedirs(self.etc + "/pexa")
        with open(self.etc + "/pexa/quayd-config.xml", "w") as config:
            config.write(CONFIG)

    @contextlib.contextmanager
    def quayd(self, **environment):
        """Runs the host agent. Yields a function that calls its API, and a list with the lines of its log. The log is
        complete after the agent has ended."""
        with subprocess.Popen([QUAYD], stdout=subprocess.PIPE, text=True, env=os.environ | environment) as process:
            log = []
            for line in process.stdout:
                log.append(line)
                if "serves callers on " + SOCKET in line:
                    break

            def call(*arguments, user="admin"):
                return ardelbridge.connect(SOCKET, user).call("hostGavro", *arguments)

            try:
                yield call, log
            finally:
                process.terminate()
                log += process.stdout
        self.assertEqual(process.returncode, 0, log)

    def assert_logged(self, log, *texts):
        for text in texts:
            self.assertEqual(sum(text in line for line in log), 1, (text, log))

    def test_clients_and_scripts_share_the_cache(self):
        fill_by_script()
        with self.quayd() as (call, log):
            self.assertEqual(call("retrieveAllPolicyInfo"), [GOLD, SILVER])
            self.assertEqual(call("retrieveAllDatastoreInfo"), DATASTORES)
            self.assertEqual(call("computeHashInfo"), types.Kor.Host.HostGavroHashInfo(
                policyInfoHash="2c0231e6", datastoreInfoHash="8aa59fb"))
            self.assertEqual(call("fetchDefaultPolicyBlob", "ds:///vol/one/"), "blobG2")
            self.assertEqual(call("fetchApplicablePolicyBlob", "p-1", "ds:///vol/two/"), "blobG")
            self.assertEqual(call("fetchApplicablePolicyBlob", "p-2", "ds:///vol/one/"), "")
            with contextlib.closing(sqlite3.connect(self.store)) as store:
                self.assertEqual(store.execute("SELECT boot FROM objects").fetchall(), [(1,)] * 4)

            call("pushPolicyInfo", [])
            self.assertEqual((len(g.ListPolicyInfo()), len(g.ListDatastoreInfo())), (0, 2))
            self.assertEqual(call("retrieveAllPolicyInfo"), [])

            call("pushPolicyInfo", [Policy(profileId="p-3", name="Bronze", generationId=1, policyBlobInfo=[])])
            self.assertEqual([p.policyName for p in g.ListPolicyInfo()], ["Bronze"])
            self.assertEqual([p.description for p in call("retrieveAllPolicyInfo")], [""])
            call("pushDatastoreInfo", DATASTORES[:1])
            self.assertEqual([d.datastoreUrl for d in g.ListDatastoreInfo()], ["ds:///vol/one/"])

            with self.assertRaises(types.Ardel.Fault.InvalidArgument):
                call("pushPolicyInfo", [GOLD, None])
            self.assertEqual([p.policyName for p in g.ListPolicyInfo()], ["Bronze"])

            second = subprocess.run([QUAYD], stdout=subprocess.DEVNULL, stderr=subprocess.PIPE, text=True)
            self.assertEqual((second.returncode, second.stderr), (1, f"quayd: Another process serves {SOCKET}\n"))
            mistyped = subprocess.run([QUAYD, "--config"], stderr=subprocess.DEVNULL)
            self.assertEqual(mistyped.returncode, 2)
            self.assertEqual(len(call("retrieveAllPolicyInfo")), 1)
        self.assert_logged(
            log, "/libNoSuchPlugin.so: cannot open shared object file", "/libgavro.so: undefined symbol",
            "TekuGavroSvc (Version 9.0.2: ", "TekuGavroSvc was started.",
            "Set boot status for config store key 'gavro_policies'", "Pushed 0 GAVRO policies: ",
            "Pushed 1 GAVRO policies: ", "Pushed 1 GAVRO Datastore Infos: ", "Retrieved 2 GAVRO policies from",
            "TekuGavroSvc was stopped.")

    def test_clients_need_a_privilege(self):
        with self.quayd() as (call, _):
            for method, arguments in METHODS.items():
                with self.subTest(method), self.assertRaises(types.Ardel.Fault.AccessDenied) as raised:
                    call(method, *arguments, user="guest")
                self.assertEqual(raised.exception.privilege, "Host.Config.Storage")
            self.assertEqual(len(g.ListPolicyInfo()), 0)

    def test_plug_in_does_not_start_without_its_python_module(self):
        with tempfile.TemporaryDirectory() as folder:
            with open(folder + "/sitecustomize.py", "w") as script:
                script.write("import sys; sys.modules['HostGavro'] = None")
            with self.quayd(PYTHONPATH=folder) as (call, log), self.assertRaises(
                    types.Ardel.Fault.ManagedObjectNotFound):
                call("retrieveAllPolicyInfo")
        self.assert_logged(log, "Failed to import 'HostGavro': ModuleNotFoundError: import of HostGavro halted",
                           "libTekuGavroSvc.so: Not initialized")

    def test_clients_get_a_fault_if_the_store_is_broken(self):
        with open(self.store, "w") as store:
            store.write("no store " * 1000)
        with self.quayd() as (call, log):
            for method in ("pushPolicyInfo", "pushDatastoreInfo", "retrieveAllPolicyInfo"):
                with self.subTest(method), self.assertRaises(types.Ardel.Fault.SystemError) as raised:
                    call(method, *METHODS[method])
                self.assertIn("not a database", raised.exception.reason)
            os.remove(self.store)
            call("pushPolicyInfo", [GOLD])
            self.assertEqual(call("retrieveAllPolicyInfo"), [GOLD])
        self.assert_logged(log, "Failed to set boot status for config store key 'gavro_policies': ",
                           "Failed to set boot status for config store key 'gavro_datastores': ", "Pushed ")


if __name__ == "__main__":
    with tempfile.TemporaryDirectory() as os.environ["PEXA_ROOT"]:
        unittest.main()
