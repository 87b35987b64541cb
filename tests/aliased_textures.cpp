#include "tests/aliased_textures.h"

#include "gpu/surface_formats.h"
#include "sim/slots.h"
#include "tests/model_targets.h"

namespace sim {

namespace {

using State = ddi::ResourceState;

constexpr u32 MemorySize = 1 << 20, Alignment = 1 << 16, Pairs = 3;

// Some of the textures that share memory are reserved. These have equal shapes and the same tiles.
bool IsReserved(const ModelResource& texture) {
    return texture.sharedMemory != nullptr && texture.Description().placementBuffer == nullptr;
}

// Each doubling of the samples halves the width or the height, in turn.
TileExtent TileExtentOf(const ModelSubresource& model) {
    const int texels = std::countr_zero(ddi::TileBytes / model.elementSize),
              doublings = std::countr_zero(model.samples);
    return {1u << ((texels + 1) / 2 - (doublings + 1) / 2), 1u << (texels / 2 - doublings / 2), 1};
}

// A target whose first mip consists of whole tiles.
ddi::ResourceDescription RandomTiledTarget(RandomTransfers& transfers) {
    constexpr ddi::Format WithoutStencil[] = {ddi::Format::D16_UNORM, ddi::Format::D32_FLOAT,
                                              ddi::Format::R16G16B16A16_UNORM};
    ddi::ResourceDescription shape = RandomTarget(transfers, transfers.OneOf(WithoutStencil),
                                                  transfers.hasMultisampling && transfers.Below(4) == 0);
    const TileExtent tile =
        TileExtentOf({.elementSize = BRIVO::SurfaceFormatOf(shape.format).BytesPerElement(),
                      .samples = shape.sampleCount});
    shape.width = tile.width * (1 + transfers.Below(2));
    shape.height = tile.height;
    shape.layout = ddi::TextureLayout::Undefined64K;
    return shape;
}

u32 DrawnState(const ModelResource& texture) {
    return IsDepth(texture.Description().format) ? State::DepthWrite : State::RenderTarget;
}

void Discard(const CommandList& list, const ModelResource& texture, u32 subresource) {
    const ddi::DiscardRegion region{0, nullptr, subresource, 1};
    list.Call(slot::DiscardResource, texture.Handle(), &region);
}

// Discards all subresources, in one call or one by one.
void DiscardAll(RandomTransfers& transfers, const CommandList& list, const ModelResource& texture) {
    if (transfers.Below(2) == 0) return list.Call(slot::DiscardResource, texture.Handle(), nullptr);
    for (u32 i = 0; i < texture.subresources.size(); ++i) Discard(list, texture, i);
}

// Clears the view's slices, at once or in two halves.
void ClearSlices(RandomTransfers& transfers, const CommandList& list, ModelResource& texture,
                 const ddi::TextureTarget& view, bool inHalves) {
    const Device& device = transfers.app.device;
    const auto value = static_cast<f32>(transfers.Below(2));
    const auto right = static_cast<i32>(texture[view.mip].width),
               bottom = static_cast<i32>(texture[view.mip].height);
    std::vector<ddi::Rect> rects;
    if (inHalves) rects = {{0, 0, right / 2, bottom}, {right / 2, 0, right, bottom}};
    if (IsDepth(texture.Description().format)) {
        ClearDepth(device, list, texture, view, ddi::ClearFlags::Depth | ddi::ClearFlags::Stencil, value, 7,
                   rects);
    } else {
        ClearTarget(device, list, texture, view, {value, 0, 1, value}, rects);
    }
}

// Activates a reserved texture after another one, whose contents it gets if both are in the common state.
// Returns false if the texture gets none.
bool Inherit(RandomTransfers& transfers, const CommandList& list, ModelResource& heir) {
    ModelResource* const active = transfers.TextureThat(IsReserved);
    if (active == nullptr || !IsReserved(heir) || !transfers.states.IsInCommonState(heir)) return false;
    transfers.states.UseAll(list, *active, State::Common);
    transfers.states.Activate(list, heir);
    for (u32 i = 0; i < heir.subresources.size(); ++i) heir[i].bytes = (*active)[i].bytes;
    if (transfers.Below(2) == 0) transfers.CopyToTwin(list, heir);
    // Copies find the new depth at once, shaders only after a barrier that names the texture.
    if (IsDepth(heir.Description().format)) transfers.states.UseAll(list, heir, State::DepthWrite);
    transfers.UseOccasionally(list, heir);
    return true;
}

// Activates a texture, which loses its contents, and overwrites all of it with a copy of its twin or with
// clears. The data that other textures have left in its auxiliary surfaces must have no effect.
void ActivateOne(RandomTransfers& transfers, std::size_t first, const CommandList& list) {
    const std::size_t index = first + 2 * transfers.Below(Pairs);
    ModelResource &texture = transfers.textures[index], &twin = transfers.textures[index + 1];
    if (transfers.states.IsActive(texture) || Inherit(transfers, list, texture)) return;
    const u32 drawn = DrawnState(texture);
    if (transfers.Below(2) == 0) {
        transfers.CopyToTwin(list, twin);
        if (transfers.Below(2) == 0) transfers.states.UseAll(list, texture, drawn);
        return;
    }
    transfers.states.Activate(list, texture);
    transfers.states.UseAll(list, texture, drawn);
    const bool isDiscarded = transfers.Below(2) == 0;
    if (isDiscarded) DiscardAll(transfers, list, texture);
    const bool inHalves = isDiscarded && transfers.Below(2) == 0;
    const ddi::ResourceDescription& shape = texture.Description();
    for (u32 mip = 0; mip < shape.mipCount; ++mip)
        ClearSlices(transfers, list, texture, {mip, 0, shape.depthOrArraySize}, inHalves);
}

// Discards and clears some slices. The others must keep their contents.
void DiscardSlices(RandomTransfers& transfers, const CommandList& list) {
    ModelResource* texture = transfers.TextureThat([](ModelResource& any) {
        const ddi::ResourceDescription& shape = any.Description();
        return (shape.flags & (ddi::ResourceFlags::RenderTarget | ddi::ResourceFlags::DepthStencil)) != 0 &&
               shape.dimension == ddi::ResourceDimension::Texture2D;
    });
    if (texture == nullptr) return;
    const ddi::TextureTarget view = transfers.ViewOf(*texture);
    transfers.UseView(list, *texture, view, DrawnState(*texture));
    for (u32 slice = view.firstSlice; slice < view.firstSlice + view.sliceCount; ++slice)
        Discard(list, *texture, texture->Index(view.mip, slice));
    ClearSlices(transfers, list, *texture, view, transfers.Below(2) == 0);
    transfers.UseOccasionally(list, *texture);
}

void CopyTile(RandomTransfers& transfers, const CommandList& list) {
    constexpr u32 Placement = 512;
    using Flags = ddi::TileCopyFlags;
    ModelResource* texture = transfers.TextureThat(IsReserved);
    if (texture == nullptr) return;
    const u32 subresource = texture->Index(0, transfers.Below(texture->Description().depthOrArraySize));
    const ModelSubresource& model = (*texture)[subresource];
    const TileExtent extent = TileExtentOf(model);
    const ddi::TileCoordinate tile{.x = transfers.Below(model.width / extent.width),
                                   .subresource = subresource};
    const ddi::TileRegionSize one{1};
    ModelResource& buffer = transfers.OneOf(transfers.buffers);
    const u32 offset = Placement * transfers.Below((buffer[0].width - ddi::TileBytes) / Placement);
    const bool isToTile = transfers.Below(2) == 0;
    const u32 flags = isToTile ? Flags::ToTiles : Flags::ToBuffer;
    transfers.states.Use(
        list, {{*texture, subresource, isToTile ? State::CopyDestination : State::CopySource},
               {buffer, ddi::AllSubresources, isToTile ? State::CopySource : State::CopyDestination}});
    list.Call(slot::CopyTiles, texture->Handle(), &tile, &one, buffer.Handle(), offset, flags);
    CopyTileInModel(*texture, extent, tile, buffer[0].At(offset), flags);
    if (isToTile) transfers.UseOccasionally(list, *texture);
}

}  // namespace

void AddAliasedTextures(RandomTransfers& transfers) {
    const Device& device = transfers.app.device;
    const ModelResource& memory =
        transfers.sharedMemory.emplace(device, DescribeBuffer(MemorySize), transfers.random);
    const std::size_t first = transfers.textures.size();
    const ddi::ResourceDescription reserved = RandomTiledTarget(transfers);
    ddi::ResourceDescription shape{};
    u64 place = 0;
    for (u32 pair = 0; pair < Pairs; ++pair) {
        if (transfers.Below(2) == 0) {
            transfers.textures.emplace_back(device, reserved, transfers.random, memory.resource, 0,
                                            transfers.app.queue);
            transfers.textures.emplace_back(device, reserved, transfers.random);
            continue;
        }
        // Some pairs keep the shape and place of the previous one, so that their compression data shares
        // memory too.
        if (shape.width == 0 || transfers.Below(2) == 0) {
            shape = RandomTarget(transfers, transfers.OneOf(TargetFormats),
                                 transfers.hasMultisampling && transfers.Below(4) == 0);
            place = Alignment * transfers.Below(3);
        }
        transfers.textures.emplace_back(device, shape, transfers.random, memory.resource, place);
        transfers.textures.emplace_back(device, shape, transfers.random);
    }
    transfers.operations.insert(transfers.operations.end(), 3,
                                std::bind_front(ActivateOne, std::ref(transfers), first));
    transfers.operations.push_back(std::bind_front(DiscardSlices, std::ref(transfers)));
    transfers.operations.push_back(std::bind_front(CopyTile, std::ref(transfers)));
}

}  // namespace sim
