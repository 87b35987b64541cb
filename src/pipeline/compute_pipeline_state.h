#pragma once

#include "core/program_memory.h"
#include "gpu/compute_state.h"
#include "pipeline/pipeline_state.h"
#include "pipeline/shader.h"

namespace BRIVO {

class RootSignature;

// What a kernel finds in memory when it starts: root arguments, then values of the driver, then constants of
// its program.
struct KernelConstants {
    u32 size = 0;
    u32 argumentBytes = 0;
    std::vector<u8> rest;  // in whole registers, complete but for the next value
    // Where in `rest` the address of the bound heap of views goes.
    std::optional<u32> heapAddress;
};

// One kernel, with everything that dispatches need of it ready to be copied.
class ComputePipelineState final : public PipelineState {
  public:
    // `signature` may be null.
    ComputePipelineState(Device& device, const ComputeShader& shader, const RootSignature* signature,
                         u64 runtimeHandle, const BuildRequest& request);
    ~ComputePipelineState() override;

    const ProgramPlaces& Places() const { return places_; }

    ComputeKernel kernel;
    KernelConstants constants;
    bool isWide;  // groups along X and Y trade places

    // What it is made from, which outlives it.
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
