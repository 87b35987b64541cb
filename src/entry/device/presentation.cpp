#include "entry/device/presentation.h"

#include "core/adapter.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

struct PresentDurationEscape {
    u64 headerSize = 16;
    u64 code = 102;
    u32 target;
    u32 desired;
    u32 closestSmaller = 0;
    u32 closestLarger = 0;
};
static_assert(sizeof(PresentDurationEscape) == 32);

}  // namespace

HRESULT GetGammaCaps(const GammaCapsArguments* arguments) {
    if (arguments == nullptr) return S_OK;
    return Guard([&] {
        GammaCaps& caps = *Require(arguments->caps);
        caps = {.hasScaleAndOffset = 0,
                .highestValue = 1,
                .lowestValue = 0,
                .controlPointCount = GammaCaps::ControlPoints};
        for (u32 i = 0; i < GammaCaps::ControlPoints; ++i) caps.positions[i] = static_cast<f32>(i) / 255;
    });
}

HRESULT SetDisplayMode(const DisplayModeArguments* arguments) {
    if (arguments == nullptr || arguments->device == nullptr || arguments->image == nullptr)
        return E_INVALIDARG;
    const Device& device = *arguments->device;
    const ddi::SetDisplayModeArguments request{.allocation = arguments->image->Allocation()};
    return device.kernel->SetDisplayMode(device.runtimeHandle, &request);
}

HRESULT CheckPresentDurationSupport(PresentDurationArguments* arguments) {
    return Guard([&] {
        const Device& device = *Require(Require(arguments)->device);
        PresentDurationEscape escape{.target = arguments->target, .desired = arguments->desired};
        ddi::EscapeArguments request{.device = device.runtimeHandle, .data = &escape, .size = sizeof escape};
        const auto send = device.kernel->Escape;
        const bool isAnswered =
            send != nullptr && !Failed(send(device.adapter.block.runtimeAdapter, &request));
        arguments->closestSmaller = isAnswered ? escape.closestSmaller : 0;
        arguments->closestLarger = isAnswered ? escape.closestLarger : 0;
    });
}

}  // namespace BRIVO
