#include "ml/pooling/kernel_choice.h"

#include "core/kernel_plugin.h"
#include "ml/plugin_kernel.h"
#include "ml/tensor_options.h"

namespace BRIVO {

namespace {

// Whether the windows fit the image exactly, without padding: the kernel then needs no bounds checks. The
// output may have fewer windows than fit.
bool DoWindowsCoverExactly(const PoolingCreateDesc& pooling, std::size_t spatial, std::size_t axis) {
    const PoolingAttributes& attributes = pooling.Attributes;
    const u64 side = pooling.InputDesc.Size[axis], stride = attributes.Stride[spatial];
    return attributes.StartPadding[spatial] == 0 && attributes.EndPadding[spatial] == 0 &&
           ReachOfWindows(attributes, spatial, pooling.OutputDesc.Size[axis]) <= side &&
           (stride == 0 || (side - attributes.WindowSize[spatial]) % stride == 0);
}

siblings::QnetPoolingDesc DescribeForPlugin(const PoolingCreateDesc& pooling) {
    const auto& [input, output, attributes] = pooling;
    return {.Batch = static_cast<u32>(input.Size[Axis::Batch]),
            .Input = PluginSizesOf(input),
            .Output = PluginSizesOf(output),
            .Window = PluginPairOf(attributes.WindowSize),
            .Stride = PluginPairOf(attributes.Stride),
            .StartPadding = PluginPairOf(attributes.StartPadding),
            .EndPadding = PluginPairOf(attributes.EndPadding),
            .InputType = PluginTypeOf(input),
            .OutputType = PluginTypeOf(output),
            .InputFormat = PluginFormatOf(input),
            .OutputFormat = PluginFormatOf(output),
            .Function = attributes.Function == PoolingFunction::Maximum
                            ? siblings::QnetPoolingFunction::Maximum
                            : siblings::QnetPoolingFunction::Average};
}

}  // namespace

PoolingKernelChoice SelectGenericPoolingKernel(const PoolingCreateDesc& pooling) {
    constexpr u32 WidestGroup = 32;
    const PerDimension& size = pooling.OutputDesc.Size;
    const auto planes = static_cast<u32>(size[Axis::Batch] * size[Axis::Channel]);
    const auto height = static_cast<u32>(size[Axis::Height]), width = static_cast<u32>(size[Axis::Width]);

    const TensorLayout layout = GetTensorLayout(pooling.InputDesc);
    if (layout == TensorLayout::Nchw || layout == TensorLayout::Nhwc)
        return {WidestGroup, {base::DivideUp(width, WidestGroup), height, planes}};

    u32 groupWidth = std::clamp(planes, 1u, WidestGroup);
    while (planes % groupWidth != 0) --groupWidth;
    return {groupWidth, {planes / groupWidth, width, height}};
}

std::string FormatPoolingKernelOptions(const PoolingCreateDesc& pooling, const PoolingKernelChoice& choice) {
    using enum TensorOption;
    using namespace Spatial;
    const auto& [input, output, attributes] = pooling;
    BuildOptions options;
    DefineWorkGroupRow(options, choice.groupWidth);
    DefineUnitType(options, attributes.Precision);
    DefineIndexedTensor(options, "INPUT0", IndexedTensor::Of(input),
                        {PlaneSize, Offset, Pitches, FeatureCount});
    options.Define("STRIDE_SIZE_X", attributes.Stride[X])
        .Define("STRIDE_SIZE_Y", attributes.Stride[Y])
        .Define("POOL_SIZE_X", attributes.WindowSize[X])
        .Define("POOL_SIZE_Y", attributes.WindowSize[Y])
        .Define("PADDING_SIZE_X", attributes.StartPadding[X])
        .Define("PADDING_SIZE_Y", attributes.StartPadding[Y]);
    DefineIndexedTensor(options, "OUTPUT", IndexedTensor::Of(output),
                        {PlaneSize, Offset, Pitches, FeatureCount, BatchCount});
    options.Define("MAX_POOLING", attributes.Function == PoolingFunction::Maximum)
        .Define("MAX_WITH_ARGMAX_POOLING", 0)
        .Define("AVG_POOLING", attributes.Function == PoolingFunction::Average)
        .Define("L2_POOLING", attributes.Function == PoolingFunction::L2);
    DefineOutputLayout(options, GetTensorLayout(input));
    if (!DoWindowsCoverExactly(pooling, Y, Axis::Height) || !DoWindowsCoverExactly(pooling, X, Axis::Width))
        options.Define("CHECK_BOUNDRY");
    options.Define("DYNAMIC_KERNEL_DIVIDER");
    DefineElementTypes(options, {"UNIT", "INPUT0", "OUTPUT", "FILTER", "BIAS"}, attributes.Precision);
    return options.Text();
}

const siblings::QnetKernelAlt* SelectPoolingPluginKernel(const PoolingCreateDesc& pooling,
                                                         const MlHardware& hardware,
                                                         PluginMemoryHolder& query) {
    const bool suitsPlugin =
        hardware.IsPluginPlatform() && GetTensorLayout(pooling.InputDesc) == TensorLayout::Nhwc &&
        pooling.Attributes.Function != PoolingFunction::L2 && AllTensors(pooling.Tensors(), CanPluginAddress);
    if (!suitsPlugin) return nullptr;
    const siblings::QnetKernelAlt* last = nullptr;
    for (const siblings::QnetKernelAlt& kernel :
         query.QueryPluginPoolingKernels(DescribeForPlugin(pooling))) {
        if (IsPluginKernelUsable(kernel)) last = &kernel;
    }
    return last;
}

}  // namespace BRIVO
