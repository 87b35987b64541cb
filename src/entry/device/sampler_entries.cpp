#include "entry/device/sampler_entries.h"

#include "descriptors/sampler.h"

namespace BRIVO {

void CreateSampler(Device& device, const ddi::CreateSamplerArguments* arguments, u64 descriptor) {
    EncodeSamplerState(device, *Require(Require(arguments)->description),
                       Require(reinterpret_cast<SamplerDescriptor*>(descriptor)));
}

}  // namespace BRIVO
