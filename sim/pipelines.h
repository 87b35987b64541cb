#pragma once

#include <span>

#include "ddi/descriptors.h"
#include "ddi/indirect.h"
#include "ddi/pipeline_state.h"
#include "ddi/root_signature.h"
#include "ddi/shaders.h"
#include "sim/command_list.h"

namespace sim {

// The objects that an application creates to run shaders.

// Lets the device use the runtime's shader cache.
void ProvideShaderCache(const Device& device);

class RootSignature : public DeviceObject {
  public:
    RootSignature(const Device& device, const ddi::RootSignatureDescription& description);
};

class CommandSignature : public DeviceObject {
  public:
    CommandSignature(const Device& device, u32 byteStride,
                     const std::vector<ddi::IndirectArgument>& arguments,
                     const RootSignature* signature = nullptr);
};

class DescriptorHeap : public DeviceObject {
  public:
    DescriptorHeap(const Device& device, u32 type, u32 count);

    // The handles of the first descriptor.
    u64 CpuStart() const;
    u64 GpuStart() const;
};

// The size of the private memory that the driver needs for the shader.
std::size_t ShaderSize(const Device& device, slot::CreateShaderSlot create, const u32* code);

// The runtime's description of a shader's inputs and outputs, at another address each time.
const void* NewSignatures();

// Calls the `create` entry in the form that it has in the device's interface.
void CreateShader(const Device& device, slot::CreateShaderSlot create, ddi::CreateShaderArguments arguments,
                  BRIVO::HandleRecord* shader);

// A shader whose code is `body` after a header with its length.
class Shader {
  public:
    Shader(const Device& device, const RootSignature& signature, std::vector<u32> body,
           slot::CreateShaderSlot create, ShaderHash128 hash = {});
    // A compute shader, which may refer to a pipeline in a library.
    Shader(const Device& device, const RootSignature& signature, std::vector<u32> body,
           ddi::LibraryReference entry = {});
    // A compute shader from a whole token stream.
    struct Tokens {
        std::span<const u32> stream;
    };
    Shader(const Device& device, const RootSignature& signature, Tokens tokens);
    ~Shader();
    Shader(const Shader&) = delete;
    Shader& operator=(const Shader&) = delete;

    BRIVO::HandleRecord* Handle() const { return memory_.Handle(); }
    u64 CodeHash() const { return CityHash64(code_.data(), code_.size() * sizeof(u32)); }

  private:
    void Create(const RootSignature& signature, slot::CreateShaderSlot create, ShaderHash128 hash,
                ddi::LibraryReference entry = {});

    const Device& device_;
    std::vector<u32> code_;
    PrivateMemory memory_;
};

class PipelineState : public DeviceObject {
  public:
    PipelineState(const Device& device, const ddi::PipelineStateDescription& description);
    PipelineState(const Device& device, const RootSignature& signature, const Shader& computeShader)
        : PipelineState(device,
                        {.computeShader = computeShader.Handle(), .rootSignature = signature.Handle()}) {}
};

class PipelineLibrary : public DeviceObject {
  public:
    // `serialized` must outlive the library.
    explicit PipelineLibrary(const Device& device, std::span<const u8> serialized = {});

    HRESULT Add(const PipelineState& pipeline, u32 index) const;
    PipelineState Load(ddi::PipelineStateDescription description, u32 index) const {
        description.library = {Handle(), index};
        return {device_, description};
    }
    // Empty if the driver refuses. Throws if the driver writes more than the size that it has reported.
    std::vector<u8> Serialize() const;
};

}  // namespace sim
