#pragma once

#include <array>
#include <cstddef>

#include "ddi/callbacks.h"
#include "ddi/tiles.h"

// The memory-layout module, qrdskm64.dll: lays out surfaces and buffers and owns the page tables of reserved
// resources. Its objects start with a pointer to a table of operations; the operations have fixed slots and
// take the object as their first argument.

namespace siblings {

struct SkmClient;
struct SkmResourceInfo;
struct SkmTranslationTable;

// The flags that the driver uses in descriptions and records. The module defines more.
struct SkmFlags0 {
    static constexpr u32 RoundsHeightTo32 = 1u << 0;  // only on GPUs that need it
    static constexpr u32 Compression = 1u << 1;       // a compression surface, or a surface that contains one
    static constexpr u32 ClearState = 1u << 2;
    static constexpr u32 Depth = 1u << 6;
    static constexpr u32 Presentable = 1u << 7;
    static constexpr u32 Timestamps = 1u << 9;  // set together with Measurements
    static constexpr u32 HierarchicalDepth = 1u << 10;
    static constexpr u32 ClearColorInside = 1u << 12;
    static constexpr u32 AnyUse = 1u << 18;  // heaps, buffers, cross-adapter textures with Tiles64KMode2
    static constexpr u32 Overlay = 1u << 19;
    static constexpr u32 Scanout = 1u << 20;  // the display reads it
    static constexpr u32 StandardTileShape = 1u << 21;
    static constexpr u32 Measurements = 1u << 22;  // memory for the GPU's counters and timestamps
    static constexpr u32 OfResource = 1u << 23;    // not set for auxiliary surfaces with a flag of their own
    static constexpr u32 SeparateStencil = 1u << 29;
    static constexpr u32 OfDriver = 1u << 30;  // the driver's own buffers, except for Measurements

    static constexpr u32 DepthOrStencil = Depth | SeparateStencil;
    static constexpr u32 OnScreen = Presentable | Overlay;  // the module maps these itself
};

struct SkmFlags1 {
    static constexpr u32 OfResource = 1u << 2;      // set together with SkmFlags0::OfResource
    static constexpr u32 MappedByModule = 1u << 3;  // surfaces of reserved resources
    static constexpr u32 Heap = 1u << 4;
    static constexpr u32 AuxInside = 1u << 5;  // auxiliary surfaces lie in the record's own allocation
    static constexpr u32 NoDepthResolves = 1u << 30;
};

struct SkmFlags2 {
    static constexpr u32 CpuCacheable = 1u << 2;  // committed resources take it over from their heap
    static constexpr u32 SystemMemory = 1u << 5;  // uses memory that the caller provides
    static constexpr u32 Linear = 1u << 19;
    static constexpr u32 MainSurface = 1u << 21;  // or one of the driver's own buffers
    static constexpr u32 NotCpuVisible = 1u << 24;
    static constexpr u32 RefusedOnce = 1u << 25;  // a first attempt to allocate the memory has failed
    static constexpr u32 StandardSwizzle = 1u << 26;
};

struct SkmTiling {  // in `flags3`
    static constexpr u32 Block4K = 1u << 3;
    static constexpr u32 Block64K = 1u << 4;
    static constexpr u32 Stencil = 1u << 5;
    static constexpr u32 X = 1u << 6;
    static constexpr u32 Y = 1u << 7;
    static constexpr u32 Tiles64KMode1 = 1u << 8;
    static constexpr u32 Tiles64KMode2 = 1u << 9;
    static constexpr u32 Tiles64K = Tiles64KMode1 | Tiles64KMode2;
};

struct SkmFlags3 {  // the other flags in `flags3`
    static constexpr u32 UncompressedPolicy = 1u << 19;
    static constexpr u32 Placed = 1u << 22;             // in a heap; with SizeOnly: possibly in a heap
    static constexpr u32 ResidentOnRequest = 1u << 23;  // made resident when the runtime asks, else at once
    static constexpr u32 SizeOnly = 1u << 24;           // only the size is needed: the surface is not created
};

struct SkmResourceType {
    enum : u32 { None, Texture1D, Texture2D, Texture3D, TextureCube, Buffer = 6, OtherTexture2D = 25 };
    enum : u32 { ScreenImage = 8, OtherScreenImage = 11 };  // the module maps these itself
};

struct SkmSamplePattern {
    enum : u32 { None, Standard, Centered };
};

// The module's formats that define only the size of an element.
struct SkmFormatCode {
    enum : u32 { Bits8 = 325, Bits16 = 326, Bits32 = 328, Bits64 = 330, Bits128 = 332 };
};

struct SkmLayoutDescription {
    u32 resourceType;  // SkmResourceType
    u32 format;        // the module's own format codes
    u32 flags0;
    u32 flags1;
    u32 flags2;
    u32 flags3;
    u32 reserved24;
    u32 samplePattern;  // SkmSamplePattern
    u32 sampleCount;
    u32 usage;
    u32 video;
    u32 reserved44;
    u64 width;
    u32 height;
    u32 depth;
    u32 highestMip;
    u32 arraySize;
    u32 baseAlignment;
    u32 reserved76;
    u32 presentRate;
    u32 presentRateDivisor;
    u32 word88;
    u32 legacyFormat;
    u64 reserved96;
    u64 systemMemory;
    u64 systemMemorySize;
    u8 reserved120[12];
    u8 byte132;
    u8 reserved133[59];
};
static_assert(sizeof(SkmLayoutDescription) == 192);
static_assert(offsetof(SkmLayoutDescription, usage) == 36 && offsetof(SkmLayoutDescription, width) == 48 &&
              offsetof(SkmLayoutDescription, arraySize) == 68 &&
              offsetof(SkmLayoutDescription, word88) == 88 &&
              offsetof(SkmLayoutDescription, systemMemory) == 104 &&
              offsetof(SkmLayoutDescription, byte132) == 132);

// Asks where a subresource lies. SubresourcePlacement fills the outputs `arrayElement` to `yOffset`,
// PlanePlacement fills `offset` and the pitches.
struct SkmOffsetRequest {
    static constexpr u32 SubresourcePlacement = 1;
    // Returns the size in `offset`.
    static constexpr u32 StandardSwizzleSize = 4;
    // For a plane that has its own record.
    static constexpr u32 PlanePlacement = 5;
    static constexpr u32 NoCubeFace = 7;
    u32 kind;
    u32 arraySlice;
    u32 mip;
    u32 depthSlice;
    u32 cubeFace;
    // 1 luma and 2 chroma of a planar surface, else 0.
    u32 plane;
    // Out: the slice inside the addressed tile.
    u32 arrayElement;
    u32 reserved28;
    // Out: in bytes from the start of the surface.
    u64 tileOffset;  // 32
    // Out: in bytes, inside the addressed tile row.
    u32 xOffset;
    // Out: in rows.
    u32 yOffset;
    u64 reserved48[3];
    // Out, like the two pitches: in bytes.
    u64 offset;  // 72
    u64 rowPitch;
    u64 depthPitch;
};
static_assert(sizeof(SkmOffsetRequest) == 96 && offsetof(SkmOffsetRequest, tileOffset) == 32 &&
              offsetof(SkmOffsetRequest, offset) == 72);

// One piece of a surface's mapping; `cursor` belongs to the module and starts at 0.
struct SkmMappingPiece {
    u32 kind;  // always 2
    u32 cursor;
    u64 virtualOffset;     // out
    u64 allocationOffset;  // out
    u64 size;              // out
};

struct SkmResourceInfoOperations {
    void* gap0[11];
    u32 (*GetArrayPitch)(const SkmResourceInfo*);                               // 11, in rows
    void (*QuerySubresourceOffset)(const SkmResourceInfo*, SkmOffsetRequest*);  // 12
    void* gap13;
    bool (*NextMappingPiece)(const SkmResourceInfo*, SkmMappingPiece*);  // 14; true when more follow
    bool (*IsRoundedTo64K)(const SkmResourceInfo*);                      // 15
    bool (*IsRoundedTo2M)(const SkmResourceInfo*);                       // 16
    u32 (*GetMipWidth)(const SkmResourceInfo*, u32 mip);                 // 17, in texels
    u32 (*GetMipHeight)(const SkmResourceInfo*, u32 mip);                // 18
    u32 (*GetMipDepth)(const SkmResourceInfo*, u32 mip);                 // 19
    // The size in memory, which is larger if the samples of a texel lie beside or below each other.
    u32 (*GetPhysicalMipWidth)(const SkmResourceInfo*, u32 mip);                 // 20
    u32 (*GetPhysicalMipHeight)(const SkmResourceInfo*, u32 mip);                // 21
    void (*GetMipPacking)(const SkmResourceInfo*, u32* packedMips, u32* tiles);  // 22
};
static_assert(offsetof(SkmResourceInfoOperations, GetArrayPitch) == 11 * 8 &&
              offsetof(SkmResourceInfoOperations, NextMappingPiece) == 14 * 8 &&
              offsetof(SkmResourceInfoOperations, IsRoundedTo2M) == 16 * 8);

struct SkmFormat {
    u32 surfaceFormat;  // the GPU's code
    u32 bitsPerElement;
    u8 reserved8[7];
    u8 verticalDivisor;    // 15: the height of a block, by which alignments are divided
    u8 horizontalDivisor;  // 16
    u8 reserved17[3];
};
static_assert(sizeof(SkmFormat) == 20);

struct SkmFeatures {  // bits of SkmContext::features
    static constexpr u32 SampleLayoutA = 1u << 7;
    static constexpr u32 SampleLayoutB = 1u << 8;
    static constexpr u32 RestrictedAuxiliaries = 1u << 9;  // compression needs SkmFlags0::StandardTileShape
    static constexpr u32 MultisampleState = 1u << 10;
};

struct SkmFormatTable {
    u8 reserved[0x1820];
    SkmFormat formats[512];
};

struct SkmCachePolicy;

struct SkmCachePolicyOperations {
    void* gap0[4];
    u32 (*GetIndex)(const SkmCachePolicy*, u32, u32 usage);  // 4
};

struct SkmCachePolicy {
    const SkmCachePolicyOperations* operations;
};

// What the module knows about all surfaces of an adapter.
struct SkmContext {
    u64 reserved0;
    const SkmFormatTable* formats;
    u8 reserved16[0x40];
    u32 features;     // 0x50
    u32 nodeOrdinal;  // of the GPU in a linked adapter
    u8 reserved88[0x4800 - 0x58];
    const SkmCachePolicy* cachePolicy;  // 0x4800
};
static_assert(offsetof(SkmContext, features) == 0x50 && offsetof(SkmContext, cachePolicy) == 0x4800);

struct SkmResourceInfo {
    const SkmResourceInfoOperations* operations;
    u64 reserved8;
    u32 resourceType;    // 16
    u32 format;          // 20
    u32 bitsPerElement;  // 24
    u32 flags0;          // 28
    u32 flags1;          // 32
    u32 flags2;          // 36
    u32 flags3;          // 40
    u32 reserved44;
    u64 width;       // 48
    u32 height;      // 56
    u32 depth;       // 60
    u32 highestMip;  // 64
    u32 arraySize;   // 68
    u32 reserved72;
    u32 usage;  // 76
    // Not 0 for protected content.
    u32 video;          // 80
    u32 samplePattern;  // 84
    u32 sampleCount;    // 88
    u32 reserved92;
    u32 alignment;  // 96
    // In texels.
    u32 horizontalAlignment;  // 100
    u32 verticalAlignment;    // 104
    // 64 KiB, 2 MiB, or 0 when sizes are not rounded.
    u32 sizeUnit;  // 108
    // 15 when no mips share a tile.
    u32 mipTailStart;  // 112
    u8 reserved116[148];
    // In bytes.
    u64 pitch;  // 264
    u64 reserved272;
    u64 mainSize;  // 280
    u8 reserved288[24];
    // Where the second plane of a planar surface starts.
    u64 planeOffset;  // 312
    u8 reserved320[184];
    i32 tileMode;  // 504
    u8 reserved508[168];
    u32 flags676;
    u8 reserved680[96];
    // With SkmFlags1::AuxInside: the array pitch of the auxiliary surface, in rows.
    u32 auxArrayPitch;  // 776
    u8 reserved780[132];
    // With SkmFlags1::AuxInside: the pitch of the auxiliary surface, in bytes.
    u64 auxPitch;  // 912
    u64 reserved920;
    u64 firstAuxSize;  // 928
    u64 auxStateSize;  // 936
    u64 colorAuxSize;  // 944
    u64 reserved952;
    // As `auxArrayPitch`, for planar formats.
    u32 planarAuxArrayPitch;  // 960
    u8 reserved964[188];
    i32 auxTileMode;  // 1152
    u8 reserved1156[156];
    u32 hasMultisampleControl;  // 1312
    u8 reserved1316[260];
    u64 secondAuxSize;  // 1576
    u8 reserved1584[400];
    u64 systemMemory;  // 1984
    u8 reserved1992[32];
    const SkmContext* context;  // 2024
    u64 reserved2032[2];
    SkmClient* client;  // 2048
    u64 reserved2056;
    // Copied from a heap's record to its resource's and back, see `SizedAsHeap`.
    u64 heapWord;  // 2064
    u8 reserved2072[40];
    u32 presentSource;  // 2112
    u32 reserved2116;
    u64 mappedAddress;  // 2120
    u8 reserved2128[64];
};
static_assert(sizeof(SkmResourceInfo) == 2192);
static_assert(offsetof(SkmResourceInfo, width) == 48 && offsetof(SkmResourceInfo, samplePattern) == 84 &&
              offsetof(SkmResourceInfo, alignment) == 96 && offsetof(SkmResourceInfo, mipTailStart) == 112 &&
              offsetof(SkmResourceInfo, pitch) == 264 && offsetof(SkmResourceInfo, planeOffset) == 312 &&
              offsetof(SkmResourceInfo, tileMode) == 504 && offsetof(SkmResourceInfo, flags676) == 676 &&
              offsetof(SkmResourceInfo, auxArrayPitch) == 776 && offsetof(SkmResourceInfo, auxPitch) == 912 &&
              offsetof(SkmResourceInfo, firstAuxSize) == 928 &&
              offsetof(SkmResourceInfo, planarAuxArrayPitch) == 960 &&
              offsetof(SkmResourceInfo, auxTileMode) == 1152 &&
              offsetof(SkmResourceInfo, hasMultisampleControl) == 1312 &&
              offsetof(SkmResourceInfo, secondAuxSize) == 1576 &&
              offsetof(SkmResourceInfo, systemMemory) == 1984 && offsetof(SkmResourceInfo, context) == 2024 &&
              offsetof(SkmResourceInfo, client) == 2048 && offsetof(SkmResourceInfo, heapWord) == 2064 &&
              offsetof(SkmResourceInfo, presentSource) == 2112 &&
              offsetof(SkmResourceInfo, mappedAddress) == 2120);

struct SkmPlatformRecord {
    i32 platformCode;
    u32 reserved4[2];
    i32 productFamily;  // 12
    u8 reserved16[0xA60 - 16];
    struct {
        u32 rowUnit;  // bytes of pitch in one tile; 0 for linear surfaces
        u32 reserved[7];
    } tileModes[300];  // 0xA60
    u8 reserved12256[0x3740 - 0xA60 - 300 * 32];
    u32 gpuAddressCaps;  // 14144
    u32 reserved14148;
    u8 pitchFactor;  // 0x3748
    u8 reserved[7];
};
static_assert(offsetof(SkmPlatformRecord, tileModes) == 0xA60 &&
              offsetof(SkmPlatformRecord, gpuAddressCaps) == 14144 &&
              offsetof(SkmPlatformRecord, pitchFactor) == 0x3748);

// The front end's feature table.
struct SkmFeatureTable {
    u8 reserved0[0x38];
    u8 tiling;  // bit 7: the newer tiling scheme
    u8 reserved57[0x50 - 0x39];
    u32 addresses;  // 0x50, bit 19: GPU addresses have 57 significant bits
    u8 reserved84[224 - 0x54];
};
static_assert(sizeof(SkmFeatureTable) == 224 && offsetof(SkmFeatureTable, addresses) == 0x50);

// What the module gets when a device is created: the runtime's callbacks and, in SkmBindDescription, the
// windows of the GPU's address space.
struct SkmDeviceBinding {
    u64 runtimeAdapter;
    u64 runtimeDevice;
    u64 reserved16[3];
    u32 pagingQueue;
    u32 pagingFence;
    decltype(ddi::KernelCallbacks::Allocate) Allocate;  // 48
    decltype(ddi::KernelCallbacks::Deallocate) Deallocate;
    decltype(ddi::KernelCallbacks::MapGpuAddress) MapGpuAddress;
    decltype(ddi::KernelCallbacks::FreeGpuAddress) FreeGpuAddress;
    decltype(ddi::KernelCallbacks::MakeResident) MakeResident;
    decltype(ddi::KernelCallbacks::Evict) Evict;
    decltype(ddi::KernelCallbacks::ReserveGpuAddress) ReserveGpuAddress;
    decltype(ddi::KernelCallbacks::UpdateGpuAddress) UpdateGpuAddress;
    decltype(ddi::KernelCallbacks::WaitFromCpu) WaitFromCpu;
    decltype(ddi::KernelCallbacks::Lock) Lock;
    decltype(ddi::KernelCallbacks::Unlock) Unlock;
    decltype(ddi::KernelCallbacks::Escape) Escape;  // 136
    u64 runtimeDevice2;
    decltype(ddi::CoreLayerCallbacks::Allocate) Allocate2;  // from interface 20 on, else null
    decltype(ddi::CoreLayerCallbacks::Deallocate) Deallocate2;
    u64 reserved168[6];
};
static_assert(sizeof(SkmDeviceBinding) == 216 && offsetof(SkmDeviceBinding, runtimeDevice2) == 144);

struct [[gnu::packed]] SkmBindDescription {
    const SkmDeviceBinding* binding;
    const void* addressSpace;  // the windows; the module fills them or sets another pointer
    u8 zero;
    u8 bindingBytes[3];
};

// With these callbacks the module writes GPU commands into the internal batch of a queue.
struct SkmQueueCallbacks {
    u32 (*Prolog)(void* queue);
    u32 (*WriteDwords)(void* queue, u32 count, u64 address, const u32* data);
    u32 (*WriteQword)(void* queue, u64 address, u64 value);
    u32 (*WriteQword2)(void* queue, u64 address, u64 value);
    u32 (*Epilog)(void* queue);
    u32 (*CopyMemory)(void* queue, u64 destination, u64 source);
    u32 (*WriteRegisters)(void* queue, u64 value, u64 registers);
};

struct SkmResidencyNotification {
    static constexpr u32 WillMakeResident = 0;
    static constexpr u32 MakingResident = 1;
    static constexpr u32 WillEvict = 2;
    static constexpr u32 Evicting = 3;
    u32 kind;
    u32 reserved4;
    u32 count;
    u32 reserved12;
    SkmResourceInfo* const* layouts;
    u64 pagingQueue;
};

// The driver passes this to the module when it requests a mapping, and gets it back with each
// SkmMappingOperation. Both pointers are null if the request does not come from a queue.
struct SkmBatchContext {
    void* queue;
    void* batch;
    u32 batchFence;  // of the queue's open internal batch, or 0
    u64 batchFenceValue;
};

// These two are the runtime's own records.
using SkmReserveRangeRequest = ddi::ReserveGpuAddressArguments;
using SkmTileUpdate = ddi::GpuAddressOperation;

struct SkmMapPagesRequest {
    u64 address;
    u32 allocation;
    u64 offsetInPages;
    u64 sizeInPages;
    u64 protection;
    u64 pagingFenceValue;  // of the reservation
    u64 tag;
};

struct SkmReleaseRangeRequest {
    u64 address;
    u64 size;
    u64 zero;
};

// Updates of page tables. This is the runtime's UpdateGpuAddressArguments, with `driverProtections` in one of
// its reserved places. The updates are carried out when `fence` has reached `fenceValue`; then the fence gets
// the next value.
struct SkmTileBatch {
    u64 context;
    u32 fence;
    u32 count;
    const SkmTileUpdate* updates;
    u32 reserved24;
    const u64* driverProtections;
    u64 fenceValue;  // 0: nothing is waited for or signalled
    u32 flags;
};
static_assert(sizeof(SkmTileBatch) == sizeof(ddi::UpdateGpuAddressArguments) &&
              offsetof(SkmTileBatch, driverProtections) == 32 && offsetof(SkmTileBatch, fenceValue) == 40);

struct SkmTranslationTableOperations {
    void* gap0;
    bool (*HasInitialWork)(SkmTranslationTable*);   // 1
    void (*Flush)(SkmTranslationTable*, u64, u64);  // 2
    void* gap3;
    void (*WriteInitialWork)(SkmTranslationTable*, void* queue, u64);                               // 4
    HRESULT (*ReserveRange)(SkmTranslationTable*, SkmBatchContext*, SkmReserveRangeRequest*, u32);  // 5
    HRESULT (*MapPages)(SkmTranslationTable*, const SkmMapPagesRequest*, u32);                      // 6
    HRESULT (*UpdateTiles)(SkmTranslationTable*, const u64* tags, const SkmTileBatch*, u64);        // 7
    HRESULT (*ReleaseRange)(SkmTranslationTable*, const SkmReleaseRangeRequest*, u32);              // 8
};

struct SkmTranslationTable {
    const SkmTranslationTableOperations* operations;
};

// One step of a mapping that the module asks its caller to carry out.
struct SkmMappingOperation {
    static constexpr u32 Version = 2;
    static constexpr u32 Code = 19;
    enum Kind : u32 { ReserveRange, ReleaseRange, MapPages, UnmapPages, CopyPages };

    u64 reserved0;
    u32 version;
    u32 reserved12;
    u32 code;
    u32 reserved20;
    u32 kind;  // 24
    u32 reserved28;
    SkmBatchContext* context;  // 32
    union {
        struct {
            SkmResourceInfo* layout;  // its mappedAddress is written or read
        } range;                      // ReserveRange, ReleaseRange
        struct {
            u64 allocation;
            u64 allocationOffset;
            u64 rangeAddress;
            u64 rangeSize;
            u64 rangeOffset;
            u64 size;
            u32 list;
            u64 driverProtection;
        } map;
        struct {
            u64 reserved40;
            u64 address;
            u64 size;
            u32 list;
        } unmap;
        struct {
            u64 source;
            u64 size;
            u64 destination;
            u32 list;
        } copy;
    };

    bool IsWellFormed() const { return version == Version && code == Code; }
    bool ChangesPages() const { return kind == MapPages || kind == UnmapPages || kind == CopyPages; }
};
static_assert(sizeof(SkmMappingOperation) == 104 && offsetof(SkmMappingOperation, code) == 16 &&
              offsetof(SkmMappingOperation, context) == 32 && offsetof(SkmMappingOperation, map.list) == 88 &&
              offsetof(SkmMappingOperation, unmap.list) == 64 &&
              offsetof(SkmMappingOperation, copy.list) == 64);

using SkmMappingCallback = HRESULT(void* device, SkmMappingOperation*);

// Tiles of a reserved resource that get pages of a heap, no pages, or the pages of other tiles.
struct SkmTileRequest {
    SkmResourceInfo* destination;
    const SkmResourceInfo* source;  // of a copy, else null
    u32 regionCount;
    const ddi::TileCoordinate* starts;  // null: one region from the first tile on
    const ddi::TileCoordinate* sourceStarts;
    const ddi::TileRegionSize* sizes;  // null: one tile each, or all tiles when there are no starts
    u32 heapAllocation;
    const SkmResourceInfo* heap;
    bool heapIsPlaceholder;  // the application gave no heap: `heap` is a stand-in, and no tile gets its pages
    bool heapHasNoLayout;    // the heap is not GPU memory, so `heap` is null
    u32 rangeCount;
    const u32* rangeFlags;       // ddi::TileRangeFlags; null: none
    const u32* rangeOffsets;     // in tiles of the heap
    const u32* rangeTileCounts;  // null: the only range takes all tiles
    u32 flags;
};

using UpdateTileMappingsEntry = HRESULT(SkmClient*, u64 runtimeAdapter, void* device, const SkmTileRequest*,
                                        u32 one, SkmBatchContext*, const void* queueCallbacks,
                                        SkmMappingCallback*, const void* zero, u64, u64);

// Asks the module to map a presentable surface. The second address is that of a separate stencil.
struct SkmMapRequest {
    u32 pagingQueue;
    u64 base;
    u64 minimum;
    u64 maximum;
    u32 allocation;
    u64 offsetInPages;
    u64 sizeInPages;
    u64 protection;
    u64 driverProtection;
    u64 addresses[2];      // out
    u64 pagingFenceValue;  // out
};

struct SkmUnmapRequest {
    u64 zero;
    u64 address;
    u64 size;
};

struct SkmClientOperations {
    void* gap0[2];
    const SkmFeatureTable* (*GetAddressFeatures)(SkmClient*);  // 2
    // These two write the value to `out`, and return `out`.
    const u32* (*GetUsageMemoryObjectControl)(SkmClient*, u32* out, const SkmResourceInfo*, u32 usage);  // 3
    const u32* (*GetLayoutMemoryObjectControl)(SkmClient*, u32* out, const SkmResourceInfo*);            // 4
    void* gap5[11];
    const SkmPlatformRecord* (*GetPlatform)(SkmClient*);  // 16
    const SkmFeatureTable* (*GetFeatures)(SkmClient*);    // 17
    void* gap18;
    bool (*IsPlanarFormat)(SkmClient*, u32 format);  // 19
    bool (*IsBlockFormat)(SkmClient*, u32 format);   // 20
    // Returns the GPU's code for the format.
    u32 (*GetSurfaceFormat)(SkmClient*, u32 format);                             // 21
    bool (*QueryFeatureFlag)(SkmClient*, u32 kind, u32 index, const u32* word);  // 22
    void* gap23[7];
    // Returns null if it fails.
    SkmResourceInfo* (*CreateLayout)(SkmClient*, const SkmLayoutDescription*);          // 30
    SkmResourceInfo* (*OpenLayout)(SkmClient*, const void* privateData, void* device);  // 31
    void* gap32[2];
    void (*DestroyLayout)(SkmClient*, SkmResourceInfo*);  // 34
    void* gap35[2];
    SkmTranslationTable* (*CreateTranslationTable)(SkmClient*, const SkmQueueCallbacks*, u32 flags);  // 37
    void* gap38[2];
    // The table may be null.
    void (*DestroyTranslationTable)(SkmClient*, SkmTranslationTable*);  // 40
    void* gap41;
    HRESULT (*MapGpuAddress)(SkmClient*, SkmMapRequest*, u32 count, SkmResourceInfo* const* layouts);  // 42
    void* gap43;
    HRESULT(*UnmapGpuAddress)
    (SkmClient*, const SkmUnmapRequest*, u32 count, SkmResourceInfo* const* layouts);  // 44
    void* gap45[7];
    void (*BindDevice)(SkmClient*, SkmBindDescription*);  // 52
    void* gap53[23];
    bool (*BindEscape)(SkmClient*, u64 runtimeAdapter, u64 runtimeDevice,
                       decltype(ddi::KernelCallbacks::Escape), u64, bool, bool, bool, u64, u64);  // 76
    void* gap77[12];
    void (*DescribeSwizzle)(SkmClient*, const u32 masks[4], u32, void* output104);   // 89
    void (*DescribeSwizzle2)(SkmClient*, const u32 masks[4], u32, void* output232);  // 90
    void* gap91[6];
    bool (*MapReserved)(SkmClient*, u64 runtimeAdapter, void* device, SkmTileRequest*, SkmBatchContext*,
                        SkmResourceInfo*, SkmMappingCallback*, u64);  // 97
    bool (*UnmapReserved)(SkmClient*, u64 runtimeAdapter, void* device, SkmTileRequest*, SkmBatchContext*,
                          SkmResourceInfo*, SkmMappingCallback*, u64);  // 98
    void* gap99[2];
    UpdateTileMappingsEntry* UpdateTileMappings;                           // 101
    u64 (*GetMappingSize)(SkmClient*, const SkmResourceInfo*, u32);        // 102
    void (*NotifyResidency)(SkmClient*, const SkmResidencyNotification*);  // 103
};
static_assert(offsetof(SkmClientOperations, GetPlatform) == 16 * 8 &&
              offsetof(SkmClientOperations, CreateLayout) == 30 * 8 &&
              offsetof(SkmClientOperations, DestroyTranslationTable) == 40 * 8 &&
              offsetof(SkmClientOperations, BindDevice) == 52 * 8 &&
              offsetof(SkmClientOperations, BindEscape) == 76 * 8 &&
              offsetof(SkmClientOperations, DescribeSwizzle) == 89 * 8 &&
              offsetof(SkmClientOperations, MapReserved) == 97 * 8 &&
              offsetof(SkmClientOperations, GetMappingSize) == 102 * 8);

struct SkmClient {
    const SkmClientOperations* operations;
};

struct [[gnu::packed]] InitializeSkmArguments {
    u8 platform[48];
    const void* features;
    const void* settings;
    const void* hardware;
    u32 pciAddress;
    u8 reserved[12];
    const void* driverKey;
    u32 version;
};
static_assert(sizeof(InitializeSkmArguments) == 100);

using InitializeSkmEntry = HRESULT(const InitializeSkmArguments*, SkmClient** client);
using SkmAdapterDestroyEntry = void(SkmClient** client);

}  // namespace siblings
