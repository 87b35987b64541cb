#pragma once

#include "ml/mlss/descriptions.h"

// The requirements of a description and the capabilities of a kernel have the same form: sixteen bytes.

namespace BRIVO::MLSS {

struct ConvolutionFeature {
    static constexpr u32 Convolution = 1 << 0, CrossCorrelation = 1 << 1, Forward = 1 << 2, Backward = 1 << 3;
    // Each of these is followed by the bits for y and z.
    static constexpr u32 StrideX = 1 << 4, DilationX = 1 << 7, StartPaddingX = 1 << 10, EndPaddingX = 1 << 13;
    static constexpr u32 OutputPadding = 1 << 16, Groups = 1 << 17, MixedTypes = 1 << 18;
    static constexpr u32 Float32 = 1 << 19, Float16 = 1 << 20;  // the bits of other precisions follow
};

struct GemmFeature {
    static constexpr u32 TransposedA = 1 << 0, TransposedB = 1 << 1, NotBothTransposed = 1 << 2;
    static constexpr u32 MixedTypes = 1 << 3, TwoMatrices = 1 << 4, Batches = 1 << 5;
    static constexpr u32 StridedVectorA = 1 << 6, StridedVectorB = 1 << 7;
    static constexpr u32 Float32 = 1 << 8, Float16 = 1 << 9;  // the bits of other precisions follow
};

struct MlssRequirement {
    ForOperands<u8> missingStrides;  // DimensionBits
    ForOperands<u8> layouts;         // LayoutBits
    ForOperands<u8> dataTypes;       // TypeBits
    u32 features;                    // ConvolutionFeature or GemmFeature
};
using MlssKernelCaps = MlssRequirement;

bool Covers(const MlssKernelCaps& caps, const MlssRequirement& requirement);

MlssRequirement DeriveConvolutionRequirement(const MlssConvolutionDesc& convolution);
MlssRequirement DeriveGemmRequirement(const MlssGemmDesc& gemm);

// These leave out the layouts: a query lists several combinations, and `EnumerateShaders` tries each of them.
MlssRequirement DeriveConvolutionQueryRequirement(const ConvolutionQueryDesc& convolution);
MlssRequirement DeriveGemmQueryRequirement(const GemmQueryDesc& gemm);
MlssRequirement DeriveGemmBasedQueryRequirement(const ConvolutionQueryDesc& convolution);

}  // namespace BRIVO::MLSS
