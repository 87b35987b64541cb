#include "ml/mvn/kernel_options.h"

#include <bit>

#include "gpu/hardware_switches.h"
#include "ml/persistent_layout.h"
#include "ml/tensor_options.h"

namespace BRIVO {

namespace {

u64 DataSetSize(const MvnCreateDesc& mvn) {
    return mvn.OutputDesc.Size[Axis::Height] * mvn.OutputDesc.Size[Axis::Width];
}

void DefineMvnTensor(BuildOptions& options, std::string_view name, const IndexedTensor& tensor) {
    using enum TensorOption;
    DefineIndexedTensor(options, name, tensor, {PlaneSize, FeatureCount, BatchCount, Offset, Pitches});
}

void DefineScaleOrBias(BuildOptions& options, std::string_view name, const TensorShape& shape, u32 offset) {
    IndexedTensor tensor = IndexedTensor::Of(shape);
    tensor.offset = offset;
    if (tensor.size.batch == 1) tensor.pitch.batch = 0;
    DefineMvnTensor(options, name, tensor);
    options.Define(std::string(name) + "_PER_ELEM", tensor.size.x != 1 || tensor.size.y != 1);
}

}  // namespace

MvnPersistentLayout LayOutManagedTensors(const MvnCreateDesc& mvn) {
    PersistentLayout layout;
    const auto reserve = [&](const MetaCommandOptionalTensorDesc& tensor) -> u32 {
        if (!tensor.IsManaged()) return 0;
        // If rows overlap, the elements may reach further than `TensorMaxExtent`.
        const u64 elements = std::max(TensorMaxExtent(tensor), TensorSpanInElements(tensor));
        return layout.Reserve(elements * TensorDataTypeSize(tensor.DataType), tensor.DataType);
    };
    return {reserve(mvn.BiasDesc), reserve(mvn.ScaleDesc), layout.Bytes()};
}

u32 SelectMvnKernelVariant(const MvnCreateDesc& mvn, const HardwareSwitches& switches) {
    constexpr u64 WidestGroup = 1024, MaxElementsPerItem = 32, SumsPerItem = 2;
    const u64 localBytesPerItem = SumsPerItem * TensorDataTypeSize(mvn.InputDesc.DataType);
    const u64 limit = std::min<u64>({std::bit_floor(static_cast<u32>(switches.workGroupThreads)), WidestGroup,
                                     switches.localMemorySize / localBytesPerItem});
    u32 width = 1;
    for (u64 elementsPerItem = DataSetSize(mvn);
         (elementsPerItem > MaxElementsPerItem || width < elementsPerItem) && 2 * width <= limit;
         elementsPerItem /= 2)
        width *= 2;
    return width;
}

std::string FormatMvnKernelOptions(const MvnCreateDesc& mvn, const MvnPersistentLayout& persistent,
                                   u32 groupWidth) {
    const auto& [input, scale, bias, output, attributes] = mvn;
    const u64 size = DataSetSize(mvn);
    BuildOptions options;
    options.Append("-DDATA_SET_SIZE=" + std::to_string(size))
        .Define("DATA_SETS_COUNT", output.Size[Axis::Batch] * output.Size[Axis::Channel])
        .Define("ITEMS_NUM", size / groupWidth)
        .Define("LEFTOVERS", size % groupWidth)
        .Define("LWS", groupWidth)
        .Define("NORMALIZE_VARIANCE", attributes.NormalizeVariance != 0)
        .Define("EPSILON", attributes.Epsilon)
        .Define("BIAS_USED", bias.IsPresent())
        .Define("SCALE_USED", scale.IsPresent());
    DefineMvnTensor(options, "INPUT", IndexedTensor::Of(input));
    DefineMvnTensor(options, "OUTPUT", IndexedTensor::Of(output));
    DefineUnitType(options, input.DataType);
    if (const auto [function, first, second] = ActivationOf(attributes.Activation);
        function != ActivationFunction::None) {
        options.Define(ActivationFunctionName(function), 1).Define("NL_M", first).Define("NL_N", second);
    }
    if (bias.IsPresent()) DefineScaleOrBias(options, "BIAS", bias, persistent.bias);
    if (scale.IsPresent()) DefineScaleOrBias(options, "SCALE", scale, persistent.scale);
    return options.Text();
}

}  // namespace BRIVO
