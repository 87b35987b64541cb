#include "ml/convolution/variants.h"

#include "ml/convolution/blocking.h"
#include "ml/convolution/helper_kernels.h"
#include "ml/convolution/kernel_choice.h"
#include "ml/convolution/options.h"
#include "ml/gemm/kernel_choice.h"
#include "ml/kernels/kernel_texts.h"

namespace BRIVO {

namespace {

u64 BytesOfElements(const ConvolutionRecord& record, u64 count) {
    return count * TensorDataTypeSize(record.shape.type);
}

// Each flag of the mask is as large as an element of the tensors.
u64 CalcConvMaskBufferBytes(const ConvolutionRecord& record, const MaskConstants& mask) {
    return BytesOfElements(record, mask.size);
}

u64 PaddedInputBytes(const ConvolutionRecord& record) {
    return record.paddedInputNeeded ? BytesOfElements(record, PaddedInputElements(record.shape)) : 0;
}

// The default, the GEMM-like and the Winograd kernel take the same parameters. Their options depend only on
// the description, so the key in the shader cache is the description and the kernel's text.
template <class MakeOptions>
ConvolutionKernels WithDirectKernel(Device& device, const ConvolutionRecord& record,
                                    const ConvMemoryLayout& memory, const KernelCode& code,
                                    ThreadGroups groups, MakeOptions makeOptions) {
    using enum ConvSurface;
    constexpr u32 SplitIndex = 0;
    return {memory,
            {{device, code, MlKernel::KeyOf(record.description), makeOptions}, groups, {SplitIndex}},
            {Input, Output, Filter, Bias, Setup}};
}

ConvolutionKernels BuildDefaultConvVariant(Device& device, const ConvolutionRecord& record) {
    const ConvolutionShape& shape = record.shape;
    const WeightLayout& weights = weight_layout::OsIyxOsv16;
    const bool hasMask = IsMaskNeeded(record);
    const MaskConstants mask = MaskConstants::Of(shape, static_cast<u32>(PaddedSide(shape, Spatial::X)),
                                                 static_cast<u32>(PaddedSide(shape, Spatial::Y)));
    const ConvMemoryLayout memory = LayOutConvolutionMemory(
        record, {.maskBytes = hasMask ? CalcConvMaskBufferBytes(record, mask) : 0,
                 .transformedInputBytes = hasMask ? 0 : PaddedInputBytes(record),
                 .preparedFilterBytes = WeightReorderOutputSize(shape.filter, weights, shape.type)});

    ConvolutionKernels kernels = WithDirectKernel(
        device, record, memory, kernel_text::convolution_gpu_bfyx_os_iyx_osv16(),
        ComputeBfyxDispatch(shape).groups, [&] { return FormatDefaultConvOptions(record, memory, hasMask); });
    if (hasMask) {
        kernels.setup = PrepareMaskKernel(device, shape.type, mask);
    } else if (record.paddedInputNeeded) {
        kernels.inputTransform = PreparePaddingKernel(device, shape, false);
    }
    kernels.weightReorder = PrepareWeightReorderKernel(device, shape, weights, memory.filterOffset);
    return kernels;
}

// The convolution must be padded: SuitsWinograd accepts no other.
ConvolutionKernels BuildWinogradConvVariant(Device& device, const ConvolutionRecord& record) {
    const ConvolutionShape& shape = record.shape;
    const ConvMemoryLayout memory =
        LayOutConvolutionMemory(record, {.winogradParamsNeeded = true,
                                         .transformedInputBytes = PaddedInputBytes(record),
                                         .preparedFilterBytes = WeightReorderOutputSize(
                                             shape.filter, weight_layout::Winograd6x3, shape.type)});

    ConvolutionKernels kernels =
        WithDirectKernel(device, record, memory, kernel_text::fused_winograd_conv_6x3(),
                         WinogradGroups(shape), [&] { return FormatWinogradConvOptions(record, memory); });
    kernels.setup = PrepareWinogradParamKernel(device, record, memory.winogradParamsOffset);
    kernels.inputTransform = PreparePaddingKernel(device, shape, true);
    kernels.weightReorder = PrepareWinogradFilterKernel(device, shape, memory.filterOffset);
    return kernels;
}

ConvolutionKernels BuildGemmBasedConvVariant(Device& device, const ConvolutionRecord& record) {
    using enum ConvSurface;
    const bool expands = !IsPointwiseConvolution(record);
    const u64 columnElements = expands ? ExpandToColumnsConstants::Of(record.shape).OutputElements() : 0;
    const ConvMemoryLayout memory =
        LayOutConvolutionMemory(record, {.transformedInputBytes = BytesOfElements(record, columnElements)});

    // This variant is chosen only if there is a GEMM kernel for the convolution.
    GemmKernelChoice gemm =
        SelectGemmGenericKernel(BuildGemmDescFromConvDesc(record.description), GemmUse::Convolution).value();
    gemm.constants.offsets = {.a = memory.filterOffset, .c = memory.biasDestOffset};
    ConvolutionKernels kernels{memory,
                               {{device, gemm.code, MlKernel::KeyOf(record.description),
                                 [&] { return FormatGemmKernelOptions(gemm.options); }},
                                gemm.groups,
                                WordsOfConstants(gemm.constants)},
                               {Filter, Input, Bias, Output}};
    if (expands) kernels.inputTransform = PrepareExpandToColumnsKernel(device, record.shape);
    return kernels;
}

const KernelCode& SelectKzConvolutionKernel(const ConvolutionShape& shape,
                                            const KzConvolutionParams& blocking) {
    if (shape.HasSquareFilter(1)) return kernel_text::conv_1x1_nhwc_ob32_maxbw_fp16();
    if (blocking.ocBlock == 16) return kernel_text::kz_convolution_3x3();
    if (shape.input.size[Axis::Batch] > 1)
        return kernel_text::conv_3x3_nhwc_ob32_fp16_withMask_wLeftOver_batch();
    return kernel_text::conv_3x3_nhwc_ob32_fp16_withMask_wLeftOver();
}

ConvolutionKernels BuildKzConvVariant(Device& device, const ConvolutionRecord& record) {
    using enum ConvSurface;
    const ConvolutionShape& shape = record.shape;
    const KzConvolutionParams blocking = KzConvolutionParamsOf(shape);
    const bool hasMask = !shape.HasSquareFilter(1);
    const MaskConstants mask = MaskConstants::Of(shape, blocking.maskWidth, blocking.maskHeight);
    const ConvMemoryLayout memory = LayOutConvolutionMemory(
        record, {.maskBytes = hasMask ? CalcConvMaskBufferBytes(record, mask) : 0,
                 .preparedFilterBytes = TensorDenseBytes(record.description.FilterDesc)});

    ConvolutionKernels kernels{
        memory,
        {{device, SelectKzConvolutionKernel(shape, blocking), BuildKzCompileOptions(record, memory)},
         blocking.groups},
        {Input, Filter, Output, Bias, Setup}};
    if (hasMask) kernels.setup = PrepareMaskKernel(device, shape.type, mask);
    kernels.weightReorder = PrepareKzWeightReorderKernel(device, record, blocking, memory.filterOffset);
    return kernels;
}

}  // namespace

ConvolutionKernels BuildGemmLikeConvVariant(Device& device, const ConvolutionRecord& record) {
    const ConvolutionShape& shape = record.shape;
    const WeightLayout& weights =
        shape.IsHalf() ? weight_layout::InterleavedOsv16 : weight_layout::InterleavedOsv8;
    const ConvMemoryLayout memory = LayOutConvolutionMemory(
        record, {.transformedInputBytes = PaddedInputBytes(record),
                 .preparedFilterBytes = WeightReorderOutputSize(shape.filter, weights, shape.type)});

    ConvolutionKernels kernels = WithDirectKernel(
        device, record, memory,
        shape.IsHalf() ? kernel_text::convolution_f16() : kernel_text::convolution_f32(),
        ComputeGemmLikeDispatch(shape).groups, [&] { return FormatGemmLikeConvOptions(record, memory); });
    if (record.paddedInputNeeded) kernels.inputTransform = PreparePaddingKernel(device, shape, false);
    kernels.weightReorder = PrepareWeightReorderKernel(device, shape, weights, memory.filterOffset);
    return kernels;
}

ConvolutionKernels BuildConvMetaCommandKernel(Device& device, const ConvolutionRecord& record,
                                              const MlHardware& hardware) {
    ConvVariant variant = SelectConvolutionKernel(record, hardware);
    if (variant == ConvVariant::Plugin) {
        if (auto kernels = BuildPluginConvVariant(device, record)) return std::move(*kernels);
        variant = SelectDirectConvolutionKernel(record, hardware);
    }
    switch (variant) {
        case ConvVariant::Kz:
            return BuildKzConvVariant(device, record);
        case ConvVariant::GemmBased:
            return BuildGemmBasedConvVariant(device, record);
        case ConvVariant::Winograd:
            return BuildWinogradConvVariant(device, record);
        case ConvVariant::GemmLike:
            return BuildGemmLikeConvVariant(device, record);
        default:
            return BuildDefaultConvVariant(device, record);
    }
}

}  // namespace BRIVO
