#include "shadercache/command_queue.h"

#include <array>
#include <numeric>

#include "shadercache/errors.h"

namespace ShaderCache {

CommandQueue::CommandQueue(Patience patience) : patience_(patience) {
    std::lock_guard lock(mutex_);
    EnsureThread();
}

CommandQueue::~CommandQueue() {
    {
        std::lock_guard lock(mutex_);
        isStopping_ = true;
        workArrived_.notify_all();
    }
    if (thread_.joinable()) thread_.join();
}

std::future<bool> CommandQueue::Push(Command command) {
    constexpr std::size_t MostWaiting = 1001;
    Waiting waiting{std::move(command), {}};
    std::future<bool> result = waiting.result.get_future();
    std::lock_guard lock(mutex_);
    if (commands_.size() < MostWaiting) {
        EnsureThread();
        commands_.push_back(std::move(waiting));
        workArrived_.notify_all();
    }
    return result;
}

void CommandQueue::WaitUntilDrained() {
    std::unique_lock lock(mutex_);
    drained_.wait(lock, [this] { return commands_.empty(); });
}

void CommandQueue::EnsureThread() {
    if (isRunning_) return;
    if (thread_.joinable()) thread_.join();
    thread_ = std::thread(&CommandQueue::Run, this);
    isRunning_ = true;
}

void CommandQueue::Run() {
    std::array<std::chrono::nanoseconds, 3> lastTimes = {};
    std::unique_lock lock(mutex_);
    for (std::size_t count = 0;; ++count) {
        const auto hasWork = [this] { return !commands_.empty() || isStopping_; };
        workArrived_.wait_for(lock, patience_.withoutWork, hasWork);
        if (commands_.empty()) break;

        Waiting& first = commands_.front();  // stays in its place while others are appended
        lock.unlock();
        const auto start = std::chrono::steady_clock::now();
        first.result.set_value(FalseWhenItThrows(first.command));
        lastTimes[count % lastTimes.size()] = std::chrono::steady_clock::now() - start;
        lock.lock();
        commands_.pop_front();

        const auto total = std::accumulate(lastTimes.begin(), lastTimes.end(), std::chrono::nanoseconds(0));
        if (isStopping_ && total >= patience_.atTheEnd) commands_.clear();
        if (commands_.empty()) drained_.notify_all();
    }
    isRunning_ = false;
}

}  // namespace ShaderCache
