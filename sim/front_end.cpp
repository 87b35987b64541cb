#include "sim/front_end.h"

#include <cstring>

namespace sim {

namespace {

constexpr char DriverKey[] = "\\REGISTRY\\MACHINE\\System\\Display\\Video\\0000";
constexpr u32 EveryInterface = 0x7FE0;

// How many units of each kind the GPU has.
constexpr std::size_t UnitCountsOffset = 1124;
constexpr u32 UnitCounts[] = {8, 16, 128, 8};

}  // namespace

FrontEnd::FrontEnd() : ddi::OpenAdapterPrivateData{} {
    version = Version;
    adapterCount = 1;
    ddi::FrontEndAdapterBlock& block = Block();
    std::memcpy(block.driverKey, DriverKey, sizeof DriverKey);
    block.platform.platformCode = 1270;
    block.platform.coreFamily = 12;
    block.platform.productFamily = 15;
    block.platform.deviceId = 0x1001;
    block.platform.revisionId = 8;
    block.platform.tier = 2;
    With(Switch::MapsGpuAddresses);
    With(Switch::NewerTiling);  // without it, surface states have no codes for some simulated tiles
    With(BlockWord::InterfaceSupport, EveryInterface);
    std::memcpy(reinterpret_cast<u8*>(&block) + UnitCountsOffset, UnitCounts, sizeof UnitCounts);
    With(BlockWord::EngineCount, 8);
    With(BlockWord::ThreadCount, 128 * 8);
    With(BlockWord::SliceCount, 128);
    With(BlockWord::ContextSaveMegabytes, 1);
    With(BlockWord::ExecutionUnits, 128);
    With(BlockWord::ThreadsPerUnit, 8);
    With(BlockWord::PciAddress, 0x00020003);
}

OnChipMemory FrontEnd::OnChip() const {
    const auto word = [this](BlockWord which) { return base::Load<u32>(adapters, static_cast<u32>(which)); };
    const u32 first = word(BlockWord::FirstFeatures), second = word(BlockWord::SecondFeatures);
    OnChipMemory memory;
    const bool hasHalf = (second >> 28 & 7) != 0 || (first >> 23 & 1) != 0;
    const bool isLarge = (first >> 31 & 1) != 0, isMedium = !isLarge && (second >> 1 & 1) != 0;
    if (hasHalf) {
        memory.unitBytes /= 2;
    } else if (isLarge || isMedium) {
        memory.slices = word(BlockWord::SliceCount);
        if (isMedium && word(BlockWord::PlatformCode) == 18) memory.maxConstants = 0x54000;
    }
    return memory;
}

FrontEnd& FrontEnd::With(Switch which, bool on) {
    const auto bit = static_cast<u32>(which);
    u8& byte = reinterpret_cast<u8*>(&Block())[bit / 8];
    byte = static_cast<u8>(base::WithField(byte, bit % 8, 1, on));
    return *this;
}

FrontEnd& FrontEnd::With(BlockWord word, u32 value) {
    base::Store<u32>(&Block(), static_cast<u32>(word), value);
    return *this;
}

}  // namespace sim
