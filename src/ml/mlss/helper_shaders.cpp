#include "ml/mlss/helper_shaders.h"

#include "ml/build_options.h"
#include "ml/convolution/input_passes.h"
#include "ml/copy_kernel.h"

namespace BRIVO::MLSS {

namespace {

using namespace Axis;

struct TypeParams {
    u32 type;
    u32 zero;
};

std::string WithoutLeadingSpace(const BuildOptions& options) {
    return options.Text().substr(1);
}

class CopyShader final : public ShaderImpl {
  public:
    explicit CopyShader(const TensorShape& tensor)
        : ShaderImpl(EntryOf(KernelId::Copy)),
          block_{SourceOfEntry(), {static_cast<u32>(tensor.DataType)}},
          constants_(CopyConstants::Of(tensor)) {
        localSizes_ = {CopyConstants::GroupWidth};
        groups_ = constants_.Groups();
        inputs_[0].offset = &constants_.inputOffset;
        output_.offset = &constants_.outputOffset;
        Expose(block_, constants_);
    }

    std::string GetBuildOptions() const override {
        constexpr std::string_view Names[] = {"float", "half", "unsigned int", "int",
                                              "",      "",     "uchar",        "char"};
        const std::string_view name = block_.params.type < std::size(Names) ? Names[block_.params.type] : "";
        return WithoutLeadingSpace(BuildOptions().Define("INPUT0_TYPE", name).Define("OUTPUT_TYPE", name));
    }

  private:
    ParameterBlock<TypeParams> block_;
    CopyConstants constants_;
};

class MaskShader final : public ShaderImpl {
  public:
    explicit MaskShader(const MlssConvolutionDesc& convolution)
        : ShaderImpl(EntryOf(KernelId::Mask)),
          type_(convolution.Shape.type),
          block_{.params = {DataTypeBit(type_)}} {
        const ConvDimensions& padded = convolution.PaddedInputDesc.stride;
        constants_ = MaskConstants::Of(convolution.Shape, padded[Height], padded[Channel] / padded[Height]);
        localSizes_ = {ConvPassGroupWidth};
        groups_ = constants_.Groups();
        output_ = {constants_.size * TensorDataTypeSize(type_), &constants_.outputOffset};
        Expose(block_, constants_);
    }

    std::string GetBuildOptions() const override {
        return WithoutLeadingSpace(BuildOptions().Define("MASK_TYPE", MaskTypeName(type_)));
    }

  private:
    TensorDataType type_;
    ParameterBlock<TypeParams> block_;
    MaskConstants constants_;
};

// Takes the sizes as build options, and only the offsets as constants.
class Padding final : public ShaderImpl {
  public:
    explicit Padding(const MlssConvolutionDesc& convolution)
        : ShaderImpl(EntryOf(KernelId::Padding)),
          type_(convolution.Shape.type),
          words_(PaddingConstants::Of(convolution.Shape, convolution.PaddedInputDesc,
                                      convolution.IsNhwc(Operand::Input))) {
        const PaddingConstants& w = words_;
        block_ = {SourceOfEntry(),
                  {w.inputWidth,
                   w.inputHeight,
                   w.featureCount,
                   w.inputXPitch,
                   w.inputYPitch,
                   w.inputFeaturePitch,
                   w.inputBatchPitch,
                   w.outputOffsetX,
                   w.outputOffsetY,
                   w.outputWidth,
                   w.outputHeight,
                   w.featureCount,
                   w.outputXPitch,
                   w.outputYPitch,
                   w.outputFeaturePitch,
                   w.outputBatchPitch,
                   w.batchCount,
                   ConvPassGroupWidth,
                   convolution.Shape.IsHalf(),
                   w.isChannelsLast,
                   0}};
        localSizes_ = {ConvPassGroupWidth};
        groups_ = words_.Groups();
        inputs_[0] = {PhysicalBytes(convolution.InputDesc), &offsets_.input};
        output_ = {words_.OutputElements() * TensorDataTypeSize(type_), &offsets_.output};
        Expose(block_, offsets_);
    }

    std::string GetBuildOptions() const override {
        return BuildOptions()
            .Define("INPUT0_WIDTH", words_.inputWidth)
            .Define("INPUT0_HEIGHT", words_.inputHeight)
            .Define("INPUT0_FEATURE", words_.featureCount)
            .Define("INPUT0_PITCH_X", words_.inputXPitch)
            .Define("INPUT0_PITCH_Y", words_.inputYPitch)
            .Define("INPUT0_FEATURE_PITCH", words_.inputFeaturePitch)
            .Define("INPUT0_BATCH_PITCH", words_.inputBatchPitch)
            .Define("OUTPUT_BATCH", words_.batchCount)
            .Define("OUTPUT_FEATURE_PITCH", words_.outputFeaturePitch)
            .Define("OUTPUT_OFFSET_Y", words_.outputOffsetY)
            .Define("OUTPUT_PITCH_X", words_.outputXPitch)
            .Define("OUTPUT_PITCH_Y", words_.outputYPitch)
            .Define("OUTPUT_OFFSET_X", words_.outputOffsetX)
            .Define("OUTPUT_WIDTH", words_.outputWidth)
            .Define("OUTPUT_HEIGHT", words_.outputHeight)
            .Define("OUTPUT_FEATURE", words_.featureCount)
            .Define("OUTPUT_BATCH_PITCH", words_.outputBatchPitch)
            .Define("SUB_GROUP_SIZE", ConvPassGroupWidth)
            .Define("LAYOUT_BYXF", words_.isChannelsLast)
            .Define("INPUT0_TYPE", KernelFloatType(type_))
            .Define("OUTPUT_TYPE", KernelFloatType(type_))
            .Text();
    }

  private:
    using PaddingParams = std::array<u32, 21>;

    TensorDataType type_;
    PaddingConstants words_;
    ParameterBlock<PaddingParams> block_;
    struct {
        u32 input;
        u32 output;
    } offsets_{};
};

class Expand2ColShader final : public ShaderImpl {
  public:
    explicit Expand2ColShader(const MlssConvolutionDesc& convolution)
        : ShaderImpl(EntryOf(KernelId::Expand2Col)),
          type_(convolution.Shape.type),
          block_{SourceOfEntry(), {ConvPassGroupWidth, convolution.Shape.IsHalf()}},
          constants_(ExpandToColumnsConstants::Of(convolution.Shape)) {
        localSizes_ = {ConvPassGroupWidth};
        groups_ = constants_.Groups();
        inputs_[0] = {PhysicalBytes(convolution.InputDesc), &constants_.inputOffset};
        output_ = {constants_.OutputElements() * TensorDataTypeSize(type_), &constants_.outputOffset};
        Expose(block_, constants_);
    }

    std::string GetBuildOptions() const override {
        return BuildSubgroupUnitTypeOptions(ConvPassGroupWidth, type_);
    }

  private:
    struct Params {
        u32 subGroupSize;
        u32 isHalf;
        u32 zero;
    };

    TensorDataType type_;
    ParameterBlock<Params> block_;
    ExpandToColumnsConstants constants_;
};

struct WinogradActivationCode {
    static constexpr u32 Unknown = 12;

    u32 code;
    f32 a;
    f32 b;

    static WinogradActivationCode Of(const MetaCommandOptionalActivation& activation) {
        using enum ActivationFunction;
        if (!activation.IsPresent()) return {};
        const ActivationFunction function = activation.Code();
        if (function == Tanh) return {MapActivationToKernelCode(ScaledTanh), 1, 1};
        const u32 code = MapActivationToKernelCode(function);
        const bool isKnown = code != 0 || function == Identity || function == None;
        return {isKnown ? code : Unknown, activation.First, activation.Second};
    }
};

class WinogradParamShader final : public ShaderImpl {
  public:
    explicit WinogradParamShader(const MlssConvolutionDesc& convolution)
        : ShaderImpl(EntryOf(KernelId::WinogradParams)),
          type_(convolution.Shape.type),
          block_{.type = DataTypeBit(type_),
                 .activation = WinogradActivationCode::Of(convolution.Attributes.Activation)},
          constants_(WinogradParamRootConstants::Of(convolution.Shape)) {
        bufferArgumentCount_ = 1;
        localSizes_ = {ConvPassGroupWidth};
        output_ = {sizeof(WinogradParamConstants), &block_.outputOffset};
        Expose(block_, constants_);
    }

    std::string GetBuildOptions() const override {
        return BuildOptions()
            .Define("OUTPUT_TYPE", KernelFloatType(type_))
            .Define("OUTPUT_OFFSET", block_.outputOffset)
            .Define("ACTIVATION_FUNCTION", block_.activation.code)
            .Define("ACTIVATION_PARAM_A", block_.activation.a)
            .Define("ACTIVATION_PARAM_B", block_.activation.b)
            .Text();
    }

  private:
    struct WinogradParamBlock {
        u32 type;
        u32 outputOffset;
        WinogradActivationCode activation;
        u32 zero;
    };

    TensorDataType type_;
    WinogradParamBlock block_;
    WinogradParamRootConstants constants_;
};

}  // namespace

MlssShaderHandle CreateCopyShader(const TensorShape& tensor) {
    return std::make_unique<CopyShader>(tensor);
}

MlssShaderHandle CreateMaskShader(const MlssConvolutionDesc& convolution) {
    if (!IsMaskWorthwhile(convolution.Shape)) return nullptr;
    return std::make_unique<MaskShader>(convolution);
}

MlssShaderHandle CreatePaddingShader(const MlssConvolutionDesc& convolution) {
    return std::make_unique<Padding>(convolution);
}

MlssShaderHandle CreateExpand2ColShader(const MlssConvolutionDesc& convolution) {
    return std::make_unique<Expand2ColShader>(convolution);
}

MlssShaderHandle CreateWinogradParamShader(const MlssConvolutionDesc& convolution) {
    return std::make_unique<WinogradParamShader>(convolution);
}

bool HasWinogradActivationCode(const MetaCommandOptionalActivation& activation) {
    return WinogradActivationCode::Of(activation).code != WinogradActivationCode::Unknown;
}

}  // namespace BRIVO::MLSS
