#pragma once

#include "ddi/resources.h"
#include "passes/pass_switches.h"
#include "passes/passes.h"

namespace BRIVO {

// The passes that need an object for this resource: those that are on and can handle its sample count, if it
// is an image that is presented. With D3D9On12, any texture that could be presented counts.
PassObjects NeedsAuxPassObjects(const PassSwitches& passes, bool isD3D9On12, const ddi::HeapDescription* heap,
                                const ddi::ResourceDescription& resource);

}  // namespace BRIVO
