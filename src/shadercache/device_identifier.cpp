#include "shadercache/device_identifier.h"

#include <cstdio>

namespace ShaderCache {

std::string PciBusAddress::ToString() const {
    return std::to_string(bus) + '.' + std::to_string(device) + '.' + std::to_string(function);
}

std::string DeviceIdentifier::ToString() const {
    char text[64];
    std::snprintf(text, sizeof text, "DeviceId=%04X_DeviceRevisionId=%04X_DevicePciAddr=", unsigned{deviceId},
                  unsigned{revisionId});
    return text + location.ToString();
}

u64 DeviceIdentifier::Rank() const {
    return u64{location.ToPackedValue()} << 32 | u64{revisionId} << 16 | deviceId;
}

}  // namespace ShaderCache
