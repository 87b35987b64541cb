#pragma once

#include "ddi/resources.h"
#include "passes/pass_switches.h"

namespace BRIVO {

// Which passes keep an object for a resource. The objects lie in the runtime's private memory, behind the
// resource's handle record.
struct PassObjects {
    bool antiAliasing = false;
    bool sharpening = false;

    u64 Size() const;
};

// For images that are presented, and for what stands for them where the application speaks the older
// interface.
PassObjects NeedsAuxPassObjects(const PassSwitches& passes, bool isD3D9On12, const ddi::HeapDescription* heap,
                                const ddi::ResourceDescription& resource);

}  // namespace BRIVO
