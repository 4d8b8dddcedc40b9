"""Tests the Python module of the storage-policy cache, including its use by several processes and by
processes that are killed."""

import os
import random
import shutil
import signal
import subprocess
import sys
import tempfile
import unittest

import libpygavro as g

POLICIES = 20


def blob(namespace, text):
    b = g.GavroPolicyBlob()
    b.dsNamespace, b.policyBlob = namespace, text
    return b


def policy(name, policy_id, description, generation, blobs):
    p = g.GavroPolicyInfo()
    p.policyName, p.policyId, p.policyDescription, p.generationNumber = name, policy_id, description, generation
    for b in blobs:
        p.policyBlobs.append(b)
    return p


def datastore(url, namespace, policy_id):
    d = g.GavroDatastoreInfo()
    d.datastoreUrl, d.dsNamespace, d.defaultPolicyId = url, namespace, policy_id
    return d


def vector(kind, records):
    v = kind()
    for record in records:
        v.append(record)
    return v


def push(generation):
    """Replaces all policies in the cache. The new policies all have this generation."""
    text = f"blob {generation}" * 1000
    g.AddPolicyInfo(vector(g.GavroPolicyInfoVector, (
        policy(f"policy {i}", f"id {i}", "", generation, [blob("PEXA", text)]) for i in range(POLICIES))))


def stored_generation():
    """Returns the generation of the cached policies, or 0 if the cache is empty. Fails if the cache contains
    several generations, or only some of the policies."""
    found = {(p.generationNumber, b.policyBlob) for p in g.ListPolicyInfo() for b in p.policyBlobs}
    if not found:
        return 0
    (generation, text), = found
    assert text == f"blob {generation}" * 1000 and len(g.ListPolicyInfo()) == POLICIES
    return generation


def push_until_killed(generation, seconds):
    signal.setitimer(signal.ITIMER_REAL, seconds)  # the signal kills the process
    while True:
        generation += 1
        push(generation)
        os.write(1, b"%d\n" % generation)


class Script(unittest.TestCase):
    def setUp(self):
        self.store = os.environ["PEXA_ROOT"] + "/etc/orvanta/settingstore.db"
        shutil.rmtree(os.path.dirname(self.store), ignore_errors=True)

    def in_other_process(self, call):
        return subprocess.Popen([sys.executable, __file__, "--run", call], stdout=subprocess.PIPE, text=True)

    def answer_of_other_process(self, call):
        with self.in_other_process(f"print({call})") as process:
            return process.communicate()[0].rstrip("\n")

    def test_cache_is_shared_by_processes(self):
        g.AddPolicyInfo(vector(g.GavroPolicyInfoVector, [
            policy("Gold", "p-1", "fast", 3, [blob("PEXA", "blobG"), blob("ns2", "blobG2")]),
            policy("Silver", "p-2", "", -1, [blob("PEXA", "blobS"), blob("", "dropped")])]))
        g.AddDatastoreInfo(vector(g.GavroDatastoreInfoVector, [
            datastore("ds:///vol/one/", "ns2", "p-1"), datastore("ds:///vol/two/", "PEXA", "p-2")]))
        for call, expected in (
                ("g.GetPexaPolicyBlobById('p-1')", "blobG"),
                ("g.GetPexaPolicyBlobByName('Silver')", "blobS"),
                ("g.GetDefaultPolicyBlob('ds:///vol/one/')", "blobG2"),
                ("g.GetPolicyBlobById('p-2', 'ds:///vol/one/')", ""),
                ("g.GetDbHash().policyInfoHash", "2c0231e6"),
                ("g.GetDbHash().dsInfoHash", "8aa59fb"),
                ("[(p.policyName, len(p.policyBlobs)) for p in g.ListPolicyInfo()]", "[('Gold', 2), ('Silver', 1)]"),
                ("[d.datastoreUrl for d in g.ListDatastoreInfo()]", "['ds:///vol/one/', 'ds:///vol/two/']")):
            with self.subTest(call):
                self.assertEqual(str(eval(call)), expected)
                self.assertEqual(self.answer_of_other_process(call), expected)
        self.answer_of_other_process("g.Reset()")
        self.assertEqual((len(g.ListPolicyInfo()), len(g.ListDatastoreInfo())), (0, 0))

    def test_cache_is_complete_after_a_push_was_killed(self):
        for run in range(20):
            seconds = random.uniform(0.0001, 0.02)
            before = stored_generation()
            with self.subTest(run=run, seconds=seconds, before=before):
                with self.in_other_process(f"push_until_killed({before}, {seconds})") as process:
                    acknowledged = int((process.communicate()[0].split() or [before])[-1])
                self.assertEqual(process.returncode, -signal.SIGALRM)
                self.assertIn(stored_generation(), (acknowledged, acknowledged + 1))
            if run % 4 == 3:  # the next push creates the store, and may be killed meanwhile
                self.setUp()

    def test_simultaneous_pushes_do_not_mix(self):
        processes = [self.in_other_process(f"for i in range(1, 30): push({n} + i)") for n in (1000, 2000, 3000)]
        seen = {stored_generation() for _ in range(100)}
        self.assertEqual([(p.communicate()[0], p.returncode) for p in processes], [("", 0)] * 3)
        self.assertIn(stored_generation(), (1029, 2029, 3029), seen)

    def test_elements_that_are_read_from_a_list_are_copies(self):
        p = policy("Gold", "p-1", "", 0, [blob("a", "1"), blob("b", "2"), blob("c", "3")])
        blobs = p.policyBlobs
        blobs[-1].policyBlob = "lost"
        changed = blobs[1]
        changed.policyBlob = "2b"
        blobs[1] = changed
        blobs.append(blob("d", "4"))
        del blobs[0]
        self.assertEqual([b.policyBlob for b in p.policyBlobs], ["2b", "3", "4"])
        self.assertNotIn(changed, blobs)
        del p
        self.assertEqual(blobs[-3].policyBlob, "2b")
        for index in (3, -4):
            for access in (lambda: blobs[index], lambda: blobs.__setitem__(index, changed),
                           lambda: blobs.__delitem__(index)):
                with self.assertRaisesRegex(IndexError, "^Index out of range$"):
                    access()
        for b in blobs:  # a script may change the list while it iterates over it
            blobs.clear()
        self.assertEqual(len(blobs), 0)

    def test_raises_errors_for_wrong_types_and_a_broken_store(self):
        with self.assertRaises(TypeError):
            g.AddPolicyInfo([])
        os.makedirs(self.store)
        with self.assertRaisesRegex(RuntimeError, "^GetStore: .*unable to open database file"):
            g.ListPolicyInfo()


if __name__ == "__main__":
    if sys.argv[1:2] == ["--run"]:
        exec(sys.argv[2])
    else:
        with tempfile.TemporaryDirectory() as os.environ["PEXA_ROOT"]:
            unittest.main()
