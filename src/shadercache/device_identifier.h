#pragma once

#include <compare>
#include <string>

#include "base/types.h"

namespace ShaderCache {

struct [[gnu::packed]] PciBusAddress {
    u8 bus = 0;
    u8 device = 0;
    u8 function = 0;

    std::string ToString() const;  // "0.2.0"
    u32 ToPackedValue() const { return bus | device << 8 | function << 16; }
    static PciBusAddress FromPackedValue(u32 packed) {
        return {static_cast<u8>(packed), static_cast<u8>(packed >> 8), static_cast<u8>(packed >> 16)};
    }
    bool operator==(const PciBusAddress&) const = default;
};

// Identifies the adapter that a cache is for. Stored in the cache file in this form.
struct [[gnu::packed]] DeviceIdentifier {
    u16 deviceId = 0;
    u16 revisionId = 0;
    PciBusAddress location;

    std::string ToString() const;  // part of the text whose hash names the cache file
    bool operator==(const DeviceIdentifier&) const = default;
    std::strong_ordering operator<=>(const DeviceIdentifier& other) const { return Rank() <=> other.Rank(); }

  private:
    u64 Rank() const;
};
static_assert(sizeof(DeviceIdentifier) == 7);

}  // namespace ShaderCache
