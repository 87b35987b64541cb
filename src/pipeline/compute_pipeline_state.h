#pragma once

#include "core/program_memory.h"
#include "gpu/compute_state.h"
#include "pipeline/pipeline_state.h"
#include "pipeline/shader.h"

namespace BRIVO {

class RootSignature;

// The constants of a kernel: root arguments, then values from the driver, then those of the program itself.
struct KernelConstants {
    u32 size = 0;
    u32 argumentBytes = 0;
    std::vector<u8> rest;  // all but the root arguments, in whole registers
    // Where in `rest` a command list writes the address of the bound view heap, if the program needs it.
    std::optional<u32> heapAddress;
};

// One kernel with the commands and constants that a dispatch needs, ready for command lists to copy.
class ComputePipelineState final : public PipelineState {
  public:
    // `signature` may be null.
    ComputePipelineState(Device& device, const ComputeShader& shader, const RootSignature* signature,
                         u64 runtimeHandle, const BuildRequest& request);
    ~ComputePipelineState() override;

    const ProgramPlaces& Places() const { return places_; }

    ComputeKernel kernel;
    KernelConstants constants;
    bool swapsGroupCounts;  // of X and Y

    // What it is made from. The shader and the root signature outlive it.
    const ComputeShader& shader;
    const RootSignature* const signature;
    const u64 runtimeHandle;
    const ComputeProgramState compiled;

  private:
    std::unique_ptr<PipelineState> Rebuild(const BuildRequest& request) const override;
    void PlaceCode(const siblings::CompiledCsProgram& program);
    void PlaceScratch(u32 bytesOfThread);
    void CollectConstants(const siblings::CompiledCsProgram& program);
    void DivideStageData();

    ProgramPlaces places_;
};

}  // namespace BRIVO
