#pragma once

#include "ddi/resources.h"
#include "passes/pass_switches.h"
#include "passes/passes.h"

namespace BRIVO {

// For images that are presented, and for what stands for them where the application speaks the older
// interface.
PassObjects NeedsAuxPassObjects(const PassSwitches& passes, bool isD3D9On12, const ddi::HeapDescription* heap,
                                const ddi::ResourceDescription& resource);

}  // namespace BRIVO
