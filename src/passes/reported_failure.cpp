#include "passes/reported_failure.h"

namespace BRIVO::passes {

namespace {

thread_local ReportedFailure* innermostListener = nullptr;

}  // namespace

ReportedFailure::ReportedFailure() : outer_(std::exchange(innermostListener, this)) {}

ReportedFailure::~ReportedFailure() {
    innermostListener = outer_;
}

bool ReportedFailure::Keep(HRESULT result) noexcept {
    if (!IsPassCalling()) return false;
    innermostListener->result_ = result;
    return true;
}

bool IsPassCalling() noexcept {
    return innermostListener != nullptr;
}

}  // namespace BRIVO::passes
