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
struct ComputePipelineState : PipelineState {
    // `signature` may be null.
    ComputePipelineState(Device& device, const ComputeShader& shader, const RootSignature* signature,
                         u64 runtimeHandle);

    // The instrumentation tool's name for the kernel.
    u64 KernelIdentifier() const { return serial * 16 + 8; }

    const ProgramMemory::Place& Code() const { return code_; }
    const ProgramMemory::Place& Data() const { return data_; }

    ComputeKernel kernel;
    KernelConstants constants;
    bool isWide;  // groups along X and Y trade places

  private:
    void PlaceCode(Device& device, const siblings::CompiledCsProgram& program);
    void PlaceScratch(Device& device, u32 bytesOfThread);
    void CollectConstants(const siblings::CompiledCsProgram& program, u32 firstSampler);
    void DivideStageData(const HardwareSwitches& switches);
    void ReportKernel(Device& device, const siblings::Kernel& code) const;

    ProgramMemory::Place code_;
    ProgramMemory::Place data_;
    GpuPool::Owned scratch_;  // where pipeline states do not share theirs
};

}  // namespace BRIVO
