#pragma once

#include "gpu/compute_state.h"
#include "pipeline/compute_pipeline_state.h"

namespace BRIVO {

class CommandList;

// What a dispatch leaves for the next one.
struct DispatchState {
    LoadedKernels kernels;
    const ComputePipelineState* pipeline = nullptr;  // whose kernel the walker starts
    CmdComputeWalker walker;  // complete but for the constants and the numbers of groups
    // Where its constants lie. Not in the walker: a copy right after a store into it would have to wait.
    u32 constants = 0;
};

void Dispatch(CommandList& list, u32 x, u32 y, u32 z);

// Neither mesh shaders nor rays are run; the calls only begin their sort of work.
void DispatchMesh(CommandList& list, u32 x, u32 y, u32 z);
void DispatchRays(CommandList& list, const void* description);

}  // namespace BRIVO
