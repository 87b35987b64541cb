#pragma once

#include "base/types.h"

// The capabilities of an adapter, as the runtime asks for them with GetCaps. Most fields are a tier, or 1 if
// the feature is supported; 0 is "not supported". A newer runtime knows more fields of a record, and the size
// in its query includes them.

namespace ddi {

// D3D12DDICAPS_TYPE
struct CapsType {
    enum : u32 {
        TextureLayout = 1000,
        SwizzlePattern = 1001,
        MemoryArchitecture = 1002,
        TextureLayoutSets = 1003,
        Shader = 1004,
        ArchitectureInfo = 1005,
        D3D12Options = 1006,
        PipelineSupport = 1007,
        GpuAddress = 1009,
        TextureLayout1 = 1010,
        ShaderModels = 1012,
        ProtectedSessionSupport = 1057,
        CpuPageTableFalsePositives = 1059,
        TextureLayout_0022 = 1060,
        SwizzlePattern_0022 = 1061,
        QueuePriority = 1062,
        HardwareScheduling = 1067,
        MetaCommand = 1068,
        ParallelExecution = 1069,
        BatchedMarkers = 1071,
        ProtectedSessionTypeCount = 1072,
        ProtectedSessionTypes = 1073,
        PipelineSupport1 = 1074,
        Options_0090 = 1077,
        Options_0091 = 1078,
    };
};

// D3D12DDI_3DPIPELINELEVEL: the feature levels of Direct3D.
struct PipelineLevel {
    enum : i32 { Core1_0 = 2, Level11_0 = 10, Level11_1 = 11, Level12_0 = 12, Level12_1 = 13 };
};

// D3D12DDI_TEXTURE_LAYOUT_CAPS
struct TextureLayoutCaps {
    u32 deviceDependentLayoutCount;
    u32 deviceDependentSwizzleCount;
    u32 supports64KStandardSwizzle;
    u32 supportsRowMajorTexture;
    u32 indexableSwizzlePatterns;
};
static_assert(sizeof(TextureLayoutCaps) == 20);

// D3D12DDI_MEMORY_ARCHITECTURE_CAPS
struct MemoryArchitectureCaps {
    u32 uma;
    u32 ioCoherent;
    u32 cacheCoherent;
    u32 heapSerializationTier;
    u32 resourceSerializationTier;
};
static_assert(sizeof(MemoryArchitectureCaps) == 20);

// D3D12DDI_SHADER_CAPS
struct ShaderCaps {
    static constexpr u32 MinPrecision16Bit = 2, WaveMmaTier0_5 = 5;

    u32 minPrecision;
    u32 doubleOps;
    u32 shaderSpecifiedStencilRef;
    u32 typedUavLoadAdditionalFormats;
    u32 rovs;
    u32 waveOps;
    u32 waveLaneCountMin;
    u32 waveLaneCountMax;
    u32 totalLaneCount;
    u32 int64Ops;
    u32 native16BitOps;
    u32 atomicInt64OnTypedResource;
    u32 atomicInt64OnGroupShared;
    u32 derivativesInMeshAndAmplificationShaders;
    u32 waveMmaTier;
    u32 atomicInt64OnDescriptorHeapResource;
};
static_assert(sizeof(ShaderCaps) == 64);

// D3D12DDI_D3D12_OPTIONS_DATA
struct D3D12Options {
    u32 resourceBindingTier;
    u32 conservativeRasterizationTier;
    u32 tiledResourcesTier;
    u32 crossNodeSharingTier;
    u32 vpAndRtArrayIndexFromAnyShaderFeedingRasterizerSupportedWithoutGsEmulation;
    u32 outputMergerLogicOp;
    u32 resourceHeapTier;
    u32 depthBoundsTestSupported;
    u32 programmableSamplePositionsTier;
    u32 copyQueueTimestampQueriesSupported;
    u32 writeBufferImmediateQueueFlags;
    u32 viewInstancingTier;
    u32 barycentricsSupported;
    u32 reservedBufferPlacementSupported;
    u32 deterministic64KBUndefinedSwizzle;
    u32 srvOnlyTiledResourceTier3;
    u32 renderPassTier;
    u32 raytracingTier;
    u32 variableShadingRateTier;
    u32 perPrimitiveShadingRateSupportedWithViewportIndexing;
    u32 additionalShadingRatesSupported;
    u32 shadingRateImageTileSize;
    u32 backgroundProcessingSupported;
    u32 meshShaderTier;
    u32 samplerFeedbackTier;
    u32 driverManagedShaderCachePresent;
    u32 meshShaderSupportsFullRangeRenderTargetArrayIndex;
    u32 variableRateShadingSumCombinerSupported;
    u32 meshShaderPerPrimitiveShadingRateSupported;
    u32 msPrimitivesPipelineStatisticIncludesCulledPrimitives;
    u32 enhancedBarriersSupported;
};
static_assert(sizeof(D3D12Options) == 124);

}  // namespace ddi
