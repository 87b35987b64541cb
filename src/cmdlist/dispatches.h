#pragma once

#include "cmdlist/pipeline_variants.h"
#include "gpu/compute_state.h"
#include "pipeline/compute_pipeline_state.h"

namespace BRIVO {

class CommandList;

// What a dispatch leaves for the next one.
struct DispatchState {
    LoadedKernels kernels{16};
    const ComputePipelineState* pipeline = nullptr;  // whose kernel the walker starts
    CmdComputeWalker walker;  // complete but for the constants and the numbers of groups
    // The walker's dword that says where its constants lie, with the bits that are the program's own. Not in
    // the walker: a copy right after a store into it would have to wait.
    u32 indirectData = 0;
    bool isWide = false;  // groups along X and Y trade places
};

// Enters the compute buffer and loads a kernel, also one of the driver's own. Returns the number by which a
// walker starts it. The application's next dispatch loads its own kernel and constants again.
u32 LoadComputeKernel(CommandList& list, const ComputeKernel& kernel,
                      const PipelineSelectRecord& mode = ComputeMode);

// Enters the compute buffer and brings pipeline, kernel and constants up to date: `DispatchState::walker` can
// be written. Returns the pipeline state that it runs; null, with nothing done, when no compute one is bound.
const ComputePipelineState* PrepareDispatch(CommandList& list, RootValues rootValues = RootValues::AsSet);

// Tells the instrumentation tool of the next walker. Returns where the kernel starts that the tool wants it
// to run instead.
std::optional<u32> InstrumentDispatch(CommandList& list, u64 serial);

void Dispatch(CommandList& list, u32 x, u32 y, u32 z);

// Neither mesh shaders nor rays are run; the calls only begin their sort of work.
void DispatchMesh(CommandList& list, u32 x, u32 y, u32 z);
void DispatchRays(CommandList& list, const void* description);

}  // namespace BRIVO
