#pragma once

#include <deque>
#include <functional>

#include "tests/model_transfers.h"
#include "tests/resource_states.h"

namespace sim {

bool IsDepth(ddi::Format format);

// Random resources, and random work on them and on their models. The same seed gives the same sequence.
class RandomTransfers {
  public:
    // Makes two buffers, and `pairs` pairs of textures that have the same format and size.
    RandomTransfers(const Application& application, u32 seed, u32 pairs = 5, bool multisamples = true);

    // Records one of the operations, with the barriers that it needs. The models then have the contents that
    // the resources should have after the list has run.
    void RecordOne(const CommandList& list);
    // Call it after all lists have run. Brings the active resources to the common state, and describes the
    // first difference of each from its model, in memory or when read back through copies.
    std::vector<std::string> Differences();

    // Random choices, also for the operations that other files add. `Below` returns a number less than
    // `count`.
    u32 Below(u32 count) { return static_cast<u32>(random() % count); }
    template <class Range>
    auto& OneOf(Range& range) {
        return range[Below(static_cast<u32>(std::size(range)))];
    }
    // Adds a texture. Some can be cast to formats with other channels. Block-compressed ones always can,
    // because the shaders of the tests can access them only in that way.
    void AddTexture(const ddi::ResourceDescription& description);
    // Returns the format for a view: `own`, or one that the texture can be cast to. Unknown if `own` is
    // Unknown and there is no such format.
    ddi::Format ChooseCast(const ModelResource& texture, ddi::Format own);
    // Sometimes adds simultaneous access from several queues, if that is allowed.
    ddi::ResourceDescription WithRandomAccess(ddi::ResourceDescription shape);
    // Returns one of the active textures that suit. Null if there is none.
    ModelResource* TextureThat(const std::function<bool(ModelResource&)>& suits);
    ModelResource& AnyTexture() {
        return *TextureThat([](ModelResource&) { return true; });
    }
    // Up to three rectangles, each inside the area, partly or wholly outside, or empty.
    std::vector<ddi::Rect> RectsAround(u32 width, u32 height);
    // Random slices of one mip, of an array or a volume.
    ddi::TextureTarget ViewOf(ModelResource& texture);
    // Records barriers for all that a view covers, in all planes.
    void UseView(const CommandList& list, ModelResource& texture, const ddi::TextureTarget& view, u32 state);

    // Copies the whole texture to the other one of its pair, after making that one active.
    void CopyToTwin(const CommandList& list, ModelResource& source);

    // Sometimes uses a texture right after a write, before anything else has flushed or resolved it.
    void UseOccasionally(const CommandList& list, ModelResource& texture) {
        if (!states.isOnCopyQueue && Below(2) == 0) OneOf(nextUses)(list, texture);
    }
    std::vector<std::function<void(const CommandList&, ModelResource&)>> nextUses{
        std::bind_front(&RandomTransfers::CopyToTwin, this)};
    // Each records some calls, or none if no resources suit it.
    std::vector<std::function<void(const CommandList&)>> operations;
    static constexpr u32 CopyCount = 6;  // how many operations at the start are copies

    const Application& app;
    const bool hasMultisampling;
    std::mt19937 random;
    ResourceStates states{random};
    std::deque<ModelResource> buffers;
    u64 dispatchCount = 0;                      // of the operations; each has one group
    u64 triangleCount = 0;                      // of the operations' draws; each has one
    std::optional<ModelResource> sharedMemory;  // of some of the textures
    std::deque<ModelResource> textures;

  private:
    ddi::Format RandomFormat();
    ddi::ResourceDescription RandomShape();
    ddi::ResourceDescription InRandomLayout(ddi::ResourceDescription shape);
    ddi::Box BoxIn(u32 width, u32 height, u32 depth, u32 step);
    UavClear RandomClear(ddi::Format format, u32 width, u32 height);

    void CopyBetweenBuffers(const CommandList& list);
    void CopyWithFootprint(const CommandList& list);
    void CopyBetweenTextures(const CommandList& list);
    void CopySomeToTwin(const CommandList& list);
    void ClearBuffer(const CommandList& list);
    void ClearTexture(const CommandList& list);
};

}  // namespace sim
