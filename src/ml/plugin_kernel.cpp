#include "ml/plugin_kernel.h"

#include "base/table.h"
#include "ml/build_options.h"
#include "ml/convolution/description.h"

namespace BRIVO {

using siblings::QnetKernelAlt;

bool CanPluginAddress(const TensorShape& tensor) {
    return IsConvTensorPacked(tensor);
}

siblings::QnetSizes PluginSizesOf(const TensorShape& tensor) {
    const PerDimension& size = tensor.Size;
    return {size[Axis::Batch], size[Axis::Channel], size[Axis::Height], size[Axis::Width]};
}

siblings::QnetPair PluginPairOf(const PerSpatialAxis& values) {
    return {static_cast<u32>(values[Spatial::Y]), static_cast<u32>(values[Spatial::X])};
}

siblings::QnetDataType PluginTypeOf(const TensorShape& tensor) {
    return tensor.DataType == TensorDataType::Float16 ? siblings::QnetDataType::Float16
                                                      : siblings::QnetDataType::Float32;
}

siblings::QnetFormat PluginFormatOf(const TensorShape& tensor) {
    return IsNchw(tensor) ? siblings::QnetFormat::Nchw : siblings::QnetFormat::Nhwc;
}

bool IsPluginKernelUsable(const QnetKernelAlt& kernel) {
    return kernel.Code != nullptr && kernel.CodeSize != 0 && !base::Contains(kernel.LocalSize, u64{0});
}

ThreadGroups PluginGroupsOf(const QnetKernelAlt& kernel) {
    const auto groups = [&](std::size_t axis) {
        return static_cast<u32>(static_cast<u32>(kernel.GlobalSize[axis]) / kernel.LocalSize[axis]);
    };
    return {groups(0), groups(1), groups(2)};
}

// The plug-in is updated apart from the driver, and may then return the same code with other options. So the
// kernel's key in the cache is the options, not the operator's description.
MlKernel BuildPluginKernel(Device& device, const QnetKernelAlt& kernel, std::string_view moreOptions) {
    const std::span code(kernel.Code, kernel.CodeSize);
    BuildOptions options;
    if (kernel.IsPrecompiled()) {
        const auto [x, y, z] = kernel.LocalSize;
        options.Define("CL_BIN", 1).Define("LWS_SIZE_X", x).Define("LWS_SIZE_Y", y).Define("LWS_SIZE_Z", z);
        return {device, {code, MlKernelCodeKind::Binary}, options.Text()};
    }
    options.Append(kernel.Options != nullptr ? kernel.Options : "").Append(moreOptions);
    return {device, {code, MlKernelCodeKind::OpenClSource}, options.Text()};
}

}  // namespace BRIVO
