"""Tests API clients that query the performance manager for the statistics of one host or of all hosts."""
import os
import sqlite3

import ardelbridge
from ardelbridge import MoRef, types

import PexaPerfQuery
import pexaperfsvc  # noqa: F401 (serves the other objects of the API)

AS_OBJECT, AS_DOCUMENT = 1, 4
Cluster = types.Kor.Cluster
cluster = MoRef(types.Kor.ClusterComputeResource, "domain-c8")
database = ardelbridge.real_path("/var/log/stats.db")
documents = []


def statement(entity):
    return {entity: {"sqlList": [("/var/log/stats.db", "select * from host order by timeIndex")], "interval": "300"}}


class PerformanceManager:
    """Handles queries without wildcards."""

    def QueryPexaPerf(self, querySpecs, cluster):
        return [Cluster.PexaPerfEntityMetricCSV(entityRefId=spec.entityRefId, sampleInfo=cluster.id)
                for spec in querySpecs]


def handle_wildcards(querySpecs, queried):
    assert queried == cluster, queried
    documents[:] = [PexaPerfQuery.ExecEntityQuery(statement(spec.entityRefId), AS_DOCUMENT) for spec in querySpecs]
    assert all(os.path.exists(ardelbridge.real_path(path)) for path in documents)
    return documents


def query(*entities):
    specs = [Cluster.PexaPerfQuerySpec(entityRefId=entity) for entity in entities]
    return client.call("pexa-performance-manager", "PexaPerfQueryPerf", specs, cluster)


def ids(*entities):
    return [entity.entityRefId for entity in query(*entities)]


def fault(*entities):
    try:
        query(*entities)
    except types.Ardel.MethodFault as raised:
        return str(raised)
    raise AssertionError("The query was answered")


with sqlite3.connect(database) as connection:
    connection.execute("create table host(timeIndex integer, nodeId text, iops integer)")
    connection.executemany("insert into host values(?,?,?)", [(5, "A", 10), (5, "B", 1), (6, "A", 20)])

PexaPerfQuery.RegisterInterceptor(handle_wildcards)
ardelbridge.serve("pexa-performance-manager", Cluster.PexaPerformanceManager, PerformanceManager())
client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")

# A query for all hosts returns the contents of the documents that the registered function has written. Then the
# documents are deleted.
found = query("host:*")
assert [(entity.entityRefId, entity.value[0].values) for entity in found] == [("host:A", "10,20"), ("host:B", "1")]
assert found == PexaPerfQuery.ExecEntityQuery(statement("host:*"), AS_OBJECT)
assert len(documents) == 1 and not os.path.exists(ardelbridge.real_path(documents[0]))

# A single wildcard is enough to call the registered function. The result keeps the order of its documents.
assert ids("host:B", "host::*") == ["host:B", "host:A", "host:B"]

# Queries without a valid wildcard are handled by the performance manager's own method.
for entity in ("host:A", "host:A*", "host:A:*", ":*", "*"):
    assert [(e.entityRefId, e.sampleInfo) for e in query(entity)] == [(entity, "domain-c8")], entity

# The registered function may also return no documents or invalid ones, and it may fail.
def document(text):
    path = "/var/log/document"
    with open(ardelbridge.real_path(path), "w") as file:
        file.write(text)
    return path


for returned in None, [], ["/var/log/missing", document("<object")]:
    PexaPerfQuery.RegisterInterceptor(lambda specs, cluster: returned)
    assert ids("host:*") == []
assert not os.path.exists(ardelbridge.real_path("/var/log/document"))
PexaPerfQuery.RegisterInterceptor(lambda specs, cluster: [document('<object type="string">A</object>')])
assert "found: Ardel::Primitive<std::string>" in fault("host:*")
PexaPerfQuery.RegisterInterceptor(lambda specs, cluster: 5)
assert "expected: a list of str, found: an int" in fault("host:*")
PexaPerfQuery.RegisterInterceptor(lambda specs, cluster: open("/nowhere"))
assert "FileNotFoundError: [Errno 2] No such file or directory: '/nowhere'" in fault("host:*")
PexaPerfQuery.RegisterInterceptor(None)
assert "not callable" in fault("host:*")
assert ids("host:A") == ["host:A"]
