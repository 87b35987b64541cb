#pragma once

#include "core/video_forwarding.h"
#include "ddi/residency.h"

namespace BRIVO {

// The device-core entries that make objects resident in GPU memory, evict, offer and reclaim them.

HRESULT MakeResident(Device& device, VideoSlot video, ddi::MakeObjectsResident* request);
HRESULT Evict(Device& device, const ddi::EvictObjects* request);
HRESULT OfferResources(Device& device, const ddi::OfferObjects* request);
void ReclaimResources(Device& device, ddi::ReclaimObjects* request);

}  // namespace BRIVO
