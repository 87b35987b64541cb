#pragma once

#include "ml/kernels/ml_kernel.h"
#include "ml/record_kernel.h"
#include "ml/tensor.h"
#include "siblings/kernel_plugin.h"

// Helper functions for all operators that use kernels of the deep-learning plug-in.

namespace BRIVO {

// Whether the tensor is packed, in NCHW or NHWC: the plug-in gets no strides.
bool CanPluginAddress(const TensorShape& tensor);

siblings::QnetSizes PluginSizesOf(const TensorShape& tensor);
siblings::QnetPair PluginPairOf(const PerSpatialAxis& values);
siblings::QnetDataType PluginTypeOf(const TensorShape& tensor);
siblings::QnetFormat PluginFormatOf(const TensorShape& tensor);

// Whether the kernel has code and a valid work-group size. PluginGroupsOf and BuildPluginKernel take only
// such kernels.
bool IsPluginKernelUsable(const siblings::QnetKernelAlt& kernel);
ThreadGroups PluginGroupsOf(const siblings::QnetKernelAlt& kernel);
// Source is compiled with the options that the plug-in returned, then `moreOptions`. For a binary, both are
// ignored. The result does not point into the plug-in's memory.
MlKernel BuildPluginKernel(Device& device, const siblings::QnetKernelAlt& kernel,
                           std::string_view moreOptions = {});

}  // namespace BRIVO
