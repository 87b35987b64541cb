#include "ml/mlss/catalogue.h"

#include <cassert>

#include "ml/kernels/kernel_texts.h"

namespace BRIVO::MLSS {

namespace {

constexpr ForOperands<u8> ForAll(u8 bits) {
    return {bits, bits, bits, bits};
}

namespace convolution_caps {

using Feature = ConvolutionFeature;
using Layouts = LayoutBits;

constexpr u32 XAndY(u32 x) {
    return x | x << 1;
}
constexpr u32 Plain = Feature::CrossCorrelation | Feature::Forward | XAndY(Feature::StartPaddingX) |
                      XAndY(Feature::EndPaddingX);
constexpr u32 StrideY = Feature::StrideX << 1;
constexpr u8 Either = Layouts::Nchw | Layouts::Nhwc;
constexpr u8 AnyButZ = DimensionBits::Any & ~DimensionBits::Z;

constexpr MlssKernelCaps Direct{{0, DimensionBits::Any, DimensionBits::Any, 0},
                                {Layouts::Nchw, Layouts::Any, Layouts::Any, Either},
                                ForAll(TypeBits::Float32 | TypeBits::Float16),
                                Plain | XAndY(Feature::StrideX) | XAndY(Feature::DilationX) |
                                    Feature::OutputPadding | Feature::Float32 | Feature::Float16};
constexpr MlssKernelCaps GemmLike{{0, DimensionBits::Any, 0, 0},
                                  {Layouts::Nchw, Layouts::Any, Layouts::Nchw, Either},
                                  ForAll(TypeBits::Float32),
                                  Plain | StrideY | Feature::OutputPadding | Feature::Float32};
constexpr MlssKernelCaps GemmLikeHalf{{0, AnyButZ, 0, 0},
                                      GemmLike.layouts,
                                      ForAll(TypeBits::Float16),
                                      Plain | StrideY | Feature::OutputPadding | Feature::Float16};
constexpr MlssKernelCaps Winograd{{0, AnyButZ, 0, 0},
                                  {Layouts::Nhwc, Layouts::Any, Layouts::Any, Either},
                                  ForAll(TypeBits::Float32),
                                  Plain | Feature::Float32};

}  // namespace convolution_caps

namespace gemm_caps {

using Feature = GemmFeature;

// `cRepeats`: the dimensions along which C may be broadcast.
constexpr MlssKernelCaps Of(u8 type, u8 cRepeats, u32 features) {
    return {{0, 0, cRepeats, 0},
            ForAll(LayoutBits::Nchw),
            ForAll(type),
            features | Feature::StridedVectorA | Feature::StridedVectorB |
                (type == TypeBits::Float32 ? Feature::Float32 : Feature::Float16)};
}
constexpr u32 Tiled = Feature::TwoMatrices | Feature::Batches;
constexpr u32 OnlyA = Feature::TransposedA | Feature::NotBothTransposed;
constexpr u32 OnlyB = Feature::TransposedB | Feature::NotBothTransposed;

constexpr MlssKernelCaps NN = Of(TypeBits::Float32, DimensionBits::X, Tiled | Feature::NotBothTransposed);
constexpr MlssKernelCaps NNHalf = Of(TypeBits::Float16, DimensionBits::X, Tiled | Feature::NotBothTransposed);
constexpr MlssKernelCaps NT = Of(TypeBits::Float32, 0, Tiled | OnlyB);
constexpr MlssKernelCaps TN = Of(TypeBits::Float32, 0, Tiled | OnlyA);
constexpr MlssKernelCaps TT = Of(TypeBits::Float32, 0, Tiled | Feature::TransposedA | Feature::TransposedB);
constexpr MlssKernelCaps Vector = Of(TypeBits::Float32, DimensionBits::Any, OnlyB);
constexpr MlssKernelCaps Vectors = Of(TypeBits::Float32, DimensionBits::Any, OnlyB | Feature::Batches);
constexpr MlssKernelCaps VectorHalf = Of(TypeBits::Float16, DimensionBits::Any, OnlyB);

}  // namespace gemm_caps

constexpr MlssKernelCaps Anything{ForAll(0xFF), ForAll(0xFF), ForAll(0xFF), ~0u};

constexpr i32 Early = 12, Modern = 15;

// clang-format off
constexpr MlssKernelEntry Kernels[] = {
    {KernelId::Direct, kernel_text::convolution_gpu_bfyx_os_iyx_osv16,
     "convolution_gpu_bfyx_os_iyx_osv16", "Convolution_gpu_bfyx_os_iyx_osv16", Early, convolution_caps::Direct},
    {KernelId::GemmLike, kernel_text::convolution_f32,
     "convolution_f32", "Convolution_gpu_bfyx_gemm_like", Modern, convolution_caps::GemmLike},
    {KernelId::GemmLikeHalf, kernel_text::convolution_f16,
     "convolution_f16", "Convolution_gpu_bfyx_gemm_like_fp16", Modern, convolution_caps::GemmLikeHalf},
    {KernelId::Winograd2x3, kernel_text::fused_winograd_conv_2x3,
     "fused_winograd_conv_2x3", "Convolution_gpu_fused_winograd_2x3", Modern, convolution_caps::Winograd},
    {KernelId::Winograd6x3, kernel_text::fused_winograd_conv_6x3,
     "fused_winograd_conv_6x3", "Convolution_gpu_fused_winograd_6x3_simd8", Modern, convolution_caps::Winograd},

    {KernelId::GemmNN, kernel_text::orvexblas_gemm_buffer_NN,
     "orvexblas_gemm_buffer_NN", "GemmGenericNN", Early, gemm_caps::NN},
    {KernelId::GemmNNsp, kernel_text::orvexblas_gemm_buffer_NN_sp,
     "orvexblas_gemm_buffer_NNsp", "GemmGenericNNsp", Early, gemm_caps::NN},
    {KernelId::GemmNT, kernel_text::orvexblas_gemm_buffer_NT,
     "orvexblas_gemm_buffer_NT", "GemmGenericNT", Modern, gemm_caps::NT},
    {KernelId::GemmTN, kernel_text::orvexblas_gemm_buffer_TN,
     "orvexblas_gemm_buffer_TN", "GemmGenericTN", Early, gemm_caps::TN},
    {KernelId::GemmTT, kernel_text::orvexblas_gemm_buffer_TT,
     "orvexblas_gemm_buffer_TT", "GemmGenericTT", Early, gemm_caps::TT},
    {KernelId::GemmHalf, kernel_text::DLGemmGenericNN_4x4x8_hhx,
     "GemmGenericNN_4x4x8_hhx", "GemmGenericNN_4x4x8_hhx", Early, gemm_caps::NNHalf},
    {KernelId::Gemm1x16, kernel_text::gemm_NN_1x16_ffx,
     "gemm_NN_1x16_ffx", "Gemm_NN_1x16_ffx", Early, gemm_caps::NN},
    {KernelId::Gemm2x16, kernel_text::gemm_NN_2x16_ff,
     "gemm_NN_2x16_ff", "Gemm_NN_2x16_ff", Early, gemm_caps::NN},
    {KernelId::Gemm2x16x4, kernel_text::gemm_NN_2x16x4_ff,
     "gemm_NN_2x16x4_ff", "Gemm_NN_2x16x4_ff", Early, gemm_caps::NN},
    {KernelId::GemvT, kernel_text::gemv_T_subgroup16x2_ff_SIMD16,
     "gemv_T_subgroup16x2_ff_SIMD16", "gemv_T_subgroup16x2_ff_SIMD16_Cterm", Early, gemm_caps::Vector},
    {KernelId::GemvN, kernel_text::gemv_N_subgroup1x64_ff_SIMD16,
     "gemv_N_subgroup1x64_ff_SIMD16", "gemv_N_subgroup1x64_ff_SIMD16_CTerm", Early, gemm_caps::Vectors},
    {KernelId::GemvHalf, kernel_text::gemv_N_subgroup1x64Odd_hh_SIMD16,
     "gemv_N_subgroup1x64Odd_hh_SIMD16", "gemv_N_subgroup1x64Odd_hh_SIMD16_Cterm", Early, gemm_caps::VectorHalf},

    {KernelId::Copy, kernel_text::copy, "copy", "Copy", Early, Anything},
    {KernelId::Mask, kernel_text::vector_mask, "vector_mask", "MaskVector", Early, Anything},
    {KernelId::Expand2Col, kernel_text::expand2col, "expand2col", "Expand2Col", Early, Anything},
    {KernelId::Padding, kernel_text::padding, "padding", "Padding", Early, Anything},
    {KernelId::ReorderWeights, kernel_text::reorder_weights, "reorder_weights", "Reorder_weights", Early, Anything},
    {KernelId::WinogradParams, kernel_text::winograd_params, "winograd_params", "WinogradParams", Modern, Anything},
    {KernelId::ReorderWeightsWinograd, kernel_text::reorder_weights_winograd,
     "reorder_weights_winograd", "Reorder_weights_winograd_fused", Modern, Anything},
    {KernelId::ReorderWeightsKz, kernel_text::Reorder_weights_kz,
     "Reorder_weights_kz", "Reorder_weights_kz", Modern, Anything},
};
// clang-format on

// The kernels of which the settings can force one. Each group begins with a number that no kernel has.
struct KernelGroup {
    std::string_view type;
    u32 first;
    u32 last;
    std::string MlssSettings::* forcedName;
    u32 MlssSettings::* forcedId;

    bool Excludes(u32 id, const MlssSettings& settings) const {
        return first <= id && id <= last && settings.*forcedId != AnyKernel && settings.*forcedId != id;
    }
};
constexpr KernelGroup KernelGroups[] = {
    {"convolution", 0, 5, &MlssSettings::ConvolutionKernelName, &MlssSettings::ForcedConvolutionKernelId},
    {"gemm", 6, 18, &MlssSettings::GemmKernelName, &MlssSettings::ForcedGemmKernelId},
};

const KernelGroup* FindGroup(std::string_view type) {
    const KernelGroup* group = std::ranges::find(KernelGroups, type, &KernelGroup::type);
    return group != std::end(KernelGroups) ? group : nullptr;
}

bool IsUsable(const MlssKernelEntry& entry, const MlssSettings& settings) {
    if (settings.Platform != nullptr && settings.Platform->productFamily < entry.MinHardwareLevel)
        return false;
    return std::ranges::none_of(KernelGroups, [&](const KernelGroup& group) {
        return group.Excludes(static_cast<u32>(entry.Id), settings);
    });
}

}  // namespace

const MlssKernelEntry& EntryOf(KernelId id) {
    const MlssKernelEntry* entry = std::ranges::find(Kernels, id, &MlssKernelEntry::Id);
    assert(entry != std::end(Kernels));
    return *entry;
}

void MlssKernelCatalogue::BuildMlssKernelCatalogue(const MlssSettings& settings) {
    if (!entries_.empty()) return;
    entries_.reserve(std::size(Kernels));  // if this throws, the catalogue stays empty
    for (const MlssKernelEntry& entry : Kernels) {
        if (IsUsable(entry, settings)) entries_.push_back(&entry);
    }
}

const MlssKernelEntry* MlssKernelCatalogue::Find(KernelId id) const {
    const auto entry = std::ranges::find(entries_, id, &MlssKernelEntry::Id);
    return entry != entries_.end() ? *entry : nullptr;
}

std::vector<std::string_view> MlssKernelCatalogue::ListMlssKernelNames(std::string_view type) const {
    std::vector<std::string_view> names;
    const KernelGroup* group = FindGroup(type);
    if (group == nullptr) return names;
    for (u32 id = group->first; id <= group->last; ++id) {
        const MlssKernelEntry* entry = Find(static_cast<KernelId>(id));
        names.push_back(entry != nullptr ? entry->DisplayName : "");
    }
    return names;
}

void MlssKernelCatalogue::SetMlssKernelByType(MlssSettings& settings, std::string_view type,
                                              std::string_view name) const {
    const KernelGroup* group = FindGroup(type);
    if (group == nullptr) return;
    const auto entry = std::ranges::find(entries_, name, &MlssKernelEntry::DisplayName);
    if (entry != entries_.end()) settings.*group->forcedId = static_cast<u32>((*entry)->Id);
    settings.*group->forcedName = name;
}

}  // namespace BRIVO::MLSS
