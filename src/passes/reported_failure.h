#pragma once

#include <atomic>

#include "base/failure.h"

namespace BRIVO::passes {

// While it exists, receives the failures that entries report to the runtime on this thread. Many entries
// report failures only there, and the runtime would blame the application for those of a pass.
class ReportedFailure {
  public:
    ReportedFailure();
    ~ReportedFailure();
    ReportedFailure(const ReportedFailure&) = delete;
    ReportedFailure& operator=(const ReportedFailure&) = delete;

    HRESULT Result() const { return result_; }

    // Returns false if no pass is calling: then the runtime must be told of the failure.
    static bool Keep(HRESULT result) noexcept;

    // Whether there is one on this thread.
    static bool Exists() noexcept {
        return count_.load(std::memory_order_relaxed) != 0 && ExistsOnThisThread();
    }

  private:
    static bool ExistsOnThisThread() noexcept;

    // On all threads. While there is none, entries need not look at thread-local memory, which takes a call.
    static inline std::atomic<u32> count_ = 0;

    ReportedFailure* const outer_;
    HRESULT result_ = S_OK;
};

// Whether the entry that runs on this thread was called by a pass that handles its failures. Such calls
// ignore the application's pending extension requests, and the video module is not told of their objects.
inline bool IsPassCalling() noexcept {
    return ReportedFailure::Exists();
}

}  // namespace BRIVO::passes
