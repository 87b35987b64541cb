#pragma once

#include "sim/graphics_pipeline.h"
#include "sim/host/frame/objects.h"
#include "sim/query_heap.h"

namespace frame {

// The colors to which the target is cleared, above the horizon and below it.
inline constexpr u32 Sky = 0xFFC88C50, Haze = 0xFFD2AA82;
constexpr u32 HorizonOf(u32 height) {
    return height * 5 / 8;
}

struct Model {
    sim::ShaderTraits pixelShader;
    u32 vertices;
    u32 instances;
};
// The first two are drawn by the list, the third by a bundle.
inline constexpr Model Ground{{.name = 2}, 6, 1}, Clouds{{.name = 3}, 12, 2}, Trees{Ground.pixelShader, 9, 5};

// The first half of the frame: clears a multisampled target, draws into it and resolves it.
class Renderer {
  public:
    Renderer(const sim::Device& device, u32 width, u32 height);
    ~Renderer() { WaitForGpu(device_); }

    // Returns when the GPU is done.
    void Render() const;
    const sim::Resource& Scene() const { return scene_; }
    u64 PassedSamples() const { return *queryResult_.As<u64>(); }

  private:
    void RecordBundle() const;
    void ClearTarget() const;
    void BindTarget() const;
    void DrawInsideQuery() const;
    void ResolveTarget() const;

    const sim::Device& device_;
    const ddi::Rect whole_;
    const Checked<sim::CommandQueue> queue_{device_};
    const Checked<sim::Resource> target_, scene_;
    const Checked<sim::DescriptorHeap> targetViews_{device_, ddi::DescriptorHeapType::RenderTargets, 1u};
    const Checked<sim::RootSignature> signature_{device_, ddi::RootSignatureDescription{}};
    const Checked<sim::GraphicsPipeline> opaque_, blended_;
    const Checked<sim::QueryHeap> queries_{device_,
                                           ddi::QueryHeapDescription{ddi::QueryHeapType::Occlusion, 1}};
    const MappedBuffer queryResult_{device_, sizeof(u64)};
    const List list_{device_}, bundle_{device_, ddi::CommandListType::Bundle};
};

}  // namespace frame
