#include <limits>

#include "core/adapter.h"
#include "core/device.h"
#include "core/kernel_plugin.h"
#include "ml/convolution/variants.h"
#include "ml/plugin_kernel.h"

namespace BRIVO {

namespace {

using siblings::QnetKernelAlt;
using siblings::QnetKernelKind;

siblings::QnetActivation PluginActivationOf(ActivationFunction function) {
    using enum ActivationFunction;
    switch (function) {
        case Elu:
        case ScaledElu:
            return siblings::QnetActivation::Elu;
        case LeakyRelu:
        case ParameterizedRelu:
        case Relu:
            return siblings::QnetActivation::Relu;
        case Linear:
            return siblings::QnetActivation::Linear;
        case ScaledTanh:
        case Tanh:
            return siblings::QnetActivation::Tanh;
        case Sigmoid:
            return siblings::QnetActivation::Logistic;
        default:
            return siblings::QnetActivation::None;
    }
}

// Whether the plug-in does not support the activation's function. Checks it even if the activation is absent.
bool DoesPluginLack(const MetaCommandOptionalActivation& activation) {
    const ActivationFunction function = activation.Code();
    return function < ActivationFunction::None &&
           PluginActivationOf(function) == siblings::QnetActivation::None;
}

siblings::QnetConvolutionDesc FillPluginConvolutionDesc(const ConvolutionCreateDesc& convolution) {
    using siblings::QnetFormat;
    const auto& [input, filter, bias, output, attributes] = convolution;
    const Activation activation = DecodeOptionalActivation(attributes.Activation);
    siblings::QnetConvolutionDesc plugin{
        .Batch = input.Size[Axis::Batch],
        .Groups = attributes.GroupCount,
        .Input = PluginSizesOf(input),
        .Output = PluginSizesOf(output),
        .Filter = PluginSizesOf(filter),
        .BiasLength = bias.IsPresent() ? bias.Size[Axis::Channel] : 0,
        .StartPadding = PluginPairOf(attributes.StartPadding),
        .EndPadding = PluginPairOf(attributes.EndPadding),
        .Stride = PluginPairOf(attributes.Stride),
        .Dilation = {attributes.Dilation[Spatial::Y] - 1, attributes.Dilation[Spatial::X] - 1},
        .IsBiasAbsent = !bias.IsPresent(),
        .InputType = PluginTypeOf(input),
        .FilterType = PluginTypeOf(filter),
        .BiasType = PluginTypeOf(bias),
        .OutputType = PluginTypeOf(output),
        .InputFormat = PluginFormatOf(input),
        .FilterFormat = PluginFormatOf(filter),
        .OutputFormat = PluginFormatOf(output),
        .ActivationAlpha = activation.first,
        .ActivationBeta = activation.second,
        .Activation = PluginActivationOf(activation.function)};
    if (attributes.GroupCount > 1) {
        plugin.Filter.Batch /= attributes.GroupCount;
        plugin.FilterFormat = IsNchw(filter) ? QnetFormat::GroupedNchw : QnetFormat::GroupedNhwc;
    }
    return plugin;
}

struct PluginAnswer {
    const QnetKernelAlt* convolution;
    const QnetKernelAlt* reorder;  // null when the convolution reads the filter as it is given
};

std::optional<PluginAnswer> SelectPluginConvolutionKernel(std::span<const QnetKernelAlt> kernels,
                                                          const ConvolutionRecord& record) {
    // A later entry replaces an earlier one of its kind, unless it cannot be dispatched.
    const auto find = [&](QnetKernelKind kind) {
        const QnetKernelAlt* found = nullptr;
        for (const QnetKernelAlt& kernel : kernels) {
            if (kernel.Kind == kind && (found == nullptr || IsPluginKernelUsable(kernel))) found = &kernel;
        }
        return found;
    };
    // A binary takes no offset for the filter, but the filter has one if it lies after a managed bias.
    const auto canRun = [&](const QnetKernelAlt& kernel) {
        return IsPluginKernelUsable(kernel) &&
               !(kernel.IsPrecompiled() && record.description.BiasDesc.IsManaged());
    };
    const PluginAnswer answer{find(QnetKernelKind::Convolution), find(QnetKernelKind::WeightReorder)};
    if (answer.convolution == nullptr || !canRun(*answer.convolution)) return std::nullopt;
    if (answer.reorder == nullptr) return answer;
    const u64 bytes = answer.reorder->ReorderedWeightBytes;
    if (!canRun(*answer.reorder) || bytes == 0 || bytes > std::numeric_limits<u32>::max())
        return std::nullopt;
    return answer;
}

ConvolutionPass PluginPassOf(Device& device, const QnetKernelAlt& kernel, const std::string& options) {
    return {BuildPluginKernel(device, kernel, options), PluginGroupsOf(kernel)};
}

ConvolutionKernels BuildPluginConvolutionKernel(Device& device, const ConvolutionRecord& record,
                                                const PluginAnswer& answer) {
    using enum ConvSurface;
    const ConvMemoryLayout memory = LayOutConvolutionMemory(
        record,
        {.preparedFilterBytes = answer.reorder != nullptr ? answer.reorder->ReorderedWeightBytes : 0});
    const std::string offset = std::to_string(memory.filterOffset);
    // The plug-in's source needs an offset that is not a constant expression, so a term that is always 0 is
    // added.
    const std::string weights = " -DWEI_OFFSET_DML=" + (memory.filterOffset != 0 ? offset + "+" : "") +
                                "get_local_id(2)-get_local_id(2)";

    ConvolutionKernels kernels{memory, PluginPassOf(device, *answer.convolution, weights),
                               answer.convolution->IsPrecompiled()
                                   ? std::vector{Input, Filter, Output, Bias}
                                   : std::vector{Input, Filter, BiasOrNull, Output}};
    if (answer.reorder != nullptr)
        kernels.weightReorder = PluginPassOf(device, *answer.reorder, " -DDST_OFFSET0=" + offset);
    return kernels;
}

}  // namespace

std::optional<ConvolutionKernels> BuildPluginConvVariant(Device& device, const ConvolutionRecord& record) {
    if (DoesPluginLack(record.description.Attributes.Activation)) return std::nullopt;
    PluginMemoryHolder query(device.adapter.plugin);
    const auto answer = SelectPluginConvolutionKernel(
        query.QueryPluginConvolutionKernels(FillPluginConvolutionDesc(record.description)), record);
    if (!answer) return std::nullopt;
    return BuildPluginConvolutionKernel(device, record, *answer);
}

}  // namespace BRIVO
