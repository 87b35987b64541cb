#pragma once

#include <string>

#include "ml/pooling/description.h"
#include "ml/record_kernel.h"

namespace siblings {
struct QnetKernelAlt;
}

namespace BRIVO {

class PluginMemoryHolder;

// How the driver's own kernel divides the output among work-groups.
struct PoolingKernelChoice {
    u32 groupWidth;
    ThreadGroups groups;
};

PoolingKernelChoice SelectGenericPoolingKernel(const PoolingCreateDesc& pooling);
std::string FormatPoolingKernelOptions(const PoolingCreateDesc& pooling, const PoolingKernelChoice& choice);

// Null if the plug-in does not support such a pooling, or has no kernel that can be used.
const siblings::QnetKernelAlt* SelectPoolingPluginKernel(const PoolingCreateDesc& pooling,
                                                         const MlHardware& hardware,
                                                         PluginMemoryHolder& query);

}  // namespace BRIVO
