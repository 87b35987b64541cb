#pragma once

#include "ml/kernels/ml_kernel.h"
#include "ml/record_kernel.h"
#include "ml/tensor.h"
#include "siblings/kernel_plugin.h"

// What the operators share that take kernels from the deep-learning plug-in.

namespace BRIVO {

// The plug-in is told no strides, so it can only serve tensors without gaps, in one of its two formats.
bool CanPluginAddress(const TensorShape& tensor);

siblings::QnetSizes PluginSizesOf(const TensorShape& tensor);
siblings::QnetPair PluginPairOf(const PerSpatialAxis& values);
siblings::QnetDataType PluginTypeOf(const TensorShape& tensor);
siblings::QnetFormat PluginFormatOf(const TensorShape& tensor);

// It has code, and groups that can be dispatched. The next two take only such kernels.
bool IsPluginKernelUsable(const siblings::QnetKernelAlt& kernel);
ThreadGroups PluginGroupsOf(const siblings::QnetKernelAlt& kernel);
// Source is compiled with its own options, then `moreOptions`; a binary takes neither. The result points to
// nothing of the plug-in's.
MlKernel BuildPluginKernel(Device& device, const siblings::QnetKernelAlt& kernel,
                           std::string_view moreOptions = {});

}  // namespace BRIVO
