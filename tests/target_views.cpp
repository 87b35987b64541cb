#include "tests/target_views.h"

#include "sim/slots.h"

namespace sim {

namespace {

struct Descriptor {
    alignas(8) u8 bytes[256];

    u64 Handle() { return reinterpret_cast<u64>(bytes); }
};

// The members that both kinds of views have.
struct Common {
    explicit Common(const TargetView& view) {
        const ddi::ResourceDescription& texture = view.texture.Description();
        const bool isVolume = texture.dimension == ddi::ResourceDimension::Texture3D;
        const u32 slices = std::max(u32{texture.depthOrArraySize} >> (isVolume ? view.mip : 0), 1u);
        format = view.format != ddi::Format::Unknown ? view.format : texture.format;
        dimension = static_cast<ddi::ViewDimension>(texture.dimension);
        sliceCount = view.sliceCount != 0 ? view.sliceCount : slices - view.firstSlice;
    }

    ddi::Format format;
    ddi::ViewDimension dimension;
    u32 sliceCount;
};

Descriptor RenderTargetView(const Device& device, const TargetView& view) {
    const Common common(view);
    const ddi::RenderTargetViewDescription description{
        .resource = view.texture.Handle(),
        .format = common.format,
        .dimension = common.dimension,
        .texture = {view.mip, view.firstSlice, common.sliceCount}};
    Descriptor descriptor;
    device.Call(slot::CreateRenderTargetView, &description, descriptor.Handle());
    return descriptor;
}

Descriptor DepthStencilView(const Device& device, const TargetView& view, u32 flags) {
    const Common common(view);
    const ddi::DepthStencilViewDescription description{
        view.texture.Handle(), common.format,    common.dimension, flags, view.mip,
        view.firstSlice,       common.sliceCount};
    Descriptor descriptor;
    device.Call(slot::CreateDepthStencilView, &description, descriptor.Handle());
    return descriptor;
}

}  // namespace

void ClearTarget(const Device& device, const CommandList& list, const TargetView& view,
                 const std::array<f32, 4>& color, const std::vector<ddi::Rect>& rects) {
    Descriptor descriptor = RenderTargetView(device, view);
    list.Call(slot::ClearRenderTargetView, descriptor.Handle(), color.data(), static_cast<u32>(rects.size()),
              rects.data());
}

void ClearDepth(const Device& device, const CommandList& list, const TargetView& view, u32 flags, f32 depth,
                u8 stencil, const std::vector<ddi::Rect>& rects) {
    Descriptor descriptor = DepthStencilView(device, view, 0);
    list.Call(slot::ClearDepthStencilView, descriptor.Handle(), flags, depth, stencil,
              static_cast<u32>(rects.size()), rects.data());
}

void BindTarget(const Device& device, const CommandList& list, const TargetView& view) {
    Descriptor descriptor = RenderTargetView(device, view);
    const u64 handle = descriptor.Handle();
    list.Call(slot::OmSetRenderTargets, 1, &handle, false, nullptr);
}

void BindDepth(const Device& device, const CommandList& list, const TargetView& view, u32 flags) {
    Descriptor descriptor = DepthStencilView(device, view, flags);
    const u64 handle = descriptor.Handle();
    list.Call(slot::OmSetRenderTargets, 0, nullptr, false, &handle);
}

void Transition(const CommandList& list, const Resource& resource, u32 before, u32 after, u32 subresource) {
    const ddi::ResourceBarrier barrier{
        ddi::BarrierType::Transition, 0, resource.Handle(), subresource, before, after};
    list.Call(slot::ResourceBarrier, 1, &barrier);
}

void AwaitUnorderedAccess(const CommandList& list) {
    const ddi::ResourceBarrier barrier{ddi::BarrierType::UnorderedAccess};
    list.Call(slot::ResourceBarrier, 1, &barrier);
}

}  // namespace sim
