"""Helpers for tests that change a host's encryption as an administrator's client."""
import ardelbridge
from ardelbridge import types

import scenario

CLUSTER = "0c000000-0000-0000-0000-000000000001"
Host = types.Kor.Pexa.Host
client = ardelbridge.connect("/var/run/orvanta/pexamgmtd.sock", user="root")


def key_servers(cluster):
    secret = types.Ardel.KeyAnyValue(key="password", value="SECRET password")
    return [types.Kor.Encryption.KmipServerSpec(
        clusterId=types.Kor.Encryption.KeyProviderId(id=cluster),
        info=types.Kor.Encryption.KmipServerInfo(name="one", address="10.0.0.1", port=5696, settings=[secret]))]


def make_request(kms, kek):
    """Returns the encryption settings for a host with disk groups. `kek` is the id of the key-encryption key."""
    return Host.EncryptionInfo(enabled=True, changing=False, kekId=kek, hostKeyId="host key", clientCert="certificate",
                               clientKey="SECRET client key", kmipServers=key_servers(kms))


def make_keys(operation, kms, kek, dek, generation, old=""):
    """Generates keys for a cluster with storage pools, and returns the encryption settings that contain them. `kek` and
    `dek` are the ids of the key-encryption key and the data key. `old` is the id of the previous data key, which is
    needed until all objects have been converted."""
    request = make_request(kms, kek)
    request.iv = CLUSTER
    keys = client.call("pexaSystemEx", "GenerateClusterKeys", request, operation)
    for name in "kekVerifier", "wrappedDek", "dekVerifier":
        setattr(request, name, getattr(keys, name))
    request.dekId, request.dekGenerationId, request.syncing = dek, generation, False
    request.oldDekId = old
    request.oldWrappedDek = keys.oldWrappedDek if old else ""
    request.oldDekVerifier = keys.oldDekVerifier if old else ""
    return request


def outcome(task):
    info = client.call(task, "GetInfo")
    if info.error:
        return getattr(info.error, "reason", None) or type(info.error).__name__
    return {scenario.RUNNING: "running", scenario.SUCCESS: "success"}[info.state]


def update(info, **settings):
    task = client.call("pexaSystem", "Update", Host.ConfigInfoEx(encryptionInfo=info, **settings))
    ardelbridge.advance_time(10)
    return outcome(task)


def convert():
    task = client.call("pexaSystemEx", "ConvertObjectsForEncryption", None)
    ardelbridge.advance_time(400)
    return outcome(task)
