"""Adds disks to a storage pool, where each disk is independent of the others, and removes one of them again."""
import ardelbridge
from ardelbridge import control, types
from client import client, evacuation, follow, show_disks

control("set", name="personality", value=2)
control("set", name="mode", value="Mode_Storage")  # an idle daemon exits if its host has no cluster and no storage

spec = types.Kor.Pexa.Host.AddStoragePoolDiskSpec(
    host=ardelbridge.MoRef(types.Kor.HostSystem, "ha-host"),
    disks=[types.Kor.Pexa.Host.StoragePoolDisk(diskName=name, diskType="singleTier")
           for name in ("naa.ssd0", "naa.cap0", "naa.cap1")])
added = follow("Adding naa.ssd0, naa.cap0 and naa.cap1 to the pool:",
               client.call("ha-pexa-disk-management-system", "AddStoragePoolDisk", spec))
show_disks()
uuid = next(value.value.pexaUuid for entry in added if entry.key == "naa.cap0" for value in entry.value
            if value.key == "DiskResult")
follow("Removing naa.cap0, after moving its data to the other disks:",
       client.call("ha-pexa-disk-management-system", "DeleteStoragePoolDisk",
                   types.Kor.Pexa.Host.DeleteStoragePoolDiskSpec(diskUuids=[uuid], maintenanceSpec=evacuation()), 0))
show_disks()
