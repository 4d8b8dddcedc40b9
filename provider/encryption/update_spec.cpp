/*
 * Converts the encryption settings in both directions between the API's type and the provider's
 * type. Both conversions run one shared field list through a template and differ in the lambda,
 * which decides the side that is assigned. The generation id, the key servers and the certificates
 * need a change of type or shape, so each conversion handles them after the shared fields. The
 * last two functions only inspect the provider's type.
 */
#include "provider/encryption/update_spec.h"

#include "platform/base_types/encryption.h"

namespace Hostsvc {

using HostCtl::Pexa::KmsInfo;
using Kor::Encryption::KmipServerSpec;
using Kor::Pexa::Host::EncryptionInfo;
using Welmo::Ref;

namespace {

/// Calls `function` for each pair of corresponding fields of the API type and the internal type.
template <class Info, class State, class Function>
void ForEachSetting(Info& info, State& state, const Function& function) {
    // A setting of the same form on both sides needs just one line here to be converted in both
    // directions. The API type stays the first argument, because the lambdas tell source and
    // target apart by position.
    function(info.enabled, state.enabled);
    function(info.changing, state.changing);
    function(info.eraseDisksBeforeUse, state.eraseDisksBeforeUse);
    function(info.syncing, state.syncing);
    function(info.kekId, state.kekId);
    function(info.hostKeyId, state.hostKeyId);
    function(info.clientCert, state.clientCert);
    function(info.clientKey, state.clientKey);
    function(info.dekId, state.dekId);
    function(info.wrappedDek, state.wrappedDek);
    function(info.oldDekId, state.oldDekId);
    function(info.oldWrappedDek, state.oldWrappedDek);
    function(info.kekVerifier, state.kekVerifier);
    function(info.dekVerifier, state.dekVerifier);
    function(info.oldDekVerifier, state.oldDekVerifier);
    function(info.iv, state.iv);
}

KmsInfo ToKmsInfo(const KmipServerSpec& server) {
    KmsInfo info;
    // The id and the details are separate optional objects. A server without details still passes
    // on its provider id.
    if (server.clusterId) info.keyProviderId = server.clusterId->id;
    if (!server.info) return info;
    info.name = server.info->name;
    info.address = server.info->address;
    info.port = server.info->port;
    info.settings = server.info->settings;
    return info;
}

Ref<KmipServerSpec> ToKmipServerSpec(const KmsInfo& info) {
    const Ref<KmipServerSpec> server(new KmipServerSpec);
    server->clusterId = new Kor::Encryption::KeyProviderId;
    server->clusterId->id = info.keyProviderId;
    server->info = new Kor::Encryption::KmipServerInfo;
    server->info->name = info.name;
    server->info->address = info.address;
    server->info->port = info.port;
    server->info->settings = info.settings;
    return server;
}

}  // namespace

EncryptionUpdateSpec ToEncryptionUpdateSpec(const EncryptionInfo& info) {
    EncryptionUpdateSpec specification;
    ForEachSetting(info, specification, [](const auto& from, auto& to) { to = from; });
    // The cast is made only for a set value, so an absent generation doesn't turn into generation
    // 0.
    if (info.dekGenerationId.IsSet()) {
        specification.dekGenerationId = static_cast<uint32_t>(info.dekGenerationId.GetValue());
    }
    // NamesKeys() tests only whether kmsList is set, so an empty list from a caller must not set
    // it.
    if (info.kmipServers && !info.kmipServers->empty()) {
        std::vector<KmsInfo> servers;
        for (const auto* server : *info.kmipServers) servers.push_back(ToKmsInfo(*server));
        specification.kmsList = servers;
    }
    if (info.kmsServerCerts && !info.kmsServerCerts->empty()) {
        specification.kmsServerCerts = std::vector(info.kmsServerCerts->begin(), info.kmsServerCerts->end());
    }
    return specification;
}

Ref<EncryptionInfo> ToEncryptionInfo(const EncryptionUpdateSpec& state) {
    const Ref<EncryptionInfo> info(new EncryptionInfo);
    ForEachSetting(*info, state, [](auto& to, const auto& from) { to = from; });
    // An empty client key or certificate is reported as unset, while other empty texts, such as an
    // empty dekId, stay set.
    for (Welmo::Optional<std::string>* text : {&info->clientKey, &info->clientCert}) {
        if (text->GetValue().empty()) text->Unset();
    }
    if (state.dekGenerationId.IsSet()) info->dekGenerationId = static_cast<long>(state.dekGenerationId.GetValue());
    // An unset list adds nothing, and servers marked with `skip` are left out.
    for (const KmsInfo& server : state.kmsList.GetValueOr({})) {
        if (!server.skip) info->GetKmipServers()->push_back(ToKmipServerSpec(server));
    }
    for (const std::string& cert : state.kmsServerCerts.GetValueOr({})) info->GetKmsServerCerts()->push_back(cert);
    return info;
}

bool NamesKeys(const EncryptionUpdateSpec& wanted) {
    const auto isEmpty = [](const Welmo::Optional<std::string>& text) { return text.GetValueOr("").empty(); };
    // If dekId is set and kekId is set but empty, the answer is false even if key servers are
    // listed. Without a dekId, the remaining fields decide.
    if (wanted.dekId.IsSet() && wanted.kekId.IsSet() && isEmpty(wanted.kekId)) return false;
    return !isEmpty(wanted.kekId) || !isEmpty(wanted.hostKeyId) || !isEmpty(wanted.wrappedDek) ||
           !isEmpty(wanted.clientKey) || !isEmpty(wanted.clientCert) || wanted.kmsList.IsSet() ||
           wanted.kmsServerCerts.IsSet();
}

std::string GetKeyProviderId(const EncryptionUpdateSpec& specification) {
    const std::vector<KmsInfo>& servers = specification.kmsList.GetValue();
    return specification.kmsList.IsSet() && !servers.empty() ? servers.front().keyProviderId : "";
}

}  // namespace Hostsvc
