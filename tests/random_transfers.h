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
    // Makes two buffers, and so many pairs of textures that differ only in their layout and flags.
    RandomTransfers(const Application& application, u32 seed, u32 pairs = 5, bool multisamples = true);

    // Records one of the operations, with the barriers that it needs. The models hold what the resources
    // should when the list has run.
    void RecordOne(const CommandList& list);
    // When all lists have run: brings all textures to the common state. Of each resource that differs from
    // its model, in memory or read back through copies, what and where.
    std::vector<std::string> Differences();

    // For further operations: a number from 0 up to `count`, and what is made of it.
    u32 Below(u32 count) { return static_cast<u32>(random() % count); }
    template <class Range>
    auto& OneOf(Range& range) {
        return range[Below(static_cast<u32>(std::size(range)))];
    }
    // Now and then views may have a format with other channels. Blocks are seen as texels only in that way.
    void AddTexture(const ddi::ResourceDescription& description);
    // For a view: its own format, or one of those. Unknown where a view cannot have its own and there are
    // none.
    ddi::Format ChooseCast(const ModelResource& texture, ddi::Format own);
    // Now and then for several queues at once, where that is allowed.
    ddi::ResourceDescription WithRandomAccess(ddi::ResourceDescription shape);
    // One of the textures that are in use. Null when none suits.
    ModelResource* TextureThat(const std::function<bool(ModelResource&)>& suits);
    ModelResource& AnyTexture() {
        return *TextureThat([](ModelResource&) { return true; });
    }
    // Up to three, inside, partly outside, outside or empty.
    std::vector<ddi::Rect> RectsAround(u32 width, u32 height);
    // Slices of a mip, of an array or a volume.
    ddi::TextureTarget ViewOf(ModelResource& texture);
    // Barriers for what a view reaches, in all planes.
    void UseView(const CommandList& list, ModelResource& texture, const ddi::TextureTarget& view, u32 state);

    // Copies all of the texture to the one that differs only in layout and flags, and puts that in use.
    void CopyToTwin(const CommandList& list, ModelResource& source);

    // What may follow a write at once, before anything else has flushed or resolved the texture.
    void UseNowAndThen(const CommandList& list, ModelResource& texture) {
        if (!states.isOnCopyQueue && Below(2) == 0) OneOf(nextUses)(list, texture);
    }
    std::vector<std::function<void(const CommandList&, ModelResource&)>> nextUses{
        std::bind_front(&RandomTransfers::CopyToTwin, this)};
    // Each records a call, or nothing when it finds no resources that suit it.
    std::vector<std::function<void(const CommandList&)>> operations;
    static constexpr u32 CopyCount = 6;  // the first ones are copies

    const Application& app;
    const bool hasMultisampling;
    std::mt19937 random;
    ResourceStates states{random};
    std::deque<ModelResource> buffers;
    u64 dispatchCount = 0;                      // of the operations; each has one group
    u64 triangleCount = 0;                      // of their draws; each has one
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
