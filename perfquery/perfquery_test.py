"""Tests the Python module PexaPerfQuery, with which the daemon's scripts query statistics."""
import os
import re
import sqlite3
import subprocess
import sys
import tempfile
import unittest

ROOT = tempfile.TemporaryDirectory()
os.environ["PEXA_ROOT"] = ROOT.name

import PexaPerfQuery as q  # noqa: E402 (PEXA_ROOT must be set before the module is loaded)

OBJECT, DOCUMENT = 1, 4
FOLDER = "/var/run/log/pexaperfquery"
TIMES = "1970-01-01 00:25:00,1970-01-01 00:30:00"


def texts(entity):
    """Returns the entity's id, its sample times, and the values of each metric by the metric's label."""
    return entity.entityRefId, entity.sampleInfo, {s.metricId.label: s.values for s in entity.value or []}


class Queries(unittest.TestCase):
    def setUp(self):
        self.db = tempfile.mktemp(dir=ROOT.name)
        self.connection = sqlite3.connect(self.db)
        self.execute("create table s(timeIndex integer, nodeId text, m1 integer, m2 integer)")
        self.connection.executemany("insert into s values(?,?,?,?)",
                                    [(5, "A", 10, 20), (6, "A", None, 30), (5, "B", 1, 2)])
        self.connection.commit()
        self.addCleanup(self.connection.close)

    def execute(self, sql):
        return self.connection.execute(sql)

    def query(self, entity, *statements, **options):
        spec = {"sqlList": [(self.db, sql) for sql in statements], **options}
        return q.ExecEntityQuery({entity: spec}, OBJECT)

    def assert_fails(self, text, *arguments, **named):
        with self.assertRaises(RuntimeError) as raised:
            q.ExecEntityQuery(*arguments, **named)
        self.assertEqual(str(raised.exception), text + ", please check log file for details")

    def test_returns_metrics_of_one_entity(self):
        [entity] = self.query("host:A", "select * from s where nodeId='A' order by timeIndex", group="g1", interval="300")
        self.assertEqual(texts(entity), ("host:A", TIMES, {"m1": "10,None", "m2": "20,30"}))
        for series in entity.value:
            self.assertEqual((series.metricId.group, series.metricId.metricsCollectInterval), ("g1", 300))

    def test_combines_the_metrics_of_all_statements(self):
        [entity] = self.query("host:A", "select 5, 'x' as disk, 'A' as nodeId, 1 as m1, 2.5 as m2",
                              "select 6, 'A' as nodeId, 3 as m3, 4 as m1; select null as nodeId, 'text' as m2")
        self.assertEqual(texts(entity), ("host:A", TIMES + ",", {"m1": "1,4", "m2": "2.5,text", "m3": "3"}))

    def test_converts_time_indexes_to_sample_times(self):
        for index, interval, expected in [
            (None, "300", ""),
            (5, " +60 seconds", "1970-01-01 00:05:00"),
            (5, "0", "1970-01-01 00:25:00"),
            (5, "-7", "1970-01-01 00:25:00"),
            (5, "every minute", "1970-01-01 00:25:00"),
            (7158279, "300", "2038-01-19 03:15:00"),
            (-1, "1", "1969-12-31 23:59:59"),
            (951782400, "1", "2000-02-29 00:00:00"),
            (253402300799, "1", "9999-12-31 23:59:59"),
            (253402300800, "1", ""),
            (2**63 - 1, "300", ""),
        ]:
            with self.subTest(index=index, interval=interval):
                sql = f"select {'null' if index is None else index}, 'A' as nodeId"
                [entity] = self.query("host:A", sql, interval=interval)
                self.assertEqual(texts(entity), ("host:A", expected, {}))

    def test_omits_group_if_empty_or_none(self):
        for group in "", "None":
            [entity] = self.query("host:A", "select 1, 'A' as nodeId, 2 as m", group=group)
            self.assertIsNone(entity.value[0].metricId.group)

    def test_wildcard_query_groups_rows_by_entity(self):
        entities = self.query("host:*", "select * from s order by timeIndex", "select 7, 'B' as nodeId, 3 as m1")
        self.assertEqual(sorted(map(texts, entities)), [
            ("host:A", TIMES, {"m1": "10,None", "m2": "20,30"}),
            ("host:B", "1970-01-01 00:25:00,1970-01-01 00:35:00", {"m1": "1,3", "m2": "2"}),
        ])

    def test_wildcard_query_identifies_entities_of_each_type(self):
        """Checks for each type which columns form the entity's id, and which are metrics."""
        server, compute, client = "serverClusterUuid", "computeClusterUuid", "pexaEnabledClientClusterUuid"
        remote = ("nodeId", server, "x"), "S|N", {"x"}, {"nodeId", server}
        for prefix, columns, key, metrics, needed in [
            ("cluster-remotedobmclient:", ("x", server, "nodeId", "y"), "S", {"nodeId", "y"}, {server}),
            ("host-remotedobmclient:", (server, "x", "nodeId", "y", client, "z"), "S|C|N", {"y", "z"},
             {server, client, "nodeId"}),
            ("computeHost-remotedobmclient:", ("nodeId", server, "x", compute, "y"), "S|P|N", {"y"},
             {server, compute, "nodeId"}),
            ("remote-quilm:", *remote),
            ("remote-quilm-workloadstats:", *remote),
            ("remote-quilm-update-latency:", *remote),
            ("krenn-disk-resync-eta:", ("nodeId", "x", "hostUuid", "y"), "N", {"y"}, {"nodeId", "hostUuid"}),
            ("host:", ("x", "nodeId", server, "y"), "N", {server, "y"}, {"nodeId"}),
            ("remote-quilm-other:", ("nodeId", server), "N", {server}, {"nodeId"}),
        ]:
            values = {"nodeId": "N", server: "S", client: "C", compute: "P", "hostUuid": "H"}

            def select(names):
                return "select 5, " + ", ".join(f"'{values.get(name, 1)}' as {name}" for name in names)

            with self.subTest(prefix=prefix):
                [entity] = self.query(prefix + "*", select(columns))
                entity_id, _, series = texts(entity)
                self.assertEqual((entity_id, set(series)), (prefix + key, metrics))
            for missing in needed:
                with self.subTest(prefix=prefix, missing=missing):
                    others = [name for name in columns if name != missing]
                    self.assert_fails("query aborted. DB error code: 4",
                               {prefix + "*": {"sqlList": [(self.db, select(others))]}}, OBJECT)
                    # Without rows, a missing column isn't noticed.
                    self.assertEqual(len(self.query(prefix + "*", select(others) + " limit 0")), 1)

    def test_wildcard_query_handles_null_in_entity_ids(self):
        sql = "select 5, 'S' as serverClusterUuid, null as pexaEnabledClientClusterUuid, 'N' as nodeId, 1 as m"
        [entity] = self.query("host-remotedobmclient:*", sql)
        self.assertEqual(entity.entityRefId, "host-remotedobmclient:S||N")  # this host is in no cluster
        entities = self.query("host:*", "select 5, null as nodeId, 1 as m union all select 5, 'A', 2")
        self.assertEqual([texts(entity) for entity in entities], [("host:A", "1970-01-01 00:25:00", {"m": "2"})])

    def test_returns_empty_entities_if_nothing_is_found(self):
        missing = os.path.join(ROOT.name, "missing.db")
        plain, wildcard = q.ExecEntityQuery({"host:A": {"sqlList": [(missing, "select 1")]},
                                             "*": {"sqlList": [(missing, "select 1")]}}, OBJECT)
        self.assertEqual((plain.entityRefId, plain.sampleInfo, plain.value), ("host:A", None, None))
        self.assertEqual((wildcard.entityRefId, wildcard.sampleInfo, wildcard.value), ("*", "", None))
        self.assertFalse(os.path.exists(missing))
        self.assertEqual(q.ExecEntityQuery({}, OBJECT), [])

    def test_reports_failed_statements(self):
        good = {"sqlList": [(self.db, "select * from s")]}
        for entity, sql, text in [
            ("host:A", "select * from nope", "no such table: nope. DB error code: 1"),
            ("host:*", "select * from nope", "no such table: nope. DB error code: 1"),
            ("host:A", "select timeIndex, m1 from s", "query aborted. DB error code: 4"),
            ("*", "select * from s", ". DB error code: -1"),
        ]:
            with self.subTest(entity=entity, sql=sql):
                self.assert_fails(text, {"host:B": good, entity: {"sqlList": [(self.db, sql)]}}, OBJECT)

    def test_rejects_malformed_arguments(self):
        good = {"host:A": {"sqlList": [], "colour": "ignored"}}
        self.assertEqual(len(q.ExecEntityQuery(good, OBJECT)), 1)
        for arguments in [
            (), (good,), (good, "1"), (good, 2), (good, DOCUMENT, None), ([], OBJECT), ({1: {}}, OBJECT),
            ({"host:A": []}, OBJECT), ({"host:A": {1: "x"}}, OBJECT), ({"host:A": {"interval": 300}}, OBJECT),
            ({"host:A": {"sqlList": ()}}, OBJECT), ({"host:A": {"sqlList": [["db", "select 1"]]}}, OBJECT),
            ({"host:A": {"sqlList": [("db",)]}}, OBJECT), ({"host:A": {"sqlList": [("db", None)]}}, OBJECT),
            ({"host:A": {"sqlList": [(self.db, "select * from s\0 where nodeId='A'")]}}, OBJECT),
            ({"host:A": {"sqlList": [(self.db + "\0", "select * from s")]}}, OBJECT),
        ]:
            with self.subTest(arguments=arguments):
                self.assert_fails("Invalid parameters. DB error code: 0", *arguments)

    def test_writes_results_to_documents(self):
        spec = {"host:A": {"sqlList": [(self.db, "select * from s where nodeId='A'")]}}
        name = r"/pexaperfquery-\d+-([1-9]\d{0,2}|1000)"
        for _ in range(2):
            path = q.ExecEntityQuery(spec, DOCUMENT)
            self.assertRegex(path, "^" + re.escape(FOLDER) + name + "$")
            with open(ROOT.name + path) as document:
                self.assertIn("10,None", document.read())
            os.remove(ROOT.name + path)
            os.rmdir(ROOT.name + FOLDER)  # the next query must create it again
        open(ROOT.name + FOLDER, "w").close()
        self.assertTrue(os.path.exists(ROOT.name + q.ExecEntityQuery({}, DOCUMENT)))

        path = q.ExecEntityQuery(querySpecDict=spec, returnType=DOCUMENT, tmpFilePath=ROOT.name)
        self.assertRegex(path, "^" + re.escape(ROOT.name) + name + "$")
        with self.assertRaisesRegex(Exception, "FileIONotFoundException: .*/nowhere/"):
            q.ExecEntityQuery(spec, DOCUMENT, ROOT.name + "/nowhere")
        self.assertFalse(os.path.exists(ROOT.name + "/nowhere"))

    def test_retries_a_failed_initialization(self):
        script = """
import sys, PexaPerfQuery as q
sys.modules["atexit"] = None
for call in lambda: q.ExecEntityQuery({}, 1), lambda: q.RegisterInterceptor(print):
    try:
        call()
        sys.exit("the initialization should have failed")
    except RuntimeError as e:
        assert str(e) == "Failed to init env for pexa perf query.", e
del sys.modules["atexit"]
assert q.ExecEntityQuery({}, 1) == []
"""
        subprocess.run([sys.executable, "-c", script], check=True)

    def test_interceptor_must_be_callable_or_none(self):
        for callable in (print, None):
            self.assertIsNone(q.RegisterInterceptor(callable))
        for arguments in ((), (5,), (print, print)):
            self.assertRaises(TypeError, q.RegisterInterceptor, *arguments)


if __name__ == "__main__":
    unittest.main()
