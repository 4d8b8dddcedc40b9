/*
 * Sends an update to the directory, which completes it asynchronously, and blocks the caller until
 * the result arrives. QuilmUpdateEntry() reserves the context with SetPending(), and each attempt
 * takes a new completion number, sends a copy of the entry and waits. The callback reports its
 * status together with that number, so a late completion can't be mistaken for the result of a
 * newer attempt. ClearPending() finally releases the context for the next update.
 */
#include "provider/directory/pending_call.h"

#include <algorithm>

#include "platform/directory/quilm.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/on_exit.h"
#include "platform/runtime/thread.h"
#include "provider/directory/quilm_util.h"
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

void QUILMContext::ClearPending() {
    const ScopedLock guard(_lock);
    _isPending = false;
    // Moves on to a number that belongs to no update. For example, the first update gets 1, this
    // makes it 2, and the next update gets 3, so a late completion with number 1 matches neither.
    ++_expected;
}

std::uint64_t QUILMContext::ExpectCompletion() {
    const ScopedLock guard(_lock);
    // Without this, Wait() would return the status of the previous attempt at once.
    _status.reset();
    return ++_expected;
}

KELM_ReturnStatus QUILMContext::Wait(std::int64_t deadline) {
    const ScopedLock guard(_lock);
    while (!_status && !_isStopped) {
        // Computed anew after each wake-up, so that wake-ups without a result don't extend the
        // wait.
        const std::int64_t left = deadline - Welmo::Clock::MonotonicMicros();
        if (left <= 0) return KELM_TIMEOUT;
        // If a sleep ends before the deadline and without a wake-up, the process is shutting down.
        if (!_completed->SleepFor(_lock, left) && Welmo::Clock::MonotonicMicros() < deadline) return KELM_SHUTTING_DOWN;
    }
    // A status that arrived before Stop() is still returned. Without a status, the loop can only
    // have ended because of Stop().
    return _status.value_or(KELM_SHUTTING_DOWN);
}

void QUILMContext::WakeWaiters(std::uint64_t completion, KELM_ReturnStatus status) {
    const ScopedLock guard(_lock);
    if (completion != _expected) return;
    _status = status;
    _completed->Broadcast();
}

void QUILMContext::Stop() {
    const ScopedLock guard(_lock);
    _isStopped = true;
    _completed->Broadcast();
}

namespace {

// Ten pauses of 3 s take 30 s, which leaves half of the 60 s for the directory's answers.
constexpr int kMaxRetries = 10;
constexpr std::int64_t kRetryMicros = 3'000'000;
constexpr std::int64_t kTimeoutMicros = 60'000'000;

/// An update that was sent to the directory. The directory holds a reference to this object until the update is
/// completed, even if no thread is waiting for the result anymore.
class EntryUpdate : public Welmo::ObjectImpl {
public:
    // Copies header and payload into one block, as the directory expects the payload right behind
    // the header. Elements of 8 bytes keep the header aligned, and the size is rounded up: with a
    // header of 64 bytes and a payload of 3, (64 + 3 + 7) / 8 gives 9 elements, or 72 bytes. The
    // completion number is taken before the update is sent, so even an immediate completion is
    // recognized.
    EntryUpdate(const QUILMEntryHeader& header, const std::vector<uint8_t>& payload, const Ref<QUILMContext>& context)
        : _entry((sizeof header + payload.size() + 7) / 8),
          _context(context),
          _completion(context->ExpectCompletion()) {
        auto* const copy = reinterpret_cast<QUILMEntryHeader*>(_entry.data());
        *copy = header;
        // Replaces the length in the caller's header, which therefore needn't be set.
        copy->payloadLength = static_cast<uint32_t>(payload.size());
        std::ranges::copy(payload, reinterpret_cast<uint8_t*>(copy + 1));
    }

    KELM_ReturnStatus Issue() {
        // Must come before the call, because the completion may run, and drop this reference,
        // before the call returns.
        IncRef();  // the directory holds this reference until the update is completed
        const KELM_ReturnStatus status =
            QUILM_UpdateEntry(reinterpret_cast<const QUILMEntryHeader*>(_entry.data()), &OnCompletion, this);
        if (status != KELM_OK) DecRef();
        return status;
    }

private:
    static KELM_ReturnStatus OnCompletion(void* cookie, const QUILMEntryHeader*, uint32_t, KELM_ReturnStatus status) {
        // Takes its own reference first. Otherwise DecRef() could delete the object while its
        // context is still needed, if the waiting thread has already given up.
        const Ref<EntryUpdate> self(static_cast<EntryUpdate*>(cookie));
        self->DecRef();
        Welmo::System::RunGuarded("Entry update", [&] { self->_context->WakeWaiters(self->_completion, status); });
        return KELM_OK;
    }

    std::vector<uint64_t> _entry;
    const Ref<QUILMContext> _context;
    const std::uint64_t _completion;
};

}  // namespace

KELM_ReturnStatus QuilmUpdateEntry(const QUILMEntryHeader& header, const std::vector<uint8_t>& payload,
                                   const Ref<QUILMContext>& context, const Ref<Welmo::Service::Logger>& logger) {
    KelmCtl::Pexa::PexaUtil::VerifyIsSafeToBlock();
    const PexaQuilmUtil::QuilmUtil directory;  // before SetPending(), because this may throw
    if (const KELM_ReturnStatus status = context->SetPending()) {
        logger->Log(Welmo::LEVEL_ERROR, "Cannot set pending for quilmCtx: %1", KelmStatusToString(status));
        return status;
    }
    // Created only after SetPending() has succeeded, because it would otherwise end the update of
    // another thread.
    const Welmo::OnExit end([&] { context->ClearPending(); });
    const std::int64_t deadline = Welmo::Clock::MonotonicMicros() + kTimeoutMicros;
    for (int retries = 0;; ++retries) {
        // Each attempt needs its own object, because the completion number is fixed at
        // construction.
        const Ref<EntryUpdate> update(new EntryUpdate(header, payload, context));
        if (const KELM_ReturnStatus status = update->Issue()) {
            logger->Log(Welmo::LEVEL_ERROR,
                        retries == 0 ? "Failed to call update entry: %1" : "Failed to call update entry in retry: %1",
                        KelmStatusToString(status));
            return status;
        }
        const KELM_ReturnStatus status = context->Wait(deadline);
        // The first attempt has the number 0, so the entry is sent at most 11 times.
        if (status != KELM_EXISTS || retries == kMaxRetries) return status;
        logger->Log(Welmo::LEVEL_WARNING, "Receiving status: %1, schedule retry %2", KelmStatusToString(status),
                    retries);
        context->ExpectCompletion();  // there will be no completion, so Wait() only pauses
        const KELM_ReturnStatus pause = context->Wait(Welmo::Clock::MonotonicMicros() + kRetryMicros);
        // A timeout is the normal end of the pause. Another status means that the context was
        // stopped or the process is shutting down.
        if (pause != KELM_TIMEOUT) return pause;
    }
}

}  // namespace Hostsvc
