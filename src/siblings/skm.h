#pragma once

#include <array>
#include <cstddef>

#include "base/failure.h"

// The memory-layout module, qrdskm64.dll: lays out surfaces and buffers and owns the page tables of reserved
// resources. Its objects start with a pointer to a table of operations; the operations stand at fixed slots
// and take the object first.

namespace siblings {

struct SkmResourceInfo;
struct SkmTranslationTable;

struct SkmLayoutDescription {
    u32 resourceType;  // 1 to 3 dimensions, 6 a buffer
    u32 format;        // the module's own format codes
    u32 flags0;
    u32 flags1;
    u32 flags2;
    u32 flags3;
    u32 reserved24;
    u32 samplePattern;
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

// The module's request for a place inside a record.
struct SkmOffsetRequest {
    static constexpr u32 SubresourcePlacement = 1;
    static constexpr u32 StandardSwizzleSize = 4;
    static constexpr u32 PlanePlacement = 5;
    u32 kind;
    u32 words[17];
    u64 offset;  // 72
    u64 reserved80[2];
};
static_assert(sizeof(SkmOffsetRequest) == 96 && offsetof(SkmOffsetRequest, offset) == 72);

struct SkmResourceInfoOperations {
    void* gap0[11];
    u32 (*GetArrayPitch)(const SkmResourceInfo*);                      // 11, in rows
    void (*RequestOffset)(const SkmResourceInfo*, SkmOffsetRequest*);  // 12
    void* gap13;
    bool (*NextMappingPiece)(const SkmResourceInfo*, void* piece);  // 14
    bool (*IsRoundedTo64K)(const SkmResourceInfo*);                 // 15
    bool (*IsRoundedTo2M)(const SkmResourceInfo*);                  // 16
};

struct SkmClient;

struct SkmCachePolicy;

struct SkmCachePolicyOperations {
    void* gap0[4];
    u32 (*GetIndex)(const SkmCachePolicy*, u32, u32 usage);  // 4
};

struct SkmCachePolicy {
    const SkmCachePolicyOperations* operations;
};

// What the module knows of all surfaces of an adapter.
struct SkmContext {
    u64 reserved0;
    const u8* formats;  // 20 bytes for each format code; see SkmFormatAlignmentOffset
    u8 reserved16[0x40];
    u32 features;  // 0x50
    u8 reserved84[0x4800 - 0x54];
    const SkmCachePolicy* cachePolicy;  // 0x4800
};
static_assert(offsetof(SkmContext, features) == 0x50 && offsetof(SkmContext, cachePolicy) == 0x4800);

struct [[gnu::packed]] SkmResourceInfo {
    const SkmResourceInfoOperations* operations;
    u8 gap8[12];
    u32 format;             // 20
    u32 bitsPerElement;     // 24
    u32 flags0;             // 28
    u32 flags1;             // 32
    u32 flags2;             // 36
    u32 flags3;             // 40: tiling
    u8 gap44[4];            //
    u32 resourceType;       // 48
    u32 word52;             //
    u32 width;              // 56
    u32 height;             // 60
    u32 highestMip;         // 64
    u32 arraySize;          // 68
    u32 word72;             //
    u32 usage;              // 76
    u8 gap80[4];            //
    u32 depth;              // 84
    u32 sampleCount;        // 88
    u8 gap92[4];            //
    u32 alignment;          // 96
    u32 horizontalAlign;    // 100
    u32 verticalAlign;      // 104
    u8 gap108[156];         //
    u64 pitch;              // 264, in bytes
    u8 gap272[8];           //
    u64 mainSize;           // 280
    u8 gap288[216];         //
    i32 tileMode;           // 504
    u8 gap508[168];         //
    u32 flags676;           // 676
    u8 gap680[96];          //
    u32 rowPitch;           // 776
    u8 gap780[132];         //
    u64 arrayPitch;         // 912
    u8 gap920[8];           //
    u64 firstAuxSize;       // 928
    u64 auxStateSize;       // 936
    u64 colourAuxSize;      // 944
    u8 gap952[8];           //
    u32 planarRowPitch;     // 960
    u8 gap964[188];         //
    i32 unifiedTileMode;    // 1152
    u8 gap1156[156];        //
    u32 hasMultisampleAux;  // 1312
    u8 gap1316[260];        //
    u64 secondAuxSize;      // 1576
    u8 gap1584[400];        //
    u64 systemMemory;       // 1984
    u8 gap1992[32];         //
    SkmContext* context;    // 2024
    u8 gap2032[16];         //
    SkmClient* client;      // 2048
    u8 gap2056[56];         //
    u32 presentSource;      // 2112
    u8 gap2116[4];          //
    u64 mappedAddress;      // 2120
    u8 gap2128[64];
};
static_assert(sizeof(SkmResourceInfo) == 2192);
static_assert(offsetof(SkmResourceInfo, alignment) == 96 && offsetof(SkmResourceInfo, pitch) == 264 &&
              offsetof(SkmResourceInfo, tileMode) == 504 && offsetof(SkmResourceInfo, rowPitch) == 776 &&
              offsetof(SkmResourceInfo, arrayPitch) == 912 &&
              offsetof(SkmResourceInfo, planarRowPitch) == 960 &&
              offsetof(SkmResourceInfo, unifiedTileMode) == 1152 &&
              offsetof(SkmResourceInfo, hasMultisampleAux) == 1312 &&
              offsetof(SkmResourceInfo, secondAuxSize) == 1576 &&
              offsetof(SkmResourceInfo, systemMemory) == 1984 && offsetof(SkmResourceInfo, context) == 2024 &&
              offsetof(SkmResourceInfo, client) == 2048 && offsetof(SkmResourceInfo, mappedAddress) == 2120);

struct SkmPlatformRecord {
    i32 productFamily;
    u32 reserved4[2];
    i32 coreFamily;  // 12
    u8 reserved16[0xA60 - 16];
    struct {
        u32 rowUnit;
        u32 reserved[7];
    } tileModes[300];  // 0xA60
    u8 reserved12256[0x3740 - 0xA60 - 300 * 32];
    u32 answer1009;  // 14144
    u32 reserved14148;
    u8 pitchFactor;  // 0x3748
    u8 reserved[7];
};
static_assert(offsetof(SkmPlatformRecord, tileModes) == 0xA60 &&
              offsetof(SkmPlatformRecord, answer1009) == 14144 &&
              offsetof(SkmPlatformRecord, pitchFactor) == 0x3748);

struct SkmAddressRecord {
    u8 reserved[0x50];
    u32 flags;  // bit 19: GPU addresses have 57 significant bits
};

struct SkmFeatureRecord {
    u8 reserved[0x38];
    u8 tiling;  // bit 7: the newer tiling scheme
};

// Handed over when a device is created: the runtime's callbacks and the address-space area that the module
// fills.
struct SkmDeviceBinding {
    u64 runtimeAdapter;
    u64 runtimeDevice;
    u64 reserved16[3];
    u32 pagingQueue;
    u32 pagingFence;
    const void* kernelCallbacks[12];
    u64 runtimeDevice2;
    const void* allocate;
    const void* deallocate;
    u64 reserved168[6];
};
static_assert(sizeof(SkmDeviceBinding) == 216 && offsetof(SkmDeviceBinding, runtimeDevice2) == 144);

struct [[gnu::packed]] SkmBindDescription {
    const SkmDeviceBinding* binding;
    const void* addressSpace;  // in and out
    u8 zero;
    u8 bindingBytes[3];
};

// Through these the module writes GPU commands into a queue's own batch.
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

struct SkmTranslationTableOperations {
    void* gap0;
    bool (*HasInitialWork)(SkmTranslationTable*);                                           // 1
    void (*Flush)(SkmTranslationTable*, u64, u64);                                          // 2
    void* gap3;                                                                             //
    void (*WriteInitialWork)(SkmTranslationTable*, void* queue, u64);                       // 4
    HRESULT (*ReserveRange)(SkmTranslationTable*, void* context, void* request, u32);       // 5
    HRESULT (*MapPages)(SkmTranslationTable*, void* request);                               // 6
    HRESULT (*UpdateTiles)(SkmTranslationTable*, const u64* tags, const void* batch, u64);  // 7
    HRESULT (*ReleaseRange)(SkmTranslationTable*, const void* request);                     // 8
};

struct SkmTranslationTable {
    const SkmTranslationTableOperations* operations;
};

using UpdateTileMappingsEntry = HRESULT(SkmClient*, u64 runtimeAdapter, void* device, void* request, u32,
                                        void* batchContext, const void* block0, const void* callback,
                                        const void* block1, u64, u64);

struct SkmClientOperations {
    void* gap0[2];
    const SkmAddressRecord* (*GetAddressRecord)(SkmClient*);                    // 2
    const u32* (*GetCacheControl)(SkmClient*, u32* out, u32, u32 usage);        // 3
    void* gap4[12];                                                             //
    const SkmPlatformRecord* (*GetPlatform)(SkmClient*);                        // 16
    const SkmFeatureRecord* (*GetFeatures)(SkmClient*);                         // 17
    void* gap18;                                                                //
    bool (*IsPlanar)(SkmClient*, u32 format);                                   // 19
    void* gap20[10];                                                            //
    SkmResourceInfo* (*CreateLayout)(SkmClient*, const SkmLayoutDescription*);  // 30; null when it cannot
    SkmResourceInfo* (*OpenLayout)(SkmClient*, const void* privateData, void* device);                // 31
    void* gap32[2];                                                                                   //
    void (*DestroyLayout)(SkmClient*, SkmResourceInfo*);                                              // 34
    void* gap35[2];                                                                                   //
    SkmTranslationTable* (*CreateTranslationTable)(SkmClient*, const SkmQueueCallbacks*, u32 flags);  // 37
    void* gap38[2];                                                                                   //
    void (*DestroyTranslationTable)(SkmClient*, SkmTranslationTable*);  // 40; takes null too
    void* gap41;                                                        //
    HRESULT (*MapGpuAddress)(SkmClient*, void* request, u32 count, SkmResourceInfo* const* layouts);    // 42
    void* gap43;                                                                                        //
    HRESULT (*UnmapGpuAddress)(SkmClient*, void* request, u32 count, SkmResourceInfo* const* layouts);  // 44
    void* gap45[7];                                                                                     //
    void (*BindDevice)(SkmClient*, SkmBindDescription*);                                                // 52
    void* gap53[23];                                                                                    //
    bool (*BindEscape)(SkmClient*, u64 runtimeAdapter, u64 runtimeDevice, const void* escape, u64, bool, bool,
                       bool, u64, u64);                                              // 76
    void* gap77[12];                                                                 //
    void (*DescribeSwizzle)(SkmClient*, const u32 masks[4], u32, void* output104);   // 89
    void (*DescribeSwizzle2)(SkmClient*, const u32 masks[4], u32, void* output232);  // 90
    void* gap91[6];                                                                  //
    bool (*MapReserved)(SkmClient*, u64 runtimeAdapter, void* device, void* request0, void* request1,
                        SkmResourceInfo*, const void* callback, u64);  // 97
    bool (*UnmapReserved)(SkmClient*, u64 runtimeAdapter, void* device, void* request0, void* request1,
                          SkmResourceInfo*, const void* callback, u64);         // 98
    void* gap99[2];                                                             //
    UpdateTileMappingsEntry* UpdateTileMappings;                                // 101
    u64 (*GetMappingSize)(SkmClient*, const SkmResourceInfo*, u32);             // 102
    void (*NotifyResidency)(SkmClient*, const SkmResidencyNotification*);       // 103
    bool (*IsFormatSupported)(SkmClient*, u32 format, u32 flags0, u32 flags1);  // 104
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
