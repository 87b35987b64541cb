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

// Distinguishes a device's handle record from the device object: the third word of the record is 0, that of
// the object points to the record.
static_assert(offsetof(HandleRecord, reserved[1]) == 2 * sizeof(u64));
bool IsHandle(const void* device) {
    return static_cast<const HandleRecord*>(device)->reserved[1] == 0;
}

template <class T>
const T& ObjectFromField(const void* field, bool isHandle) {
    return isHandle ? ObjectFromHandle<const T>(static_cast<const HandleRecord*>(field))
                    : *static_cast<const T*>(field);
}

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
    return Guard([&] {
        const bool hasHandles = IsHandle(arguments->device);
        const auto& device = ObjectFromField<Device>(arguments->device, hasHandles);
        ddi::SetDisplayModeArguments request{
            .allocation = ObjectFromField<Resource>(arguments->image, hasHandles).Allocation()};
        ThrowIfFailed(device.kernel->SetDisplayMode(device.runtimeHandle, &request));
    });
}

HRESULT CheckPresentDurationSupport(PresentDurationArguments* arguments) {
    return Guard([&] {
        const void* named = Require(Require(arguments)->device);
        const auto& device = ObjectFromField<Device>(named, IsHandle(named));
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
