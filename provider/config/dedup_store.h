// Creates the stores in which the cluster keeps deduplicated data.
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

    /// Creates a store, and then ends the task. If the store can't be created, the task fails with the reason.
    /// Concurrent calls run one after the other. Throws no exceptions.
    void Create(const std::string& dedupStoreUuid, Kor::Task* task);

private:
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    Welmo::System::MutexValue _lock;
};

}  // namespace Hostsvc
