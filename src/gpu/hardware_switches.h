#pragma once

#include "ddi/front_end_block.h"

namespace BRIVO {

// The interface versions that an adapter offers.
struct InterfaceSupport {
    static constexpr u32 Interface20 = 0x20;
    static constexpr u32 Interface30 = 0x40;
    static constexpr u32 Interface40 = 0x80;
    static constexpr u32 Interface50 = 0x100;
    static constexpr u32 Interface60 = 0x200;
    static constexpr u32 Interface70 = 0x400;
    static constexpr u32 Interface80 = 0x800;
    static constexpr u32 Interface80Build4 = 0x3000;
    static constexpr u32 Interface80Build92 = 0x4000;
};

// The configurations of the unified return buffer in this family of GPUs; see urb_partition.cpp.
enum class UrbTable : u8 { A, B, C, D, E, F, G, H, I, J };

// The settings that the driver takes from the front end's description of a GPU, after the application profile
// has changed that. The adapter owns them; with a device, read `device.switches`.
struct HardwareSwitches {
    // The GPU and its system
    bool mapsGpuAddresses = false;  // the runtime maps allocations; else the GPU uses the process's addresses
    bool sharesSystemAddresses = false;  // a device needs this or `mapsGpuAddresses`
    bool systemRoutine = false;  // kernels can be preempted; each queue has a context-save area for that
    bool hardwareQueues = false;
    bool computeIsNotInterrupted = false;  // compute work is submitted without the flag `Interruptible`
    bool contextAreaOff = false;           // contexts are created without `ContextPrivateData::engineArea`
    bool metaCommands = false;
    bool meanVarianceNormalization = false;
    bool heapsAlwaysCpuVisible = false;  // then the driver clears new auxiliary surfaces itself
    bool isDiscrete = false;             // such GPUs have application profiles of their own
    bool needsEscape = false;            // the runtime must offer the escape callback
    bool layoutModuleEscapes = false;    // if `needsEscape`, the memory-layout module's BindEscape is called
    bool performanceModules = false;

    // What is reported to the runtime
    u32 interfaceSupport = 0;
    bool doubleOps = false;
    bool waveMma = false;  // waves can multiply matrices
    bool atomicInt64OnDescriptorHeapResource = false;
    bool rowMajorTextures = false;
    bool cacheCoherent = false;
    bool protectedSessions = false;

    // Video
    bool videoOff = false;
    bool videoGetsRegistryPath = false;

    // Read by the application profile, before it changes the settings
    bool needsNoContextNotification = false;
    bool forcesExtraFormatSupport = false;

    // Tile mappings
    bool tileUpdatesInBatches = false;  // the GPU writes the page tables, by commands in the queue's batch
    bool tileUpdatesDirect = false;     // the escape callback changes the page tables at once
    bool fenceOnTileUpdate = false;     // later work of the queue waits for the changed page tables

    // Command streamer
    bool reloadAfterRegisterStore = false;     // the value of a stored register is loaded back at once
    bool timestampsStall = false;              // times and occlusion counts wait for all earlier work
    bool stallBeforeComputeTimestamp = false;  // a separate flush waits for dispatches; nothing sets it yet
    bool preambleModeBit = false;              // the preamble sets bit 12 of Register::PreambleMode
    bool extendedQueueMode = false;            // another start value of Register::QueueMode

    // Flushes
    bool emptyFlushFirst = false;            // flushes that invalidate read caches need an empty one first
    bool writeFlushBeforeCompute = false;    // all writes are flushed before the compute state changes
    bool flushBeforeGeometryShader = false;  // a flush precedes CmdGeometryShader if its entries are small
    bool flushBeforeStateBases = false;      // with a compute pipeline, a flush precedes new descriptor heaps
    bool stallOnHeapChange = false;          // new descriptor heaps wait for earlier dispatches
    bool fenceOnVertexFetchInvalidate = false;  // the flush that invalidates vertices must also write data

    // 3D state
    bool shortStateBases = false;  // CmdStateBases has 16 dwords instead of 19
    // A stage uses new constants only after a command that sets its binding table.
    bool constantsNeedBindingTableCommand = false;
    bool renewsPixelPushConstants = false;  // repeats CmdPushConstantSpace every 50 pixel CmdConstants
    bool shiftsFirstPushConstants = false;  // the space for push constants starts at 4 KiB, not at 0
    bool dummyPixelConstantRead = false;    // pixel shaders without other inputs get a dummy constant
    bool domainShaderCacheOff = false;      // domain shaders run without their cache
    bool tracksViewportExtent = false;  // if only stencil is tested, viewports are cut to the depth buffer

    // Compute state
    bool frontEndStateOnSelect = false;        // selecting the compute pipeline also sets its front-end state
    bool scratchAtomicBeforeKernels = false;   // a dummy atomic precedes new kernel descriptors
    bool registerBracketAroundWalker = false;  // a register holds all ones while a walker is read
    bool flushAfterWalker = false;             // a flush follows kernels without local memory and barriers

    // Resources and shaders
    bool dropsMultisampledClearValues = false;  // multisampled textures ignore a given clear value
    bool noFastClearWithLossless = false;       // with lossless compression, clears write every pixel
    bool roundsTiledHeights = false;            // obeys SkmFlags0::RoundsHeightTo32
    bool resolvesAtPresent = false;             // images are resolved before they are presented
    bool compressesPlacedResources = false;     // resources that are placed in a heap can be compressed
    bool textureCacheBypass = false;            // some block formats bypass the texture cache
    bool selectsMissingChannels = false;        // views set the defaults of channels that their format lacks
    bool cutsVolumesToView = false;             // in writable views of mip 0, volumes are as deep as the view
    bool conservativeCullRule = false;          // see CompileSettings::hasConservativeCullRule

    // Sizes
    u32 sliceCount = 0;
    bool stageDataHalved = false;
    bool stageDataPerSlice = false;
    bool stageDataReduced = false;
    UrbTable urbTable = UrbTable::A;
    u32 pixelScratchMultiplier = 0;  // parts of the GPU, each with CmdPixelShader::Threads; 0: unknown
    u64 contextSaveSize = 0;
    u64 threadUnits = 0;       // parts of the GPU, each with scratch memory for 7 threads
    u32 threadLimit = 0;       // how many threads the GPU can run at once
    u64 workGroupThreads = 0;  // the largest work group that stays on one part of the GPU
    u64 localMemorySize = 0;
    u64 tensorAlignment = 0;
    u32 engineCount = 0;
    u32 unitCounts[4] = {};  // the GPU's configuration, in the order in which it is reported to applications

    // Whether all of the given bits of InterfaceSupport are set.
    bool Supports(u32 interfaces) const { return (interfaceSupport & interfaces) == interfaces; }

    // The on-chip memory for the data that shader stages pass on; `base` is the share of one slice.
    u32 StageDataSize(u32 base = 0x60000) const;
    // The vertex stage's share of the on-chip memory in built-in draws, in entries of 64 bytes.
    u32 StageDataEntries() const;
};

HardwareSwitches DecodeHardwareSwitches(const ddi::FrontEndAdapterBlock& block);

// Clears a feature that another one excludes, before the memory-layout module gets the block.
void DropExcludedFeature(ddi::FrontEndAdapterBlock& block);

}  // namespace BRIVO
