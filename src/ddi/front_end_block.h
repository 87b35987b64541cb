#pragma once

#include <cstddef>

#include "base/bytes.h"

// The description of one GPU that the front-end module passes to the driver: an interface between two
// modules, packed, with offsets that both sides rely on.

namespace ddi {

struct [[gnu::packed]] PlatformDescription {
    u32 platformCode;
    u32 word4;
    u32 coreFamily;
    u32 productFamily;
    u32 word16;
    u16 deviceId;
    u16 revisionId;
    u32 word24;
    u32 tier;
    u8 rest[16];
};
static_assert(sizeof(PlatformDescription) == 48);

struct [[gnu::packed]] AddressWindow {
    u64 base;
    u64 end;
};

struct ModuleSwitches {
    static constexpr u32 Performance = 1u << 9;      // the performance modules are to be loaded
    static constexpr u32 InDriverFolder = 1u << 10;  // modules are loaded from the driver's folder
};

// Fields that have no name here are decoded only in gpu/hardware_switches.cpp.
struct [[gnu::packed]] FrontEndAdapterBlock {
    u8 head[8];
    // The path of the driver's registry key.
    char driverKey[512];           // 8
    PlatformDescription platform;  // 520
    u32 features[56];              // 568
    // One bit for each setting or workaround.
    u32 settings[173];  // 792
    u8 gap1484;
    u32 moduleSwitches;  // 1485
    u8 gap1489[24];
    u8 hardware[3072];  // 1513
    u8 gap4585[92];
    // The runtime's handle of the adapter. The driver writes it.
    u64 runtimeAdapter;  // 4677
    // The windows of the GPU's address space. The memory-layout module fills them when a device is created.
    AddressWindow resourceWindow;     // 4685
    AddressWindow resourceWindow64K;  // 4701
    u8 gap4717[48];
    AddressWindow reservedResourceWindow;  // 4765
    AddressWindow internalBufferWindow;    // 4781
    u8 gap4797[16];
    AddressWindow dynamicStateWindow;  // 4813
    u8 gap4829[32];
    u8 contextAreaOff[2];  // 4861
    u8 gap4863[26];
    u8 bindingBytes[3];  // 4889
    // Bus, device, function.
    u8 pciAddress[4];  // 4892
    u8 rest[140];
};
static_assert(sizeof(FrontEndAdapterBlock) == 5036);
static_assert(offsetof(FrontEndAdapterBlock, platform) == 520 &&
              offsetof(FrontEndAdapterBlock, settings) == 792 &&
              offsetof(FrontEndAdapterBlock, moduleSwitches) == 1485 &&
              offsetof(FrontEndAdapterBlock, hardware) == 1513 &&
              offsetof(FrontEndAdapterBlock, runtimeAdapter) == 4677 &&
              offsetof(FrontEndAdapterBlock, reservedResourceWindow) == 4765 &&
              offsetof(FrontEndAdapterBlock, dynamicStateWindow) == 4813 &&
              offsetof(FrontEndAdapterBlock, contextAreaOff) == 4861 &&
              offsetof(FrontEndAdapterBlock, pciAddress) == 4892);

inline constexpr std::size_t AddressSpaceOffset = offsetof(FrontEndAdapterBlock, resourceWindow);
inline constexpr std::size_t AddressSpaceSize = 176;

struct [[gnu::packed]] OpenAdapterPrivateData {
    static constexpr u32 Version = 20152;
    u32 version;
    u32 adapterCount;
    FrontEndAdapterBlock adapters[1];
};

}  // namespace ddi
