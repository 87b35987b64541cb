#pragma once

#include "ddi/resources.h"

namespace BRIVO {

struct Device;

// Which passes keep an object for a resource. The objects lie in the runtime's private memory, behind the
// resource's handle record.
struct PassObjects {
    bool antiAliasing = false;
    bool sharpening = false;

    u64 Size() const;
};

// For images that are presented, and for what stands for them where the application speaks the older
// interface.
PassObjects PassObjectsOf(const Device& device, const ddi::HeapDescription* heap,
                          const ddi::ResourceDescription& resource);

}  // namespace BRIVO
