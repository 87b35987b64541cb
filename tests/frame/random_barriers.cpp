#include "tests/frame/random_barriers.h"

#include "sim/slots.h"
#include "tests/model_targets.h"
#include "tests/target_views.h"

namespace frame_test {

using ddi::ResourceFlags;
using ddi::ResourceState;

void WriteImmediately(sim::RandomTransfers& transfers, const sim::CommandList& list, bool isInBundle) {
    std::vector<ddi::ImmediateWrite> writes;
    std::vector<ddi::ImmediateWriteMode> modes;
    for (u32 left = 1 + transfers.Below(3); left != 0; --left) {
        sim::ModelResource& buffer = transfers.OneOf(transfers.buffers);
        const u32 start = isInBundle ? buffer[0].width / 2 : 0;
        const u32 offset = start + sizeof(u32) * transfers.Below((buffer[0].width - start) / sizeof(u32));
        writes.push_back({buffer.resource.GpuAddress() + offset, transfers.Below(~0u)});
        modes.push_back(static_cast<ddi::ImmediateWriteMode>(transfers.Below(3)));
        base::Store<u32>(buffer[0].bytes.data(), offset, writes.back().value);
    }
    list.Call(slot::WriteBufferImmediate, static_cast<u32>(writes.size()), writes.data(), modes.data());
}

void CopyAtomically(sim::RandomTransfers& transfers, const sim::CommandList& list) {
    const u32 size = 4u << transfers.Below(2), first = transfers.Below(2);
    sim::ModelResource &destination = transfers.buffers[first], &source = transfers.buffers[1 - first];
    const u32 to = size * transfers.Below(source[0].width / size),
              from = size * transfers.Below(source[0].width / size);
    list.Call(slot::AtomicCopyBuffer, {destination.Handle(), to}, {source.Handle(), from}, size);
    std::copy_n(source[0].At(from), size, destination[0].At(to));
}

void RecordBarriers(sim::RandomTransfers& transfers, const sim::CommandList& list) {
    using enum ddi::BarrierType;
    constexpr ddi::BarrierType Types[] = {Transition, Transition, Aliasing, UnorderedAccess, Ranged};
    constexpr u32 States[] = {ResourceState::Common,          ResourceState::VertexAndConstantBuffer,
                              ResourceState::IndexBuffer,     ResourceState::UnorderedAccess,
                              ResourceState::ShaderResource,  ResourceState::StreamOut,
                              ResourceState::CopyDestination, ResourceState::IndirectArgument};
    std::vector<ddi::ResourceBarrier> barriers(1 + transfers.Below(3));
    for (ddi::ResourceBarrier& barrier : barriers) {
        barrier = {
            transfers.OneOf(Types), transfers.Below(3),      transfers.OneOf(transfers.buffers).Handle(),
            ddi::AllSubresources,   transfers.OneOf(States), transfers.OneOf(States)};
    }
    list.Call(slot::ResourceBarrier, static_cast<u32>(barriers.size()), barriers.data());
}

void DiscardBetweenClears(sim::RandomTransfers& transfers, const sim::CommandList& list) {
    sim::ModelResource& texture = *transfers.TextureThat([](sim::ModelResource& any) {
        return (any.Description().flags & (ResourceFlags::RenderTarget | ResourceFlags::DepthStencil)) != 0 &&
               any.Description().dimension == ddi::ResourceDimension::Texture2D;
    });
    const ddi::ResourceDescription& shape = texture.Description();
    const bool isDepth = (shape.flags & ResourceFlags::DepthStencil) != 0;
    const auto clear = [&](const ddi::TextureTarget& view) {
        const auto value = static_cast<f32>(transfers.Below(2));
        if (!isDepth)
            return sim::ClearTarget(transfers.app.device, list, texture, view, {value, 0, 1, value});
        sim::ClearDepth(transfers.app.device, list, texture, view, ddi::ClearFlags::Depth, value, 0);
    };
    const u32 state = isDepth ? ResourceState::DepthWrite : ResourceState::RenderTarget;
    const u32 mip = transfers.Below(shape.mipCount), slice = transfers.Below(shape.depthOrArraySize);
    const ddi::DiscardRegion region{0, nullptr, texture.Index(mip, slice), 1};

    transfers.states.UseAll(list, texture, state);
    clear({0, 0, shape.depthOrArraySize});
    list.Call(slot::DiscardResource, texture.Handle(), texture.subresources.size() == 1 ? nullptr : &region);
    clear({mip, slice, 1});
}

}  // namespace frame_test
