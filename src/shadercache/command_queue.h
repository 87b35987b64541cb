#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <thread>

#include "base/types.h"

namespace ShaderCache {

// Runs commands one after the other on a thread of its own. The thread ends after some time without work, and
// is started again for the next command.
class CommandQueue {
  public:
    using Command = std::function<bool()>;

    struct Timeouts {
        std::chrono::milliseconds withoutWork = std::chrono::seconds(10);
        // If the last three commands together took this long, the destructor drops the waiting commands.
        std::chrono::milliseconds atTheEnd = std::chrono::seconds(3);
    };

    explicit CommandQueue(Timeouts timeouts);
    CommandQueue(const CommandQueue&) = delete;
    CommandQueue& operator=(const CommandQueue&) = delete;
    ~CommandQueue();

    // The future gets what the command returns, or false if it throws. If the queue is full, the command is
    // dropped, and the future reports a broken promise.
    std::future<bool> EnqueueCommand(Command command);
    void WaitUntilDrained();

  private:
    struct QueuedCommand {
        Command command;
        std::promise<bool> result;
    };

    void EnsureCommandThread();
    void CommandQueueThread();
    static std::chrono::nanoseconds ProcessCommand(QueuedCommand& queued);  // returns the time that it took

    const Timeouts timeouts_;
    std::mutex mutex_;  // guards all below
    std::condition_variable workArrived_;
    std::condition_variable drained_;
    std::deque<QueuedCommand> commands_;  // the first is being run
    bool isRunning_ = false;
    bool isStopping_ = false;
    std::thread thread_;
};

}  // namespace ShaderCache
