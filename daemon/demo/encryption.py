"""Encrypts a storage pool, changes its key and key servers, and encrypts the existing objects."""
import ardelbridge
import PyPexaMOProvider as provider
from ardelbridge import control, types
from client import CLUSTER, client, follow

CONVERTED = 99  # percent: all objects are encrypted. The task then waits for 300 s to make sure that nothing changes
Host = types.Kor.Pexa.Host


def make_config(operation, kms, kek):
    """Returns a configuration that encrypts data with a data key, which is itself encrypted with key `kek` of `kms`."""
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
follow("The only host of a cluster adds two disks to its storage pool:",
       client.call("ha-pexa-disk-management-system", "AddStoragePoolDisk", pool))
for number in range(10):
    control("addObject", uuid=f"0b000000-0000-0000-0000-{number:012}", on="naa.cap0")
follow("Encrypting the pool with key-1 of the key servers kms-a:",
       client.call("pexaSystem", "Update", make_config("enablement", "kms-a", "key-1")))
follow("Changing the key to key-2 of the key servers kms-b:",
       client.call("pexaSystem", "Update", make_config("shallowRekey", "kms-b", "key-2")))
print("The encryption settings. Secrets aren't shown:")
print(client.call("pexaSystem", "GetConfig").encryptionInfo)
follow("Encrypting ten objects that existed before:",
       client.call("pexaSystemEx", "ConvertObjectsForEncryption", None), until=CONVERTED)
print("All objects are encrypted. This last task stays at 99% for another 300 s, in case a host still reports a change.")
