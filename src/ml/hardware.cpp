#include "ml/hardware.h"

#include <algorithm>
#include <array>

#include "core/adapter.h"

namespace BRIVO {

namespace {

// Devices that cannot run the KZ convolution kernels although their platform can. None is known.
constexpr std::array<u16, 0> DevicesWithoutKz{};
constexpr std::array<u16, 0> EarlyDevicesWithoutKz{};  // checked only on the platforms 1270 and 1271

}  // namespace

MlHardware MlHardwareOf(const Adapter& adapter) {
    const ddi::PlatformDescription& platform = adapter.block.platform;
    return {.platformCode = platform.platformCode,
            .productFamily = static_cast<i32>(platform.productFamily),
            .deviceId = platform.deviceId,
            .hasMvnSwitch = adapter.switches.meanVarianceNormalization,
            .tensorAlignment = adapter.switches.tensorAlignment,
            .coreFamily = platform.coreFamily,
            .tier = platform.tier};
}

bool IsKzConvolutionPlatform(const MlHardware& hardware) {
    const auto isAmong = [&](const auto& devices) {
        return std::ranges::count(devices, hardware.deviceId) != 0;
    };
    switch (hardware.platformCode) {
        case 1270:
        case 1271:
            return !isAmong(EarlyDevicesWithoutKz) && !isAmong(DevicesWithoutKz);
        case 1273:
            return !isAmong(DevicesWithoutKz);
        case 1274:
            return true;
        default:
            return false;
    }
}

}  // namespace BRIVO
