#include "shadercache/command_queue.h"

#include <array>
#include <numeric>

#include "shadercache/errors.h"

namespace ShaderCache {

CommandQueue::CommandQueue(Timeouts timeouts) : timeouts_(timeouts) {
    std::lock_guard lock(mutex_);
    EnsureCommandThread();
}

CommandQueue::~CommandQueue() {
    {
        std::lock_guard lock(mutex_);
        isStopping_ = true;
        workArrived_.notify_all();
    }
    if (thread_.joinable()) thread_.join();
}

std::future<bool> CommandQueue::EnqueueCommand(Command command) {
    constexpr std::size_t MaxWaiting = 1001;
    QueuedCommand waiting{std::move(command), {}};
    std::future<bool> result = waiting.result.get_future();
    std::lock_guard lock(mutex_);
    if (commands_.size() < MaxWaiting) {
        EnsureCommandThread();
        commands_.push_back(std::move(waiting));
        workArrived_.notify_all();
    }
    return result;
}

void CommandQueue::WaitUntilDrained() {
    std::unique_lock lock(mutex_);
    drained_.wait(lock, [this] { return commands_.empty(); });
}

void CommandQueue::EnsureCommandThread() {
    if (isRunning_) return;
    if (thread_.joinable()) thread_.join();
    thread_ = std::thread(&CommandQueue::CommandQueueThread, this);
    isRunning_ = true;
}

void CommandQueue::CommandQueueThread() {
    std::array<std::chrono::nanoseconds, 3> lastTimes = {};
    std::unique_lock lock(mutex_);
    for (std::size_t count = 0;; ++count) {
        const auto hasWork = [this] { return !commands_.empty() || isStopping_; };
        workArrived_.wait_for(lock, timeouts_.withoutWork, hasWork);
        if (commands_.empty()) break;

        QueuedCommand& first = commands_.front();  // stays in its place while others are appended
        lock.unlock();
        lastTimes[count % lastTimes.size()] = ProcessCommand(first);
        lock.lock();
        commands_.pop_front();

        const auto total = std::accumulate(lastTimes.begin(), lastTimes.end(), std::chrono::nanoseconds(0));
        if (isStopping_ && total >= timeouts_.atTheEnd) commands_.clear();
        if (commands_.empty()) drained_.notify_all();
    }
    isRunning_ = false;
}

std::chrono::nanoseconds CommandQueue::ProcessCommand(QueuedCommand& queued) {
    const auto start = std::chrono::steady_clock::now();
    queued.result.set_value(FalseWhenItThrows(queued.command));
    return std::chrono::steady_clock::now() - start;
}

}  // namespace ShaderCache
