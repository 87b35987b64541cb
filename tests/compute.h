#pragma once

#include <span>

#include "ddi/format.h"
#include "sim/application.h"
#include "sim/pipelines.h"
#include "sim/resource.h"

// What a test needs to run compute shaders as an application would.

namespace sim {

// A compute shader and its pipeline state.
struct ComputePipeline {
    ComputePipeline(const Device& device, const RootSignature& signature, std::span<const u32> tokens)
        : shader(device, signature, Shader::Tokens{tokens}), state(device, signature, shader) {}

    Shader shader;
    PipelineState state;
};

inline constexpr ddi::TextureTarget FirstSlice{.sliceCount = 1};

// A shader-visible heap of views.
class ViewHeap : public DescriptorHeap {
  public:
    ViewHeap(const Device& device, u32 count)
        : DescriptorHeap(device, ddi::DescriptorHeapType::Views, count) {}

    u64 CpuHandle(u32 index) const;
    u64 GpuHandle(u32 index) const;
    void Bind(const CommandList& list) const;

    void SetTextureToRead(u32 index, const Resource& texture, ddi::Format format,
                          const ddi::TextureTarget& part = FirstSlice) const;
    void SetTextureToWrite(u32 index, const Resource& texture, ddi::Format format,
                           const ddi::TextureTarget& part = FirstSlice) const;

    // A stride of 0 makes a raw view of dwords.
    struct Elements {
        u32 first;
        u32 count;
        u32 stride = 0;
    };
    void SetBufferToRead(u32 index, const Resource& buffer, Elements elements) const;
    void SetBufferToWrite(u32 index, const Resource& buffer, Elements elements) const;
};

// Access the texels of a slice's first mip, row by row, directly in memory instead of by the driver's copies.
// Each texel takes the low bytes of a u64.
std::vector<u64> ReadTexels(const Device& device, const Resource& texture, u32 slice = 0);
void WriteTexels(const Device& device, const Resource& texture, std::span<const u64> texels, u32 slice = 0);

// Read a whole buffer, and write its first dwords.
std::vector<u32> ReadDwords(const Device& device, const Resource& buffer);
void WriteDwords(const Device& device, const Resource& buffer, const std::vector<u32>& dwords);

}  // namespace sim
