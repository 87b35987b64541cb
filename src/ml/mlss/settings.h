#pragma once

#include <string>
#include <string_view>

#include "ml/hardware.h"

namespace BRIVO::MLSS {

enum class KernelId : u32 {
    Direct = 1,
    GemmLike,
    GemmLikeHalf,
    Winograd2x3,
    Winograd6x3,

    GemmNN = 7,
    GemmNNsp,
    GemmNT,
    GemmTN,
    GemmTT,
    GemmHalf,
    Gemm1x16,
    Gemm2x16,
    Gemm2x16x4,
    GemvT,
    GemvN,
    GemvHalf,

    Copy = 20,
    Mask,
    Expand2Col,
    Padding,
    ReorderWeights,
    WinogradParams,
    ReorderWeightsWinograd,
    ReorderWeightsKz,
};

// Means that no kernel is forced.
inline constexpr u32 AnyKernel = 0xFFFFFFFF;

struct MlssSettings {
    const MlHardware* Platform = nullptr;  // without one, every kernel counts as usable

    // Set by SetMlssKernelByType. Building the catalogue reads the numbers; nothing reads the names.
    std::string ConvolutionKernelName;
    std::string GemmKernelName;
    u32 ForcedConvolutionKernelId = AnyKernel;
    u32 ForcedGemmKernelId = AnyKernel;

    // Read when the selectors are built.
    u32 EnableGemmbased1x1Convolution = 1;
    u32 EnableWinogradConvolution = 1;
    u32 ForceConvolutionMetaCommandShader = AnyKernel;

    // Read at each selection. The first three are on only when they are exactly 1.
    u32 EnableGemmbasedConvolution = 1;
    u32 EnableGemmbasedConvolutionHashTable = 1;
    u32 EnableMask = 1;
    u32 MaskSuppressed = 1;  // for the GEMM-like kernels
    u32 EnableWinogradFP16Weight = 1;
    u32 DisableKernelSelectionHeuristics = 0;
    u32 EnableParallelGEMM = 0;

    MlHardware HardwareOrNone() const { return Platform != nullptr ? *Platform : MlHardware{}; }
};

inline MlssSettings CreateMlssSettings(const MlHardware* platform) {
    return {.Platform = platform};
}

// Ignores unknown names.
void SetMlssSetting(MlssSettings& settings, std::string_view name, u32 value);

inline void SetEnableGemmbasedConvolution(MlssSettings& settings, u32 value) {
    settings.EnableGemmbasedConvolution = value;
}

}  // namespace BRIVO::MLSS
