#include "gpu/hardware_switches.h"

#include <algorithm>

namespace BRIVO {

namespace {

// Only whole rows of threads count.
u64 WorkGroupThreads(u64 threads, u64 row, u64 parts) {
    return row != 0 && parts != 0 ? threads / row * row * 8 / parts : 0;
}

// `first` and `second` are the first two feature words, here and in GetScratchMultiplier. They tell the GPU's
// size.
UrbTable SelectUrbConfig(u32 first, u32 second, u32 platformCode) {
    using base::Bit;
    const bool isSmallProduct = platformCode == 19 || platformCode == 20;
    if (Bit(second, 28)) return UrbTable::H;
    if (Bit(second, 29)) return UrbTable::I;
    if (Bit(second, 30)) return UrbTable::J;
    if (Bit(second, 31)) return UrbTable::G;
    if (Bit(second, 1)) return isSmallProduct ? UrbTable::F : UrbTable::E;
    if (Bit(first, 31)) return UrbTable::D;
    if (Bit(first, 28)) return UrbTable::C;
    return Bit(first, 23) && isSmallProduct ? UrbTable::B : UrbTable::A;
}

u32 GetScratchMultiplier(u32 first, u32 second) {
    using base::Bit;
    if (Bit(second, 1)) return 12;
    if (Bit(first, 31)) return 8;
    return Bit(first, 23) || Bit(first, 28) || Bit(second, 28) || Bit(second, 29) || Bit(second, 30) ? 4 : 0;
}

}  // namespace

HardwareSwitches DecodeHardwareSwitches(const ddi::FrontEndAdapterBlock& block) {
    const auto word = [&block](std::size_t offset) { return base::Load<u32>(&block, offset); };
    const auto bit = [&word](std::size_t offset, unsigned position) {
        return base::Bit(word(offset), position);
    };
    const auto anyBit = [&word](std::size_t offset, u32 mask) { return (word(offset) & mask) != 0; };

    const bool halved = anyBit(572, 0x70000000) || bit(568, 23);
    return {
        .mapsGpuAddresses = bit(620, 20),
        .sharesSystemAddresses = bit(620, 21),
        .systemRoutine = bit(616, 14) && !bit(896, 12),
        .hardwareQueues = bit(628, 21),
        .computeIsNotInterrupted = block.platform.platformCode == 19 && word(1140) <= 24,
        .contextAreaOff = block.contextAreaOff[0] != 0 || block.contextAreaOff[1] != 0,
        .metaCommands = bit(732, 8),
        .meanVarianceNormalization = bit(732, 9),
        .heapsAlwaysCpuVisible = !bit(732, 5) && anyBit(732, 0x1C),
        .isDiscrete = bit(624, 6),
        .needsEscape = bit(620, 0) || !bit(620, 20),
        .layoutModuleEscapes = bit(616, 31) && block.platform.productFamily >= 12,
        .performanceModules = (block.moduleSwitches & ddi::ModuleSwitches::Performance) != 0,

        .interfaceSupport = word(732),
        .doubleOps = !bit(576, 8),
        .waveMma = bit(652, 1),
        .atomicInt64OnDescriptorHeapResource = bit(648, 10),
        .rowMajorTextures = bit(628, 24),
        .cacheCoherent = !bit(916, 3),
        .protectedSessions = bit(704, 14),

        .videoOff = bit(696, 0),
        .videoGetsRegistryPath = word(1191) != 0,

        .needsNoContextNotification = bit(624, 2),
        .forcesExtraFormatSupport = bit(1064, 9),

        .tileUpdatesInBatches = bit(620, 0),
        .tileUpdatesDirect = bit(620, 0) && !bit(620, 1),
        .fenceOnTileUpdate = !bit(620, 0) || bit(952, 25),

        .reloadAfterRegisterStore = bit(972, 21),
        .timestampsStall = bit(804, 16),
        .preambleModeBit = bit(572, 1),
        .extendedQueueMode = bit(840, 0),

        .emptyFlushFirst = bit(932, 21),
        .writeFlushBeforeCompute = bit(840, 5),
        .flushBeforeGeometryShader = bit(896, 17),
        .flushBeforeStateBases = bit(844, 5),
        .stallOnHeapChange = bit(944, 13),
        .fenceOnVertexFetchInvalidate = bit(940, 1),

        .shortStateBases = bit(940, 30),
        .constantsNeedBindingTableCommand = bit(840, 28),
        .renewsPixelPushConstants = bit(960, 6),
        .shiftsFirstPushConstants = bit(952, 31),
        .dummyPixelConstantRead = bit(956, 3),
        .domainShaderCacheOff = bit(844, 6),
        .tracksViewportExtent = bit(976, 6),

        .frontEndStateOnSelect = bit(840, 4),
        .scratchAtomicBeforeKernels = bit(804, 19),
        .registerBracketAroundWalker = bit(900, 22),
        .flushAfterWalker = bit(944, 15),

        .dropsMultisampledClearValues = bit(928, 1),
        .noFastClearWithLossless = bit(928, 2) && bit(568, 31),
        .roundsTiledHeights = bit(916, 21),
        .resolvesAtPresent = bit(792, 3),
        .compressesPlacedResources = bit(732, 8),
        .textureCacheBypass = bit(928, 6),
        .selectsMissingChannels = bit(792, 0),
        .cutsVolumesToView = bit(792, 26),
        .conservativeCullRule = bit(944, 14),

        .sliceCount = word(1521),
        .stageDataHalved = halved,
        .stageDataPerSlice = !halved && (bit(568, 31) || bit(572, 1)),
        .stageDataReduced = !halved && !bit(568, 31) && bit(572, 1) && block.platform.platformCode == 18,
        .urbTable = SelectUrbConfig(word(568), word(572), block.platform.platformCode),
        .pixelScratchMultiplier = GetScratchMultiplier(word(568), word(572)),
        .contextSaveSize = u64{word(1605)} << 20,
        .threadUnits = u64{word(1609)} * word(1617),
        .threadLimit = base::Load<u16>(&block, 1517),
        .workGroupThreads = WorkGroupThreads(word(1517), word(1513), word(1525)),
        .localMemorySize = base::Load<u64>(&block, 1203),
        .tensorAlignment = base::Load<u64>(&block, 1168),
        .engineCount = word(1140),
        .unitCounts = {word(1128), word(1124), word(1132), word(1136)},
    };
}

void DropExcludedFeature(ddi::FrontEndAdapterBlock& block) {
    if (base::Bit(base::Load<u32>(&block, 576), 26))
        base::Store<u32>(&block, 720, base::WithField(base::Load<u32>(&block, 720), 31, 1, 0));
}

u32 HardwareSwitches::StageDataSize(u32 base) const {
    if (stageDataHalved) return base / 2;
    return (stageDataReduced ? std::min(base, 0x54000u) : base) * (stageDataPerSlice ? sliceCount : 1);
}

u32 HardwareSwitches::StageDataEntries() const {
    constexpr u32 Max = 352;
    constexpr u32 Reserved = 32768;
    if (sliceCount == 0 || StageDataSize() / sliceCount < Reserved) return Max;
    return std::min((StageDataSize() / sliceCount - Reserved) / 64 & ~0x7Fu, Max);
}

}  // namespace BRIVO
