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
    if (innermostListener == nullptr) return false;
    innermostListener->result_ = result;
    return true;
}

}  // namespace BRIVO::passes
