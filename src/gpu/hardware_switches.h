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

// The sizes of unified return buffer that GPUs of the family have; see urb_partition.cpp.
enum class UrbTable : u8 { A, B, C, D, E, F, G, H, I, J };

// What the front end's description of a GPU switches on and off in the driver, by name. Decoded once, after
// the application profile has written its settings into the block. The adapter owns them; whoever has a
// device reads `device.switches`.
struct HardwareSwitches {
    // The GPU and its system
    bool mapsGpuAddresses = false;       // the runtime maps allocations; else their system addresses count
    bool sharesSystemAddresses = false;  // without either, no device is made
    bool systemRoutine = false;          // and with it: context-save area, scratch buffers of pipeline states
    bool hardwareQueues = false;
    bool computeIsNotInterrupted = false;  // compute work is submitted without the flag that allows it
    bool contextAreaOff = false;           // contexts bring no memory for the state of their engine
    bool metaCommands = false;             // and with them the second compute buffer of command lists
    bool meanVarianceNormalization = false;
    bool heapsAlwaysCpuVisible = false;  // the driver clears what the processor could read
    bool isDiscrete = false;             // such GPUs have application profiles of their own
    bool needsEscape = false;            // the runtime must offer the escape callback
    bool layoutModuleEscapes = false;    // and the memory-layout module gets it
    bool performanceModules = false;

    // What the runtime is told
    u32 interfaceSupport = 0;
    bool shaderOptionsWord1 = false;
    bool shaderOptionsWord14 = false;
    bool shaderOptionsWord15 = false;
    bool swizzleFeature = false;
    bool memoryArchitectureWord2 = false;
    bool protectedSessions = false;

    // Video
    bool videoOff = false;
    bool videoGetsRegistryPath = false;

    // What the application profile asks, before it changes the settings
    bool needsNoContextNotification = false;
    bool forcesExtraFormatSupport = false;

    // Tile mappings
    bool tileUpdatesInBatches = false;  // the GPU writes the page tables, with commands of the driver's own
    bool tileUpdatesDirect = false;     // the runtime's callback changes them at once
    bool fenceOnTileUpdate = false;     // later work of the queue waits for the changed tables

    // Command streamer
    bool reloadAfterRegisterStore = false;  // a stored register is loaded back before anything else happens
    bool timestampsStall = false;           // times and occlusion counts wait for all earlier work
    bool stallBeforeComputeTimestamp = false;  // a flush of its own waits for dispatches; nothing sets it yet
    bool preambleModeBit = false;              // what the preamble makes of bit 12 of register 0x7008
    bool extendedQueueMode = false;            // another start value of register 0x7004

    // Flushes
    bool emptyFlushFirst = false;            // an empty flush precedes each that makes the GPU read anew
    bool writeFlushBeforeCompute = false;    // all writes are in memory before the compute state changes
    bool flushBeforeGeometryShader = false;  // and before geometry shaders with small entries
    bool flushBeforeStateBases = false;      // heaps change behind a flush while a compute pipeline is bound
    bool stallOnHeapChange = false;          // and dispatches end before the caches forget the old heaps
    bool fenceOnVertexFetchInvalidate = false;  // old vertices are gone only when a write behind them arrives

    // 3D state
    bool shortStateBases = false;           // 16 dwords of the command instead of 19
    bool bindingTablesByCommand = false;    // a stage takes up new constants only with its binding table
    bool renewsPixelPushConstants = false;  // every 50th of them has their room set again
    bool shiftsFirstPushConstants = false;  // the first 4 units of the room for them stay unused
    bool dummyPixelConstantRead = false;    // pixel threads without attributes and constants get one to start
    bool domainShaderExtraBit = false;      // domain shaders run without their cache
    bool tracksViewportExtent = false;  // viewports end with the depth buffer while only stencil is tested

    // Compute state
    bool frontEndStateOnSelect = false;        // changing to the compute pipeline sets its front end anew
    bool scratchAtomicAroundWalker = false;    // an atomic that nobody reads precedes new kernel descriptors
    bool registerBracketAroundWalker = false;  // a register says all ones while a walker is read
    bool flushAfterWalker = false;             // behind kernels whose threads share nothing

    // Resources and shaders
    bool dropsMultisampledClearValues = false;  // multisampled textures are made for clears to zero
    bool noFastClearWithLossless = false;       // what is compressed without loss is cleared by drawing
    bool roundsMarkedHeights = false;        // tiled surfaces that are marked for it have whole tiles of rows
    bool resolvesAtPresent = false;          // what is presented must hold plain pixels
    bool compressesPlacedResources = false;  // else memory that resources share holds plain pixels
    bool textureCacheBit = false;            // some block formats are read past the texture cache
    bool selectsMissingChannels = false;     // views say what channels read that their format lacks
    bool cutsVolumesToView = false;          // volumes that are written to are as deep as the view of them
    bool shaderInputRule = false;            // the compiler hears of conservative drawing without back faces

    // Sizes
    u32 sliceCount = 0;
    bool stageDataHalved = false;
    bool stageDataPerSlice = false;
    bool stageDataReduced = false;
    UrbTable urbTable = UrbTable::A;
    u32 pixelScratchMultiplier = 0;  // pixel threads on the whole GPU for each one that a command counts
    u64 contextSaveSize = 0;
    u64 hardwareThreads = 0;   // all that a shader's scratch memory must serve
    u32 threadLimit = 0;       // all that the GPU can run at once
    u64 workGroupThreads = 0;  // the largest work group that stays on one part of the GPU
    u64 localMemorySize = 0;
    u64 tensorAlignment = 0;
    u32 engineCount = 0;
    u32 unitCounts[4] = {};  // the GPU's configuration, in the order in which applications are told

    // All of the given bits of InterfaceSupport
    bool Supports(u32 interfaces) const { return (interfaceSupport & interfaces) == interfaces; }

    // On-chip memory for the data that shader stages hand on; `base` is the share of one slice.
    u32 StageDataSize(u32 base = 0x60000) const;
    // The share of a single geometry stage, in entries of 64 bytes.
    u32 StageDataEntries() const;
};

HardwareSwitches DecodeHardwareSwitches(const ddi::FrontEndAdapterBlock& block);

// Takes back a feature that another one rules out, before the memory-layout module sees the block.
void DropExcludedFeature(ddi::FrontEndAdapterBlock& block);

}  // namespace BRIVO
