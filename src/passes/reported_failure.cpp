#include "passes/reported_failure.h"

namespace BRIVO::passes {

namespace {

thread_local ReportedFailure* innermostListener = nullptr;

}  // namespace

ReportedFailure::ReportedFailure() : outer_(std::exchange(innermostListener, this)) {
    ++count_;
}

ReportedFailure::~ReportedFailure() {
    --count_;
    innermostListener = outer_;
}

bool ReportedFailure::Keep(HRESULT result) noexcept {
    if (!IsPassCalling()) return false;
    innermostListener->result_ = result;
    return true;
}

bool ReportedFailure::ExistsOnThisThread() noexcept {
    return innermostListener != nullptr;
}

}  // namespace BRIVO::passes
