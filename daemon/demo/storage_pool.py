"""A host whose disks stand alone: they join the storage pool, and one is taken out again."""
import ardelbridge
from ardelbridge import control, types
from client import client, evacuation, follow, show_disks

control("set", name="personality", value=2)
control("set", name="mode", value="Mode_Storage")  # in no cluster and without storage, an idle daemon ends

spec = types.Kor.Pexa.Host.AddStoragePoolDiskSpec(
    host=ardelbridge.MoRef(types.Kor.HostSystem, "ha-host"),
    disks=[types.Kor.Pexa.Host.StoragePoolDisk(diskName=name, diskType="singleTier")
           for name in ("naa.ssd0", "naa.cap0", "naa.cap1")])
added = follow("Adding naa.ssd0, naa.cap0 and naa.cap1 to the pool:",
               client.call("ha-pexa-disk-management-system", "AddStoragePoolDisk", spec))
show_disks()
uuid = next(value.value.pexaUuid for entry in added if entry.key == "naa.cap0" for value in entry.value
            if value.key == "DiskResult")
follow("Taking naa.cap0 out, whose data goes to the others:",
       client.call("ha-pexa-disk-management-system", "DeleteStoragePoolDisk",
                   types.Kor.Pexa.Host.DeleteStoragePoolDiskSpec(diskUuids=[uuid], maintenanceSpec=evacuation()), 0))
show_disks()
