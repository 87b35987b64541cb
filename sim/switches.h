#pragma once

#include "base/types.h"

// The offsets at which the front end puts its switches and values in the adapter block. The driver has its
// own list and never includes this one, so a wrong offset on either side fails a test.

namespace sim {

constexpr u32 BitAt(u32 offset, u32 position) {
    return 8 * offset + position;
}

enum class Switch : u32 {
    // The GPU and its system
    MapsGpuAddresses = BitAt(620, 20),
    SharesSystemAddresses = BitAt(620, 21),
    SystemRoutine = BitAt(616, 14),
    LayoutModuleEscapes = BitAt(616, 31),
    HardwareQueues = BitAt(628, 21),
    TileUpdatesInBatches = BitAt(620, 0),
    TileUpdatesThroughTable = BitAt(620, 1),  // without it, updates in batches bypass the translation table
    FenceOnTileUpdate = BitAt(952, 25),
    NewerTiling = BitAt(624, 7),
    WideAddresses = BitAt(648, 19),
    PerformanceModules = BitAt(1485, 9),
    ModulesInDriverFolder = BitAt(1485, 10),
    VideoOff = BitAt(696, 0),

    // What the runtime is told
    EarlyInterface = BitAt(732, 2),
    Interface20 = BitAt(732, 5),
    Interface30 = BitAt(732, 6),
    Interface70 = BitAt(732, 10),
    MetaCommands = BitAt(732, 8),
    MeanVarianceNormalization = BitAt(732, 9),
    NoDoubleOps = BitAt(576, 8),
    WaveMma = BitAt(652, 1),
    AtomicInt64OnDescriptorHeapResource = BitAt(648, 10),
    RowMajorTextures = BitAt(628, 24),
    NotCacheCoherent = BitAt(916, 3),
    ProtectedSessions = BitAt(704, 14),

    // Commands
    ShortStateBases = BitAt(940, 30),
    ConstantsNeedBindingTableCommand = BitAt(840, 28),
    RenewsPixelPushConstants = BitAt(960, 6),
    ShiftsFirstPushConstants = BitAt(952, 31),
    TracksViewportExtent = BitAt(976, 6),
    FrontEndStateOnSelect = BitAt(840, 4),
    WriteFlushBeforeCompute = BitAt(840, 5),
    ScratchAtomicBeforeKernels = BitAt(804, 19),
    RegisterBracketAroundWalker = BitAt(900, 22),
    FlushAfterWalker = BitAt(944, 15),

    // Graphics pipeline states
    FlushBeforeStateBases = BitAt(844, 5),
    StallOnHeapChange = BitAt(944, 13),
    FlushBeforeGeometryShader = BitAt(896, 17),
    DomainShaderCacheOff = BitAt(844, 6),
    DummyPixelConstantRead = BitAt(956, 3),
    ConservativeCullRule = BitAt(944, 14),

    // Flushes, presents and views
    EmptyFlushFirst = BitAt(932, 21),
    FenceOnVertexFetchInvalidate = BitAt(940, 1),
    ResolvesAtPresent = BitAt(792, 3),
    SelectsMissingChannels = BitAt(792, 0),
    CutsVolumesToView = BitAt(792, 26),
    TextureCacheBypass = BitAt(928, 6),

    // Layouts: with both switches, no surface has both fast clears and lossless compression
    RestrictsCompression = BitAt(928, 2),
    CompressionFeature = BitAt(568, 31),

    RoundsTiledHeights = BitAt(916, 21),
};

// Whole words, by their offset.
enum class BlockWord : u32 {
    PlatformCode = 520,
    ProductFamily = 532,
    FirstFeatures = 568,
    SecondFeatures = 572,
    InterfaceSupport = 732,
    FirstSettings = 792,
    EngineCount = 1140,
    TensorAlignment = 1168,
    VideoRegistryPath = 1191,
    LocalMemorySize = 1203,
    ThreadsOfRow = 1513,
    ThreadCount = 1517,
    SliceCount = 1521,
    PartCount = 1525,
    ContextSaveMegabytes = 1605,
    ExecutionUnits = 1609,
    ThreadsPerUnit = 1617,
    PciAddress = 4892,
};

}  // namespace sim
