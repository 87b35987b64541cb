#pragma once

#include "sim/modules/plugin_control.h"

// The plug-in's kernels: one work-item for each element, and none of the driver's texts.

namespace sim {

PluginKernel PoolingKernel(const siblings::QnetPoolingDesc& pooling, const PluginSettings& settings);
std::vector<PluginKernel> ConvolutionKernels(const siblings::QnetConvolutionDesc& convolution,
                                             const PluginSettings& settings);

}  // namespace sim
