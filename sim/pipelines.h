#pragma once

#include "ddi/descriptors.h"
#include "ddi/pipeline_state.h"
#include "ddi/root_signature.h"
#include "ddi/shaders.h"
#include "sim/command_list.h"

namespace sim {

// What an application makes to run shaders.

class RootSignature : public DeviceObject {
  public:
    RootSignature(const Device& device, const ddi::RootSignatureDescription& description)
        : DeviceObject(device, 54, ddi::CreateRootSignatureArguments{2, &description}) {}
};

class DescriptorHeap : public DeviceObject {
  public:
    DescriptorHeap(const Device& device, u32 type, u32 count)
        : DeviceObject(device, 42, ddi::DescriptorHeapDescription{type, count, 3}) {}

    // The handles of the first descriptor.
    u64 CpuStart() const { return Start(46); }
    u64 GpuStart() const { return Start(47); }

  private:
    u64 Start(u32 slot) const {
        return device_.core.Entry<u64(BRIVO::HandleRecord*, BRIVO::HandleRecord*)>(slot)(device_.Handle(),
                                                                                         Handle());
    }
};

// A shader whose code is `body` behind a head that tells its length.
class Shader {
  public:
    Shader(const Device& device, const RootSignature& signature, std::vector<u32> body, u32 createSlot = 19,
           ShaderHash128 hash = {});
    ~Shader();
    Shader(const Shader&) = delete;
    Shader& operator=(const Shader&) = delete;

    BRIVO::HandleRecord* Handle() const { return memory_.Handle(); }
    u64 CodeHash() const { return CityHash64(code_.data(), code_.size() * sizeof(u32)); }

  private:
    const Device& device_;
    std::vector<u32> code_;
    PrivateMemory memory_;
};

class PipelineState : public DeviceObject {
  public:
    PipelineState(const Device& device, const RootSignature& signature, const Shader& computeShader)
        : DeviceObject(device, 33,
                       ddi::PipelineStateDescription{.computeShader = computeShader.Handle(),
                                                     .rootSignature = signature.Handle()},
                       device.GetRuntime().NewHandle()) {}
};

}  // namespace sim
