#pragma once

#include "core/video_forwarding.h"
#include "ddi/residency.h"

namespace BRIVO {

// The device-core entries that bring objects into the memory of the GPU and let them go.

HRESULT MakeResident(Device& device, VideoSlot video, ddi::MakeObjectsResident* request);
HRESULT Evict(Device& device, const ddi::EvictObjects* request);
HRESULT OfferResources(Device& device, const ddi::OfferObjects* request);
void ReclaimResources(Device& device, ddi::ReclaimObjects* request);

}  // namespace BRIVO
