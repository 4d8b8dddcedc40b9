#include "platform/runtime/thread_pool.h"

#include <algorithm>
#include <deque>
#include <map>
#include <system_error>
#include <thread>
#include <tuple>
#include <vector>

#include "platform/runtime/exception.h"
#include "platform/runtime/log.h"
#include "platform/runtime/scheduler.h"

namespace Welmo::System {

namespace {

constexpr int64_t kSecond = 1'000'000;
constexpr int64_t kIdleTime = 60 * kSecond;
constexpr int64_t kShutdownTime = 10 * kSecond;
constexpr int64_t kStallTime = kSecond;
constexpr int kMinThreads = 4;

using Held = Scheduler::Held;
using Function = std::function<void(ScheduledItem*)>;

thread_local const std::string* tQueueName = nullptr;

class Queue;

/// One piece of work. The scheduler's lock guards all members. Once the work has started, only the thread that runs it
/// uses `function`, without the lock.
class Item : public ScheduledItem {
public:
    enum State { Waiting, Queued, Started, Dropped };

    Item(const std::shared_ptr<PoolState>& pool, Queue* queue, Function work);
    Item(const std::shared_ptr<PoolState>& pool, Queue* queue, std::function<void()> work);

    bool Cancel() override;
    /// Marks the item as dropped, and returns its function. The caller must release the lock before it destroys the
    /// function, because the destructor may run code that needs the lock.
    Function DropLocked() {
        state = Dropped;
        return std::exchange(function, nullptr);
    }
    WorkName Name() const;

    const std::weak_ptr<PoolState> pool;
    const Ref<Queue> queue;
    /// The type of the function that was posted, for messages.
    const std::type_info& type;
    Function function;
    State state = Queued;
    std::pair<int64_t, uint64_t> due;
};

class Queue : public WorkQueue {
public:
    Queue(const std::shared_ptr<PoolState>& pool, const WorkQueueSpec& spec)
        : name(spec.name), concurrency(std::max(spec.concurrency, 1)), _pool(pool) {}

    void Post(std::function<void()> function) override;
    Ref<ScheduledItem> PostAfter(std::function<void()> function, int64_t micros) override;

    const std::string name;
    const int concurrency;
    int active = 0;
    std::deque<Ref<Item>> pending;

private:
    const std::shared_ptr<PoolState> _pool;
};

}  // namespace

/// The state of a thread pool, guarded by the scheduler's lock. The pool's threads keep a reference to it, so it lives
/// at least as long as they do.
struct PoolState final : WorkerPool, std::enable_shared_from_this<PoolState> {
    ThreadRecord* OnBlockedLocked() override;
    void OnResumedLocked() override { ++unblockedThreads; }
    void Start(ThreadRecord* thread) override;

    void Add(const Ref<Item>& item, int64_t micros);
    bool Shutdown();

    /// Lets the item run as soon as its queue allows it. Returns null, or a new thread that the caller must start after
    /// releasing the lock.
    ThreadRecord* EnqueueLocked(const Ref<Item>& item);
    ThreadRecord* WakeOrCreateWorkerLocked();
    ThreadRecord* CreateWorkerLocked();
    void Work();
    void RunItem(Held& held, const Ref<Item>& item);
    /// Runs on a thread of its own, which starts the timers' work when it is due. This thread also adds a worker when
    /// all others hang.
    void ServeTimers();
    /// Returns null, or a new thread that the caller must start after releasing the lock.
    ThreadRecord* CreateWorkerIfStalledLocked();

    std::deque<Ref<Item>> items;
    std::map<std::pair<int64_t, uint64_t>, Ref<Item>> timers;
    std::map<std::string, Ref<Queue>> queues;
    std::vector<Ref<Item>> running;
    int threads = 0;
    int createdThreads = 0;
    /// The number of threads that aren't waiting.
    int unblockedThreads = 0;
    /// The number of threads that were woken or created for an item, and haven't begun to look for it yet.
    size_t startingWorkers = 0;
    bool servesTimers = false;
    /// The time at which another thread is added if no work starts before. It is kNever unless work had to wait because
    /// all threads were busy. These threads may be hanging in a library, such as the storage kernel's, and the pool
    /// can't tell that from running.
    int64_t stallDeadline = Scheduler::kNever;
    bool stopping = false;
};

Item::Item(const std::shared_ptr<PoolState>& pool, Queue* queue, Function work)
    : pool(pool), queue(queue), type(work.target_type()), function(std::move(work)) {}

Item::Item(const std::shared_ptr<PoolState>& pool, Queue* queue, std::function<void()> work)
    : pool(pool),
      queue(queue),
      type(work.target_type()),
      function([work = std::move(work)](ScheduledItem*) { work(); }) {}

WorkName Item::Name() const { return {.text = queue ? queue->name : "", .function = &type}; }

bool Item::Cancel() {
    const auto owner = pool.lock();
    Function dropped;
    Ref<Item> timer;
    const auto held = Scheduler::Get().TakeLock();
    if (state == Started) return false;
    if (state == Waiting) {
        const auto entry = owner->timers.find(due);
        timer.Swap(entry->second);
        owner->timers.erase(entry);
    }
    dropped = DropLocked();
    return true;
}

ThreadRecord* PoolState::OnBlockedLocked() {
    --unblockedThreads;
    return items.size() > startingWorkers ? WakeOrCreateWorkerLocked() : nullptr;
}

ThreadRecord* PoolState::WakeOrCreateWorkerLocked() {
    Scheduler& scheduler = Scheduler::Get();
    if (ThreadRecord* idle = scheduler.FindWaiterLocked(this, true)) {
        ++startingWorkers;
        scheduler.EndWaitLocked(*idle);
        return nullptr;
    }
    // On a simulated clock, ignore the number of processor cores, so that events have the same order on every machine.
    const int cores = Scheduler::IsSimulated() ? 0 : static_cast<int>(std::thread::hardware_concurrency());
    if (unblockedThreads < std::max(kMinThreads, cores)) return CreateWorkerLocked();
    if (stallDeadline == Scheduler::kNever && !Scheduler::IsSimulated()) {
        stallDeadline = Scheduler::DeadlineAfter(kStallTime);
        scheduler.EndWaitsLocked(&timers);
    }
    return nullptr;
}

ThreadRecord* PoolState::CreateWorkerIfStalledLocked() {
    if (Clock::MonotonicMicros() < stallDeadline) return nullptr;
    stallDeadline = items.empty() ? Scheduler::kNever : Scheduler::DeadlineAfter(kStallTime);
    return items.empty() ? nullptr : CreateWorkerLocked();
}

ThreadRecord* PoolState::CreateWorkerLocked() {
    ++threads;
    ++unblockedThreads;
    ++startingWorkers;
    return Scheduler::Get().PrepareThreadLocked("worker " + std::to_string(++createdThreads), this);
}

void PoolState::Start(ThreadRecord* thread) {
    if (thread == nullptr) return;
    try {
        Scheduler::Get().StartThread(thread, [self = shared_from_this()] { self->Work(); }).detach();
    } catch (const std::system_error& error) {
        const bool isAlone = [&] {
            const auto held = Scheduler::Get().TakeLock();
            --unblockedThreads;
            --startingWorkers;
            return --threads == 0;
        }();
        if (isAlone) throw;
        Service::Logger::sDefaultLogger->Log(LEVEL_WARNING, "The thread pool can't create another thread: %1", error);
    }
}

ThreadRecord* PoolState::EnqueueLocked(const Ref<Item>& item) {
    item->state = Item::Queued;
    if (Queue* queue = item->queue.Get()) {
        if (queue->active == queue->concurrency) {
            queue->pending.push_back(item);
            return nullptr;
        }
        ++queue->active;
    }
    items.push_back(item);
    return WakeOrCreateWorkerLocked();
}

void PoolState::Add(const Ref<Item>& item, int64_t micros) {
    Scheduler& scheduler = Scheduler::Get();
    auto held = scheduler.TakeLock();
    if (micros > 0 && threads == 0 && !stopping) {
        // Start the first worker now, because the host may not be able to create a thread when the timer is due.
        ThreadRecord* worker = CreateWorkerLocked();
        held.unlock();
        Start(worker);
        held.lock();
    }
    if (!servesTimers && !stopping) {
        servesTimers = true;
        ThreadRecord* thread = scheduler.PrepareThreadLocked("timers", nullptr);
        held.unlock();
        try {
            scheduler.StartThread(thread, [self = shared_from_this()] { self->ServeTimers(); }).detach();
        } catch (...) {
            held.lock();
            servesTimers = false;
            throw;
        }
        held.lock();
    }
    if (stopping) throw InvalidStateException("The thread pool is shutting down");
    if (micros > 0) {
        item->state = Item::Waiting;
        item->due = {Scheduler::DeadlineAfter(micros), scheduler.NextOrderLocked()};
        const auto entry = timers.emplace(item->due, item).first;
        if (entry == timers.begin()) scheduler.EndWaitsLocked(&timers);
        return;
    }
    ThreadRecord* thread = EnqueueLocked(item);
    held.unlock();
    try {
        Start(thread);
    } catch (...) {
        item->Cancel();
        throw;
    }
}

void PoolState::ServeTimers() {
    Scheduler& scheduler = Scheduler::Get();
    auto held = scheduler.TakeLock();
    while (!stopping) {
        Scheduler::Wait wait{.object = &timers, .reason = "the next timer"};
        if (!timers.empty()) std::tie(wait.deadline, wait.order) = timers.begin()->first;
        wait.deadline = std::min(wait.deadline, stallDeadline);
        if (scheduler.Park(held, wait)) continue;
        if (ThreadRecord* thread = CreateWorkerIfStalledLocked()) {
            held.unlock();
            Start(thread);
            held.lock();
        }
        // On a simulated clock, start only one item at a time, because a sleep with the same deadline may have to end
        // before the next item.
        while (!timers.empty() && timers.begin()->first.first <= Clock::MonotonicMicros()) {
            const Ref<Item> item = timers.begin()->second;
            timers.erase(timers.begin());
            ThreadRecord* thread = EnqueueLocked(item);
            held.unlock();
            Start(thread);
            held.lock();
            if (Scheduler::IsSimulated()) break;
        }
    }
    servesTimers = false;
    scheduler.EndWaitsLocked(&threads);
}

void PoolState::Work() {
    Scheduler& scheduler = Scheduler::Get();
    auto held = scheduler.TakeLock();
    // This code is in a destructor, because it must run even if the thread is forced to end.
    const struct End {
        ~End() {
            if (!held.owns_lock()) held.lock();
            --pool.threads;
            --pool.unblockedThreads;
            Scheduler::Get().EndWaitsLocked(&pool.threads);
        }
        PoolState& pool;
        Held& held;
    } end{*this, held};

    --startingWorkers;
    while (!stopping || !items.empty()) {
        if (!items.empty()) {
            Ref<Item> item;
            item.Swap(items.front());
            items.pop_front();
            RunItem(held, item);
            continue;
        }
        // The last thread never ends by itself, so that there is always one for new work, even if the host can't create
        // another.
        const int64_t deadline = threads > 1 ? Scheduler::DeadlineAfter(kIdleTime) : Scheduler::kNever;
        if (scheduler.Park(held, {.object = this, .reason = "work", .deadline = deadline})) {
            if (!stopping) --startingWorkers;
        } else if (items.empty() && threads > 1) {
            break;
        }
    }
}

void PoolState::RunItem(Held& held, const Ref<Item>& item) {
    if (item->state == Item::Queued) {
        item->state = Item::Started;
        running.push_back(item);
        if (stallDeadline != Scheduler::kNever) stallDeadline = Scheduler::DeadlineAfter(kStallTime);
        held.unlock();
        tQueueName = item->queue ? &item->queue->name : nullptr;
        RunWork(item->Name(), [&item] { item->function(item.Get()); });
        tQueueName = nullptr;
        item->function = nullptr;
        held.lock();
        std::erase(running, item);
    }
    if (Queue* queue = item->queue.Get()) {
        if (queue->pending.empty()) {
            --queue->active;
        } else {
            items.push_back(queue->pending.front());
            queue->pending.pop_front();
        }
    }
}

bool PoolState::Shutdown() {
    Scheduler& scheduler = Scheduler::Get();
    std::vector<Function> dropped;
    decltype(queues) droppedQueues;
    {
        const auto held = scheduler.TakeLock();
        const auto drop = [&dropped](const Ref<Item>& item) { dropped.push_back(item->DropLocked()); };
        if (!stopping) {
            stopping = true;
            scheduler.EndSleepsLocked();
        }
        for (const auto& item : items) drop(item);
        for (const auto& [due, item] : timers) drop(item);
        for (const auto& [name, queue] : queues) {
            for (const auto& item : queue->pending) drop(item);
            queue->pending.clear();
        }
        timers.clear();
        droppedQueues.swap(queues);
        scheduler.EndWaitsLocked(this);
        scheduler.EndWaitsLocked(&timers);
    }
    dropped.clear();

    std::vector<std::string> left;
    const bool hasEnded = scheduler.Block([&](Held& held) {
        const int64_t deadline = Scheduler::DeadlineAfter(kShutdownTime);
        // If one of the pool's own threads calls this function, don't wait for that thread.
        const int own = Scheduler::Self().pool == this ? 1 : 0;
        while (threads > own || servesTimers) {
            if (scheduler.Park(
                    held, {.object = &threads, .reason = "the threads of a thread pool to end", .deadline = deadline}))
                continue;
            for (const auto& item : running) left.push_back(item->Name().ToText());
            return false;
        }
        return true;
    });
    for (const std::string& name : left) {
        Service::Logger::sDefaultLogger->Log(LEVEL_WARNING, "Still running after the thread pool was shut down: %1",
                                             name);
    }
    return hasEnded;
}

void Queue::Post(std::function<void()> function) { PostAfter(std::move(function), 0); }

Ref<ScheduledItem> Queue::PostAfter(std::function<void()> function, int64_t micros) {
    const Ref<Item> item(new Item(_pool, this, std::move(function)));
    _pool->Add(item, micros);
    return item;
}

std::string WorkQueue::Current() { return tQueueName != nullptr ? *tQueueName : ""; }

ThreadPool::ThreadPool() : _state(std::make_shared<PoolState>()) {}

ThreadPool::~ThreadPool() {
    if (!Shutdown()) return;
    const auto held = Scheduler::Get().TakeLock();
    Scheduler::Get().AllowSleepsLocked();
}

void ThreadPool::Post(std::function<void()> function) {
    _state->Add(Ref<Item>(new Item(_state, nullptr, std::move(function))), 0);
}

void ThreadPool::Schedule(std::function<void(ScheduledItem*)> function, int64_t micros, Ref<ScheduledItem>& item) {
    const Ref<Item> added(new Item(_state, nullptr, std::move(function)));
    Ref<ScheduledItem> other(added);
    item.Swap(other);
    try {
        _state->Add(added, micros);
    } catch (...) {
        item.Swap(other);
        throw;
    }
}

Ref<WorkQueue> ThreadPool::GetWorkQueue(const WorkQueueSpec& spec) {
    const auto held = Scheduler::Get().TakeLock();
    Ref<Queue> queue = _state->stopping ? Ref<Queue>() : _state->queues[spec.name];
    if (!queue) queue = Ref<Queue>(new Queue(_state, spec));
    if (!_state->stopping) _state->queues[spec.name] = queue;
    return queue;
}

bool ThreadPool::Shutdown() { return _state->Shutdown(); }

}  // namespace Welmo::System
