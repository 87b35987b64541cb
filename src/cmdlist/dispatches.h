#pragma once

#include "cmdlist/pipeline_variants.h"
#include "gpu/compute_state.h"
#include "pipeline/compute_pipeline_state.h"

namespace BRIVO {

class CommandList;

// What a list remembers from one dispatch to the next.
struct DispatchState {
    LoadedKernels kernels{16};
    const ComputePipelineState* pipeline = nullptr;  // whose kernel the walker starts; null if it is injected
    CmdComputeWalker walker;  // complete but for the constants and the numbers of groups
    // The walker's dword with the address of its constants and the program's flags. It is kept apart, because
    // copying the walker right after a store into it would stall.
    u32 indirectData = 0;
    bool swapsGroupCounts = false;  // of X and Y
};

// Selects the compute buffer and loads a kernel. Returns the number by which a walker starts it. The
// application's next dispatch loads its own kernel and constants again.
u32 LoadComputeKernel(CommandList& list, const ComputeKernel& kernel,
                      const PipelineSelectRecord& mode = ComputeMode);

// Selects the compute buffer and writes the pending pipeline, kernel and constants, so that
// `DispatchState::walker` can follow. Returns the pipeline state that the walker runs. Returns null and
// writes nothing if no compute pipeline state is bound.
const ComputePipelineState* PrepareDispatch(CommandList& list, RootValues rootValues = RootValues::AsSet);

// Tells the instrumentation tool of the next walker. If the tool replaces the kernel, returns where the new
// one starts.
std::optional<u32> InstrumentDispatch(CommandList& list, u64 serial);

void Dispatch(CommandList& list, u32 x, u32 y, u32 z);

// Mesh shaders and rays are not run: these calls only select the command buffer for them.
void DispatchMesh(CommandList& list, u32 x, u32 y, u32 z);
void DispatchRays(CommandList& list, const void* description);

}  // namespace BRIVO
