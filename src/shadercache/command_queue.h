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

// Runs commands one after the other on a thread of its own, which ends when it has had nothing to do for a
// while and comes back with the next command.
class CommandQueue {
  public:
    using Command = std::function<bool()>;

    struct Patience {
        std::chrono::milliseconds withoutWork = std::chrono::seconds(10);
        // When the last three commands took longer than this, the destructor drops those that wait.
        std::chrono::milliseconds atTheEnd = std::chrono::seconds(3);
    };

    explicit CommandQueue(Patience patience);
    CommandQueue(const CommandQueue&) = delete;
    CommandQueue& operator=(const CommandQueue&) = delete;
    ~CommandQueue();

    // What the command returns; false when it throws. A full queue drops the command: its promise is broken.
    std::future<bool> EnqueueCommand(Command command);
    void WaitUntilDrained();

  private:
    struct QueuedCommand {
        Command command;
        std::promise<bool> result;
    };

    void EnsureCommandThread();
    void CommandQueueThread();
    static std::chrono::nanoseconds ProcessCommand(QueuedCommand& queued);  // answers how long it took

    const Patience patience_;
    std::mutex mutex_;  // guards all below
    std::condition_variable workArrived_;
    std::condition_variable drained_;
    std::deque<QueuedCommand> commands_;  // the first is being run
    bool isRunning_ = false;
    bool isStopping_ = false;
    std::thread thread_;
};

}  // namespace ShaderCache
