#include "ml/mlss/gemm_shaders.h"

#include <cassert>

#include "ml/gemm/kernel_choice.h"
#include "ml/mlss/helper_shaders.h"

namespace BRIVO::MLSS {

namespace {

using namespace Axis;

struct EpilogueWords {
    Activation activation;
    u32 hasC;
    f32 alpha;
    f32 beta;

    static EpilogueWords Of(const GemmEpilogue& epilogue) {
        return {epilogue.activation, epilogue.hasC, epilogue.alpha, epilogue.beta};
    }
};

struct GemmGenericParams {
    u32 isHalf;
    u32 subGroupSize;
    u32 groupWidth;
    u32 groupDepth;
    EpilogueWords epilogue;
    u32 repeatsCAlongRows;
    u32 zero;
};

struct GemvGenericParams {
    EpilogueWords epilogue;
    u32 zero;
};

ForOperands<u32*> WordsOf(PerOperand& offsets) {
    return {&offsets.a, &offsets.b, &offsets.c, &offsets.output};
}

// Needs one dispatch for each pair of matrices.
class GemmGenericShader final : public ShaderImpl {
  public:
    GemmGenericShader(const MlssKernelEntry& entry, const MlssGemmDesc& gemm)
        : ShaderImpl(entry), gemm_(gemm), choice_(PrepareTiledGemm(entry.Source(), gemm)) {
        const GemmTiling& tiling = TilingOfKernel(choice_.code);
        localSizes_ = {tiling.groupWidth, tiling.groupHeight};
        groups_ = choice_.groups;
        dispatchCount_ = Word(gemm.ADesc.Size[Batch] * gemm.ADesc.Size[Channel]);
        const GemmOptionRecord& options = choice_.options;
        block_ = {SourceOfEntry(),
                  {options.isHalf, localSizes_.x, localSizes_.x, localSizes_.z,
                   EpilogueWords::Of(options.epilogue), options.repeatsCAlongRows}};
        Expose(block_, choice_.constants);
        TakeOperands(gemm.Tensors(), WordsOf(choice_.constants.offsets));
    }

    // For a convolution: A is the filter, although a convolution lists its input first.
    GemmGenericShader(const MlssKernelEntry& entry, const MlssGemmDesc& gemm,
                      const MlssConvolutionDesc& convolution)
        : GemmGenericShader(entry, gemm) {
        swapsOperands_ = true;
        if (!convolution.Pointwise)
            SetHelper(Operand::B, OperandLayout::Columns, CreateExpand2ColShader(convolution));
    }

    std::string GetBuildOptions() const override { return FormatGemmKernelOptions(choice_.options); }

    void GetDispatchArguments(u32 dispatch, std::span<u32> constants, ThreadGroups& groups,
                              DispatchMode mode) const override {
        if (dispatch >= dispatchCount_) return;
        assert(constants.size() >= RootConstantCount());
        ShaderImpl::GetDispatchArguments(0, constants, groups, mode);

        // Convolutions swap A and B, but they have a single dispatch, for which every step is 0. The step of
        // an absent C is always 0, as it has no strides.
        const u64 channels = gemm_.ADesc.Size[Channel];
        const auto step = [&](const TensorShape& tensor) {
            return Word(dispatch / channels * tensor.Stride[Batch] +
                        dispatch % channels * tensor.Stride[Channel]);
        };
        const PerOperand& first = choice_.constants.offsets;
        base::Store<PerOperand>(constants.data(), offsetof(GemmRootConstants, offsets),
                                {first.a + step(gemm_.ADesc), first.b + step(gemm_.BDesc),
                                 first.c + step(gemm_.CDesc), first.output + step(gemm_.OutputDesc)});
    }

  private:
    GemmCreateDesc gemm_;
    GemmKernelChoice choice_;
    ParameterBlock<GemmGenericParams> block_;
    static_assert(sizeof block_ == 64);
};

// Each work-group computes the sums of two columns of A.
GemvKernelChoice PrepareTransposedGemv(const KernelCode& code, const GemmCreateDesc& gemm) {
    constexpr u32 ResultsPerGroup = 2;
    const PerDimension &a = gemm.ADesc.Size, &output = gemm.OutputDesc.Size;
    const GemvTiling shape{Word(a[Height]), Word(gemm.BDesc.Size[Width]), Word(a[Width]), false};
    return {.code = code,
            .groups = {1, base::DivideUp(shape.matrixColumns, ResultsPerGroup),
                       Word(output[Batch] * output[Channel])},
            .options = EpilogueOf(gemm),
            .constants = BuildGemvKernelConstants(gemm, shape)};
}

// Needs one dispatch for all pairs. The first input is the matrix, the second the vector.
class GemvGenericShader final : public ShaderImpl {
  public:
    GemvGenericShader(const MlssKernelEntry& entry, const MlssGemmDesc& gemm)
        : ShaderImpl(entry),
          choice_(entry.Id == KernelId::GemvT ? PrepareTransposedGemv(entry.Source(), gemm)
                                              : SelectMlKernelSource(gemm).value()),
          block_{SourceOfEntry(), {EpilogueWords::Of(choice_.options)}} {
        localSizes_ = {GemvGroupWidth};
        groups_ = choice_.groups;
        swapsOperands_ = choice_.swapsOperands;
        Expose(block_, choice_.constants);
        TakeOperands(gemm.Tensors(), WordsOf(choice_.constants.offsets));
    }

    std::string GetBuildOptions() const override { return BuildGemmEpilogueOptions(choice_.options); }

  private:
    GemvKernelChoice choice_;
    ParameterBlock<GemvGenericParams> block_;
    static_assert(sizeof block_ == 44);
};

}  // namespace

MlssShaderHandle CreateGemmShader(const MlssKernelEntry& entry, const MlssGemmDesc& gemm) {
    if (entry.Id >= KernelId::GemvT) return std::make_unique<GemvGenericShader>(entry, gemm);
    return std::make_unique<GemmGenericShader>(entry, gemm);
}

MlssShaderHandle CreateGemmBasedShader(const MlssKernelEntry& entry, const MlssGemmDesc& gemm,
                                       const MlssConvolutionDesc& convolution) {
    return std::make_unique<GemmGenericShader>(entry, gemm, convolution);
}

}  // namespace BRIVO::MLSS
