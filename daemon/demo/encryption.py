"""A storage pool is encrypted and gets a new key from other key servers, and its objects come under the data key."""
import ardelbridge
import PyPexaMOProvider as provider
from ardelbridge import control, types
from client import CLUSTER, client, follow

QUIET = 99  # percent: all objects are converted, and the host watches for 300 s that it stays so
Host = types.Kor.Pexa.Host


def make_config(operation, kms, kek):
    """What the cluster is to be encrypted with: a data key that only this key of these key servers opens."""
    servers = [types.Kor.Encryption.KmipServerSpec(
        clusterId=types.Kor.Encryption.KeyProviderId(id=kms),
        info=types.Kor.Encryption.KmipServerInfo(name=f"{kms}-1", address="10.0.0.1", port=5696))]
    info = Host.EncryptionInfo(kekId=kek, hostKeyId="host-key", kmipServers=servers, clientCert="certificate",
                               clientKey="private key", iv=CLUSTER)
    keys = client.call("pexaSystemEx", "GenerateClusterKeys", info, operation)
    for name in "kekVerifier", "wrappedDek", "dekVerifier":
        setattr(info, name, getattr(keys, name))
    info.enabled, info.changing, info.syncing = True, False, False
    info.dekId, info.dekGenerationId = "data-key-1", 1
    info.oldDekId = info.oldWrappedDek = info.oldDekVerifier = ""
    return Host.ConfigInfoEx(encryptionInfo=info)


control("set", name="personality", value=2)
control("set", name="convertSeconds", value=4)
provider.JoinCluster(CLUSTER, 0, "", 2)
pool = Host.AddStoragePoolDiskSpec(
    host=ardelbridge.MoRef(types.Kor.HostSystem, "ha-host"),
    disks=[Host.StoragePoolDisk(diskName=name, diskType="singleTier") for name in ("naa.ssd0", "naa.cap0")])
follow("A host alone in its cluster adds two disks to its pool:",
       client.call("ha-pexa-disk-management-system", "AddStoragePoolDisk", pool))
for number in range(10):
    control("addObject", uuid=f"0b000000-0000-0000-0000-{number:012}", on="naa.cap0")
follow("Encrypting with key-1 of kms-a:",
       client.call("pexaSystem", "Update", make_config("enablement", "kms-a", "key-1")))
follow("Changing to key-2 of kms-b:",
       client.call("pexaSystem", "Update", make_config("shallowRekey", "kms-b", "key-2")))
print("The configuration, without its secrets")
print(client.call("pexaSystem", "GetConfig").encryptionInfo)
follow("Ten objects are still plain and come under the data key:",
       client.call("pexaSystemEx", "ConvertObjectsForEncryption", None), until=QUIET)
print("All are. The task ends when nothing has changed for 300 s")
