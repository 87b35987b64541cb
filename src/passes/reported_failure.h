#pragma once

#include "base/failure.h"

namespace BRIVO::passes {

// Many entries of the device return no result and tell the runtime of a failure. Where a pass has called
// them, that would be taken for the application's: while one of these lives, it gets its thread's reports.
class ReportedFailure {
  public:
    ReportedFailure();
    ~ReportedFailure();
    ReportedFailure(const ReportedFailure&) = delete;
    ReportedFailure& operator=(const ReportedFailure&) = delete;

    HRESULT Result() const { return result_; }

    // False when no pass is calling: the failure is the runtime's to hear.
    static bool Keep(HRESULT result) noexcept;

  private:
    ReportedFailure* const outer_;
    HRESULT result_ = S_OK;
};

// Whether the entry that runs on this thread was called by a pass. What the application has asked of the next
// object is not for it, and the video module hears nothing of its objects.
bool IsPassCalling() noexcept;

}  // namespace BRIVO::passes
