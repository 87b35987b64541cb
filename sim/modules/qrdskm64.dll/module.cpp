#include "client.h"
#include "control.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

namespace layout {

sim::MemoryLayoutControl control;

bool IsMadeToFail() {
    if (control.failure == sim::MemoryLayoutControl::Failure::None) return false;
    if (control.callsToFailure.fetch_sub(1) != 1) return false;
    const auto failure = control.failure.exchange(sim::MemoryLayoutControl::Failure::None);
    if (failure == sim::MemoryLayoutControl::Failure::Throw)
        throw std::runtime_error("as the test requested");
    return true;
}

}  // namespace layout

EXPORT HRESULT InitializeSkm(const siblings::InitializeSkmArguments* arguments,
                             siblings::SkmClient** client) {
    layout::control.lastInitialization = *arguments;
    *client = nullptr;
    if (layout::IsMadeToFail()) return E_FAIL;
    *client = new layout::Client(*arguments);
    return S_OK;
}

EXPORT void SkmAdapterDestroy(siblings::SkmClient** client) {
    delete static_cast<layout::Client*>(*client);
}

EXPORT sim::MemoryLayoutControl* SkmControl() {
    return &layout::control;
}
