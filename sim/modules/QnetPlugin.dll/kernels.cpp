#include "kernels.h"

#include <sstream>

#include "base/bytes.h"

namespace sim {

namespace {

using namespace siblings;

constexpr u64 GroupWidth = 4;

// SRC, DST and WEI are the tensors. TAKE_PLACE assigns the work-item an element of one of them.
constexpr char Prologue[] = R"(
#pragma OPENCL EXTENSION cl_khr_fp16 : enable
#define AT(T, n, c, y, x) (T##_CHANNELS_LAST ? (((n) * T##_H + (y)) * T##_W + (x)) * T##_C + (c) \
                                             : (((n) * T##_C + (c)) * T##_H + (y)) * T##_W + (x))
#define TAKE_PLACE(T)                                                                     \
    const int item = get_global_id(0), n = get_global_id(2), c = get_global_id(1);        \
    const int y = item / T##_W, x = item % T##_W;                                         \
    if (y >= T##_H) return
#define IS_INSIDE(y, x) ((y) >= 0 && (y) < SRC_H && (x) >= 0 && (x) < SRC_W)
#define KERNEL __attribute__((reqd_work_group_size(4, 1, 1))) __kernel void
)";

constexpr char PoolingText[] = R"(
KERNEL plugin_pooling(const __global TYPE* src, __global int* workspace, __global TYPE* dst) {
    TAKE_PLACE(DST);
    float sum = 0, most = -INFINITY, cells = 0;
    for (int i = 0; i < WINDOW_Y * WINDOW_X; ++i) {
        const int sy = y * STRIDE_Y - PAD_Y + i / WINDOW_X, sx = x * STRIDE_X - PAD_X + i % WINDOW_X;
        if (!IS_INSIDE(sy, sx)) continue;
        const float value = src[AT(SRC, n, c, sy, sx)];
        sum += value, most = fmax(most, value), cells += 1;
    }
    dst[AT(DST, n, c, y, x)] = cells == 0 ? 0 : IS_MAXIMUM ? most : sum / cells;
}
)";

// The reorder reverses the filter, so that a missing reorder gives wrong sums.
constexpr char ReorderText[] = R"(
KERNEL plugin_reorder(const __global TYPE* wei, __global TYPE* reordered) {
    TAKE_PLACE(WEI);
    const int i = AT(WEI, n, c, y, x);
    reordered[DST_OFFSET0 + WEI_N * WEI_C * WEI_H * WEI_W - 1 - i] = wei[i];
}
)";

constexpr char ConvolutionText[] = R"(
#if !IS_PRECOMPILED
KERNEL plugin_convolution(const __global TYPE* src, const __global TYPE* wei, const __global TYPE* bias,
                          __global TYPE* dst) {
    wei += WEI_OFFSET_DML;
#elif HAS_BIAS
KERNEL plugin_convolution(const __global TYPE* src, const __global TYPE* wei, __global TYPE* dst,
                          const __global TYPE* bias) {
#else
KERNEL plugin_convolution(const __global TYPE* src, const __global TYPE* wei, __global TYPE* dst) {
#endif
    TAKE_PLACE(DST);
    const int firstChannel = c / (DST_C / GROUPS) * WEI_C;
    float sum = 0;
    for (int ky = 0; ky < WEI_H; ++ky) {
        for (int kx = 0; kx < WEI_W; ++kx) {
            const int sy = y * STRIDE_Y - PAD_Y + ky * (GAP_Y + 1), sx = x * STRIDE_X - PAD_X + kx * (GAP_X + 1);
            for (int k = 0; k < WEI_C && IS_INSIDE(sy, sx); ++k) {
                const int i = AT(WEI, c, k, ky, kx);
                sum += (float)src[AT(SRC, n, firstChannel + k, sy, sx)] *
                       (float)wei[IS_REORDERED ? WEI_N * WEI_C * WEI_H * WEI_W - 1 - i : i];
            }
        }
    }
#if HAS_BIAS
    sum += bias[c];
#endif
    dst[AT(DST, n, c, y, x)] = ACTIVATED;
}
)";

class Options {
  public:
    template <class Value>
    Options& Define(const std::string& name, const Value& value) {
        text_ << " -D" << name << '=' << std::hexfloat << value;
        return *this;
    }
    Options& Pair(const std::string& name, const QnetPair& pair) {
        return Define(name + "_Y", pair.Y).Define(name + "_X", pair.X);
    }
    Options& Tensor(const std::string& name, const QnetSizes& sizes, QnetFormat format) {
        Define(name + "_N", sizes.Batch).Define(name + "_C", sizes.Channels);
        Define(name + "_H", sizes.Height).Define(name + "_W", sizes.Width);
        return Define(name + "_CHANNELS_LAST",
                      format == QnetFormat::Nhwc || format == QnetFormat::GroupedNhwc);
    }
    Options& Type(QnetDataType type) {
        return Define("TYPE", type == QnetDataType::Float16 ? "half" : "float");
    }
    std::string Text() const { return text_.str(); }

  private:
    std::ostringstream text_;
};

PluginKernel KernelOver(const QnetSizes& sizes, const char* text, const Options& options) {
    return {
        .text = std::string(Prologue) + text,
        .options = options.Text(),
        .globalSize = {base::AlignUp(sizes.Height * sizes.Width, GroupWidth), sizes.Channels, sizes.Batch},
        .localSize = {GroupWidth, 1, 1}};
}

// Tanh and Elu have a scaled and a plain form. In the plain form, the second parameter is 0.
const char* ActivatedSum(const QnetConvolutionDesc& convolution) {
    const bool isScaled = convolution.ActivationBeta != 0;
    switch (convolution.Activation) {
        case QnetActivation::Relu:
            return "(sum>0?sum:ALPHA*sum)";
        case QnetActivation::Tanh:
            return isScaled ? "ALPHA*tanh((float)BETA*sum)" : "tanh(sum)";
        case QnetActivation::Elu:
            return isScaled ? "BETA*(sum>0?sum:ALPHA*expm1(sum))" : "(sum>0?sum:ALPHA*expm1(sum))";
        case QnetActivation::Linear:
            return "ALPHA*sum+BETA";
        case QnetActivation::Logistic:
            return "1/(1+exp(-sum))";
        default:
            return "sum";
    }
}

}  // namespace

PluginKernel PoolingKernel(const QnetPoolingDesc& pooling, const PluginSettings& settings) {
    Options options;
    options.Type(pooling.InputType)
        .Tensor("SRC", pooling.Input, pooling.InputFormat)
        .Tensor("DST", pooling.Output, pooling.OutputFormat)
        .Pair("WINDOW", pooling.Window)
        .Pair("STRIDE", pooling.Stride)
        .Pair("PAD", pooling.StartPadding)
        .Define("IS_MAXIMUM", pooling.Function == QnetPoolingFunction::Maximum);
    PluginKernel kernel = KernelOver(pooling.Output, PoolingText, options);
    kernel.isPrecompiled = settings.precompiles;
    return kernel;
}

std::vector<PluginKernel> ConvolutionKernels(const QnetConvolutionDesc& convolution,
                                             const PluginSettings& settings) {
    using Reorder = PluginSettings::Reorder;
    QnetSizes filter = convolution.Filter;
    filter.Batch *= convolution.Groups;
    Options options;
    options.Type(convolution.InputType).Tensor("WEI", filter, convolution.FilterFormat);

    PluginKernel reorder = KernelOver(filter, ReorderText, options);
    reorder.kind = QnetKernelKind::WeightReorder;
    reorder.reorderedWeightBytes = filter.Batch * filter.Channels * filter.Height * filter.Width *
                                   (convolution.FilterType == QnetDataType::Float16 ? 2 : 4);

    options.Tensor("SRC", convolution.Input, convolution.InputFormat)
        .Tensor("DST", convolution.Output, convolution.OutputFormat)
        .Define("GROUPS", convolution.Groups)
        .Pair("STRIDE", convolution.Stride)
        .Pair("PAD", convolution.StartPadding)
        .Pair("GAP", convolution.Dilation)
        .Define("HAS_BIAS", convolution.IsBiasAbsent == 0)
        .Define("IS_REORDERED", settings.reorder != Reorder::None)
        .Define("IS_PRECOMPILED", settings.precompiles)
        .Define("ALPHA", convolution.ActivationAlpha)
        .Define("BETA", convolution.ActivationBeta)
        .Define("ACTIVATED", ActivatedSum(convolution));
    PluginKernel main = KernelOver(convolution.Output, ConvolutionText, options);
    main.kind = QnetKernelKind::Convolution;
    main.isPrecompiled = settings.precompiles;

    if (settings.reorder == Reorder::None) return {main};
    return settings.reorder == Reorder::First ? std::vector{reorder, main} : std::vector{main, reorder};
}

}  // namespace sim
