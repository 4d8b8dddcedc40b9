#include "provider/managed_objects/system_ex.h"

namespace Hostsvc {

PexaSystemExImpl::PexaSystemExImpl(const std::string& id, const Welmo::Ref<PexaSystemProvider>& provider)
    : ManagedObjectImpl(id),
      _logger(Welmo::Service::Logger::CreateLogger(Welmo::Service::Logger::sDefaultLogger, id)),
      _provider(provider) {}

void PexaSystemExImpl::GetPexaNics(const OptionalText& trafficType, Welmo::Ref<Nics>& nics) {
    _provider->GetPexaNics(trafficType.GetValueOr(""), nics);
}

void PexaSystemExImpl::RefreshPexaKelmnics(const OptionalText& name) {
    _provider->RefreshPexaKelmnics(name.GetValueOr(""));
}

void PexaSystemExImpl::SelectPexaKelmnic(const std::string& trafficType, const std::string& name,
                                         Welmo::Ref<Nics>& nics) {
    _provider->SelectPexaKelmnic(name, trafficType, nics);
}

void PexaSystemExImpl::DeselectPexaKelmnic(const std::string& trafficType, const std::string& name,
                                           Welmo::Ref<Nics>& nics) {
    _provider->DeselectPexaKelmnic(name, trafficType, nics);
}

}  // namespace Hostsvc
