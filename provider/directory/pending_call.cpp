#include "provider/directory/pending_call.h"

#include <algorithm>

#include "platform/directory/quilm.h"
#include "platform/kernel_control/cluster_entries.h"
#include "provider/directory/quilm_util.h"
#include "provider/util/deferred_work.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using Welmo::Ref;
using Welmo::System::ScopedLock;

KELM_ReturnStatus QUILMContext::SetPending() {
    const ScopedLock guard(_lock);
    if (_isStopped) return KELM_SHUTTING_DOWN;
    if (_isPending) return KELM_ALREADY_IN_PROGRESS;
    _isPending = true;
    return KELM_OK;
}

KELM_ReturnStatus QUILMContext::Wait() {
    const ScopedLock guard(_lock);
    while (_isPending && !_isStopped) _answered->Wait(_lock);
    return _isPending ? KELM_SHUTTING_DOWN : _status;
}

void QUILMContext::WakeWaiters(KELM_ReturnStatus status) {
    const ScopedLock guard(_lock);
    _status = status;
    _isPending = false;
    _answered->Broadcast();
}

void QUILMContext::Stop() {
    const ScopedLock guard(_lock);
    _isStopped = true;
    _answered->Broadcast();
}

namespace {

constexpr int kMostRetries = 10;
constexpr std::int64_t kRetryMicros = 3'000'000;

/// An entry on its way. The directory and the timer hold it, whether or not somebody still waits.
class EntryUpdate : public Welmo::ObjectImpl {
public:
    EntryUpdate(const QUILMEntryHeader& header, const std::vector<uint8_t>& payload, const Ref<QUILMContext>& context,
                const Ref<Welmo::Service::Logger>& logger)
        : _entry((sizeof header + payload.size() + 7) / 8), _context(context), _logger(logger) {
        auto* const copy = reinterpret_cast<QUILMEntryHeader*>(_entry.data());
        *copy = header;
        copy->payloadLength = static_cast<uint32_t>(payload.size());
        std::ranges::copy(payload, reinterpret_cast<uint8_t*>(copy + 1));
    }

    KELM_ReturnStatus Issue() {
        IncRef();  // the directory's, until the completion
        const PexaQuilmUtil::QuilmUtil directory;
        const KELM_ReturnStatus status =
            QUILM_UpdateEntry(reinterpret_cast<const QUILMEntryHeader*>(_entry.data()), &OnCompletion, this);
        if (status != KELM_OK) DecRef();
        return status;
    }

private:
    static KELM_ReturnStatus OnCompletion(void* cookie, const QUILMEntryHeader*, uint32_t, KELM_ReturnStatus status) {
        const Ref<EntryUpdate> self(static_cast<EntryUpdate*>(cookie));
        self->DecRef();
        self->Complete(status);
        return KELM_OK;
    }

    void Complete(KELM_ReturnStatus status) {
        if (status != KELM_EXISTS || _retries == kMostRetries) return _context->WakeWaiters(status);
        _logger->Log(Welmo::LEVEL_WARNING, "Receiving status: %1, schedule retry %2", KelmStatusToString(status),
                     _retries);
        ++_retries;
        try {
            Pexa::PyPexaCommonUtil::ScheduleTimerWrapper([self = Ref<EntryUpdate>(this)] { self->Reissue(); },
                                                         kRetryMicros, _retry);
        } catch (const Welmo::Exception&) {  // the daemon ends
            _context->WakeWaiters(KELM_SHUTTING_DOWN);
        }
    }

    void Reissue() {
        const KELM_ReturnStatus status = Issue();
        if (status == KELM_OK) return;
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to call update entry in retry: %1", KelmStatusToString(status));
        _context->WakeWaiters(status);
    }

    std::vector<uint64_t> _entry;
    const Ref<QUILMContext> _context;
    const Ref<Welmo::Service::Logger> _logger;
    int _retries = 0;
    Ref<Welmo::System::ScheduledItem> _retry;
};

}  // namespace

KELM_ReturnStatus QuilmUpdateEntry(const QUILMEntryHeader& header, const std::vector<uint8_t>& payload,
                                   const Ref<QUILMContext>& context, const Ref<Welmo::Service::Logger>& logger) {
    KelmCtl::Pexa::PexaUtil::VerifyIsSafeToBlock();
    const PexaQuilmUtil::QuilmUtil directory;  // may throw, so first
    if (const KELM_ReturnStatus status = context->SetPending()) {
        logger->Log(Welmo::LEVEL_ERROR, "Cannot set pending for quilmCtx: %1", KelmStatusToString(status));
        return status;
    }
    const Ref<EntryUpdate> update(new EntryUpdate(header, payload, context, logger));
    if (const KELM_ReturnStatus status = update->Issue()) {
        logger->Log(Welmo::LEVEL_ERROR, "Failed to call update entry: %1", KelmStatusToString(status));
        context->ClearPending();
        return status;
    }
    return context->Wait();
}

}  // namespace Hostsvc
