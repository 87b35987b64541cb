#pragma once

#include "sim/modules/plugin_control.h"

// The plug-in's own kernels, with one work-item for each element. They share no code with the driver's.

namespace sim {

PluginKernel PoolingKernel(const siblings::QnetPoolingDesc& pooling, const PluginSettings& settings);
std::vector<PluginKernel> ConvolutionKernels(const siblings::QnetConvolutionDesc& convolution,
                                             const PluginSettings& settings);

}  // namespace sim
