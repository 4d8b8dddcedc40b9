// The store in which deduplicated data is kept.
#pragma once

#include <string>

#include "platform/base_types/tasks.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/util/component.h"

namespace Hostsvc {

class DedupStores : public Component {
public:
    DedupStores(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// Creates a store, one at a time, and ends the task with success or with the reason. Throws nothing.
    void Create(const std::string& dedupStoreUuid, Kor::Task* task);

private:
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Welmo::System::MutexValue _lock;
};

}  // namespace Hostsvc
