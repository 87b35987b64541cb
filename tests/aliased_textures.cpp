#include "tests/aliased_textures.h"

#include "sim/slots.h"
#include "tests/model_targets.h"

namespace sim {

namespace {

using State = ddi::ResourceState;

constexpr u32 MemorySize = 1 << 20, Alignment = 1 << 16, Pairs = 3;

// All at once, or one by one.
void Discard(RandomTransfers& transfers, const CommandList& list, const ModelResource& texture) {
    if (transfers.Below(2) == 0) return list.Call(slot::DiscardResource, texture.Handle(), nullptr);
    for (u32 i = 0; i < texture.subresources.size(); ++i) {
        const ddi::DiscardRegion region{0, nullptr, i, 1};
        list.Call(slot::DiscardResource, texture.Handle(), &region);
    }
}

// What it held is lost, so its first use gives new contents to all of it. What others have left in its
// auxiliary surfaces shows when it is drawn to.
void ActivateOne(RandomTransfers& transfers, std::size_t first, const CommandList& list) {
    const std::size_t index = first + 2 * transfers.Below(Pairs);
    ModelResource &texture = transfers.textures[index], &twin = transfers.textures[index + 1];
    if (transfers.states.IsActive(texture)) return;
    const u32 drawn = IsDepth(texture.Description().format) ? State::DepthWrite : State::RenderTarget;
    if (transfers.Below(2) == 0) {
        transfers.CopyToTwin(list, twin);
        if (transfers.Below(2) == 0) transfers.states.UseAll(list, texture, drawn);
        return;
    }
    transfers.states.Activate(list, texture);
    transfers.states.UseAll(list, texture, drawn);
    const bool isDiscarded = transfers.Below(2) == 0;
    if (isDiscarded) Discard(transfers, list, texture);
    const bool inHalves = isDiscarded && transfers.Below(2) == 0;
    const ddi::ResourceDescription& shape = texture.Description();
    for (u32 mip = 0; mip < shape.mipCount; ++mip)
        ClearWholeMip(transfers, list, texture, {mip, 0, shape.depthOrArraySize}, inHalves);
}

}  // namespace

void AddAliasedTextures(RandomTransfers& transfers) {
    const Device& device = transfers.app.device;
    const ModelResource& memory =
        transfers.sharedMemory.emplace(device, DescribeBuffer(MemorySize), transfers.random);
    const std::size_t first = transfers.textures.size();
    ddi::ResourceDescription shape;
    u64 place = 0;
    for (u32 pair = 0; pair < Pairs; ++pair) {
        // What two of the same shape keep of their compression lies in the same place.
        if (pair == 0 || transfers.Below(2) == 0) {
            shape = RandomTarget(transfers, transfers.OneOf(TargetFormats),
                                 transfers.hasMultisampling && transfers.Below(4) == 0);
            place = Alignment * transfers.Below(3);
        }
        transfers.textures.emplace_back(device, shape, transfers.random, memory.resource, place);
        transfers.textures.emplace_back(device, shape, transfers.random);
    }
    transfers.operations.insert(transfers.operations.end(), 3,
                                std::bind_front(ActivateOne, std::ref(transfers), first));
}

}  // namespace sim
