"""A client asks the performance manager for the statistics of all hosts. The manager reads them from a database."""
import sqlite3

import ardelbridge
import PexaPerfQuery
from ardelbridge import control, types
from client import client

DATABASE = "/var/log/statistics.db"
INTERVAL = 300  # seconds between two samples
START = 5892000  # the number of the first sample: 2026-01-05 08:00 UTC, in intervals since 1970
AS_OBJECT = 1
Cluster = types.Kor.Cluster


class PerformanceManager:
    def QueryPexaPerf(self, querySpecs, cluster):
        source = {"sqlList": [(DATABASE, "select * from host order by timeIndex")], "interval": str(INTERVAL)}
        return PexaPerfQuery.ExecEntityQuery({spec.entityRefId: source for spec in querySpecs}, AS_OBJECT)


control("set", name="mode", value="Mode_Storage")  # an idle daemon exits if its host has no cluster and no storage
with sqlite3.connect(ardelbridge.real_path(DATABASE)) as database:
    database.execute("create table host(timeIndex integer, nodeId text, readsPerSecond integer, writesPerSecond integer)")
    for node, samples in {"host-a": [(820, 410), (940, 430), (1310, 980), (870, 420)],
                          "host-b": [(150, 90), (160, 85), (720, 610), (155, 95)]}.items():
        database.executemany("insert into host values(?, ?, ?, ?)",
                             [(START + number, node, *sample) for number, sample in enumerate(samples)])
ardelbridge.serve("pexa-performance-manager", Cluster.PexaPerformanceManager, PerformanceManager())

print("A client asks for the statistics of all hosts (times in UTC)")
hosts = client.call("pexa-performance-manager", "PexaPerfQueryPerf", [Cluster.PexaPerfQuerySpec(entityRefId="host:*")], None)
for host in sorted(hosts, key=lambda host: host.entityRefId):
    times = [time[11:16] for time in host.sampleInfo.split(",")]
    print(f"    {host.entityRefId.removeprefix('host:'):18}", *times, sep="  ")
    for series in host.value:
        print(f"      {series.metricId.label:16}", *(f"{value:>5}" for value in series.values.split(",")), sep="  ")
