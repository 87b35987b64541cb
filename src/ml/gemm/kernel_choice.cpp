#include "ml/gemm/kernel_choice.h"

#include "ml/build_options.h"
#include "ml/kernels/kernel_texts.h"

namespace BRIVO {

namespace {

using namespace Axis;
using namespace kernel_text;

struct TiledKernel {
    const KernelCode& (*text)();
    GemmTiling tiling;  // must match the text
};

constexpr GemmTiling UsualTiling{.groupWidth = 8, .groupHeight = 4, .columnsPerItem = 4, .rowsPerItem = 8};
constexpr TiledKernel Plain{orvexblas_gemm_buffer_NN, UsualTiling};
constexpr TiledKernel WholeTiles{orvexblas_gemm_buffer_NN_sp, UsualTiling};
constexpr TiledKernel TransposedA{orvexblas_gemm_buffer_TN, UsualTiling};
constexpr TiledKernel TransposedBoth{orvexblas_gemm_buffer_TT, UsualTiling};
constexpr TiledKernel TransposedB{orvexblas_gemm_buffer_NT, {8, 16, 1, 8}};
constexpr TiledKernel Half{DLGemmGenericNN_4x4x8_hhx, {16, 4, 4, 8}};
constexpr TiledKernel Convolution2x16x4{gemm_NN_2x16x4_ff, {8, 4, 2, 16}};
constexpr TiledKernel Convolution2x16{gemm_NN_2x16_ff, {8, 1, 2, 16}};
constexpr TiledKernel Convolution1x16{gemm_NN_1x16_ffx, {16, 1, 1, 16}};
constexpr TiledKernel TiledKernels[] = {Plain,          WholeTiles, TransposedA,       TransposedBoth,
                                        TransposedB,    Half,       Convolution2x16x4, Convolution2x16,
                                        Convolution1x16};

const TiledKernel* FindTiledKernel(const GemmCreateDesc& gemm, GemmUse use) {
    if (gemm.Attributes.Precision == TensorDataType::Float16)
        return !gemm.TransposesA() && !gemm.TransposesB() && gemm.CDesc.IsPresent() ? &Half : nullptr;
    if (gemm.Attributes.Precision != TensorDataType::Float32) return nullptr;
    if (gemm.TransposesA()) return gemm.TransposesB() ? &TransposedBoth : &TransposedA;
    if (gemm.TransposesB()) return &TransposedB;

    const auto [m, n, k] = ShapeOf(gemm);
    if (use == GemmUse::Convolution && gemm.ADesc.Flags != TensorFlags::None) {
        if (FitsGemm2x16x4Shape(m, n, k)) return &Convolution2x16x4;
        if (FitsGemm2x16Shape(m, n, k)) return &Convolution2x16;
        return FitsGemm1x16Shape(m, n, k) ? &Convolution1x16 : nullptr;
    }
    return FitsWholeTiles(m, n, k) ? &WholeTiles : &Plain;
}

// The strides of the four tensors along one dimension.
PerOperand PitchesAlong(const GemmCreateDesc& gemm, std::size_t dimension) {
    const auto pitch = [&](const TensorShape& tensor) { return static_cast<u32>(tensor.Stride[dimension]); };
    return {pitch(gemm.ADesc), pitch(gemm.BDesc), gemm.CDesc.IsPresent() ? pitch(gemm.CDesc) : 0,
            pitch(gemm.OutputDesc)};
}

f32 BetaOf(const GemmCreateDesc& gemm) {
    return gemm.CDesc.IsPresent() ? gemm.Attributes.Beta : 0;
}

void DefineEpilogue(BuildOptions& options, const GemmEpilogue& epilogue) {
    DefineActivation(options, epilogue.activation);
    options.Define("C_TERM", epilogue.hasC)
        .Define("ALPHA", epilogue.alpha == 1)
        .Define("BETA", epilogue.beta != 0);
}

GemmKernelChoice ChoiceOf(const KernelCode& code, const GemmTiling& tiling, const GemmCreateDesc& gemm) {
    const GemmRootConstants constants = BuildGemmKernelConstants(gemm);
    const auto& c = gemm.CDesc;
    return {.code = code,
            .groups = tiling.GroupsFor(constants.m, constants.n),
            .options = {.isHalf = gemm.Attributes.Precision == TensorDataType::Float16,
                        .groupWidth = tiling.groupWidth,
                        .epilogue = EpilogueOf(gemm),
                        .repeatsCAlongRows = c.IsPresent() && c.Stride[Width] == 0 && c.Size[Width] != 1},
            .constants = constants};
}

}  // namespace

GemmEpilogue EpilogueOf(const GemmCreateDesc& gemm) {
    return {ActivationOf(gemm.Attributes.Activation), gemm.CDesc.IsPresent(), gemm.Attributes.Alpha,
            gemm.Attributes.Beta};
}

std::string BuildGemmEpilogueOptions(const GemmEpilogue& epilogue) {
    BuildOptions options;
    DefineEpilogue(options, epilogue);
    return options.Text();
}

ThreadGroups GemmTiling::GroupsFor(u32 rows, u32 columns) const {
    return {base::DivideUp(columns, columnsPerItem * groupWidth),
            base::DivideUp(rows, rowsPerItem * groupHeight)};
}

std::string FormatGemmKernelOptions(const GemmOptionRecord& record) {
    BuildOptions options;
    options.Define("SUB_GROUP_SIZE", record.groupWidth)
        .Define("FP16_UNIT_USED", record.isHalf)
        .Define("LWG_WIDTH", record.groupWidth)
        .Define("LWG_DEPTH", 1);
    DefineEpilogue(options, record.epilogue);
    return options.Define("C_TERM_X_VALUE_BROADCASTED", record.repeatsCAlongRows).Text();
}

GemmRootConstants BuildGemmKernelConstants(const GemmCreateDesc& gemm) {
    const auto [m, n, k] = ShapeOf(gemm);
    return {.m = static_cast<u32>(m),
            .n = static_cast<u32>(n),
            .k = static_cast<u32>(k),
            .alpha = gemm.Attributes.Alpha,
            .beta = BetaOf(gemm),
            .rowPitches = PitchesAlong(gemm, Height),
            .termCount = static_cast<u32>(k)};
}

const GemmTiling& TilingOfKernel(const KernelCode& code) {
    const auto textOf = [](const TiledKernel& kernel) { return &kernel.text(); };
    return std::ranges::find(TiledKernels, &code, textOf)->tiling;
}

GemmKernelChoice PrepareTiledGemm(const KernelCode& code, const GemmCreateDesc& gemm) {
    return ChoiceOf(code, TilingOfKernel(code), gemm);
}

bool FitsWholeTiles(u64 m, u64 n, u64 k) {
    return m % 32 == 0 && n % 32 == 0 && k % 16 == 0;
}

[[gnu::flatten]] std::optional<GemmKernelChoice> SelectGemmGenericKernel(const GemmCreateDesc& gemm,
                                                                         GemmUse use) {
    const TiledKernel* kernel = FindTiledKernel(gemm, use);
    if (kernel == nullptr) return std::nullopt;
    return ChoiceOf(kernel->text(), kernel->tiling, gemm);
}

GemvRootConstants BuildGemvKernelConstants(const GemmCreateDesc& gemm, const GemvTiling& shape) {
    GemvRootConstants constants{.matrixRows = shape.matrixRows,
                                .vectors = shape.vectors,
                                .matrixColumns = shape.matrixColumns,
                                .alpha = gemm.Attributes.Alpha,
                                .beta = BetaOf(gemm),
                                .pitches = PitchesAlong(gemm, Height),
                                .channels = static_cast<u32>(gemm.OutputDesc.Size[Channel]),
                                .channelPitches = PitchesAlong(gemm, Channel),
                                .batchPitches = PitchesAlong(gemm, Batch),
                                .termCount = shape.matrixColumns};
    if (shape.swapsOperands) {
        // A, C and the output are rows, so the pitch of their elements is the stride of the width.
        constants.pitches = PitchesAlong(gemm, Width);
        constants.pitches.b = static_cast<u32>(gemm.BDesc.Stride[Height]);
        for (PerOperand* values : {&constants.pitches, &constants.channelPitches, &constants.batchPitches})
            std::swap(values->a, values->b);
    }
    return constants;
}

std::optional<GemvKernelChoice> SelectMlKernelSource(const GemmCreateDesc& gemm) {
    const bool swapsOperands = gemm.IsRowTimesTransposedMatrix();
    if (!swapsOperands && (gemm.IsMatrixB() || gemm.TransposesA())) return std::nullopt;
    const TensorShape& matrix = swapsOperands ? gemm.BDesc : gemm.ADesc;
    const GemvTiling shape{static_cast<u32>(matrix.Size[Height]), 1, static_cast<u32>(matrix.Size[Width]),
                           swapsOperands};
    const bool isHalf = gemm.Attributes.Precision == TensorDataType::Float16;
    const auto pairs = static_cast<u32>(gemm.OutputDesc.Size[Batch] * gemm.OutputDesc.Size[Channel]);
    return GemvKernelChoice{
        .code = isHalf ? gemv_N_subgroup1x64Odd_hh_SIMD16() : gemv_N_subgroup1x64_ff_SIMD16(),
        .groups = {1, shape.matrixRows, pairs},
        .options = EpilogueOf(gemm),
        .constants = BuildGemvKernelConstants(gemm, shape),
        .swapsOperands = swapsOperands};
}

}  // namespace BRIVO
