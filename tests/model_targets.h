#pragma once

#include "ddi/clears.h"
#include "tests/random_transfers.h"

// Like those of model_transfers.h, for render targets and depth buffers. Barriers are the caller's.

namespace sim {

void ClearTarget(const Device& device, const CommandList& list, ModelResource& texture,
                 const ddi::TextureTarget& view, const std::array<f32, 4>& color,
                 const std::vector<ddi::Rect>& rects = {}, ddi::Format viewFormat = ddi::Format::Unknown);
void ClearDepth(const Device& device, const CommandList& list, ModelResource& texture,
                const ddi::TextureTarget& view, u32 flags, f32 depth, u8 stencil,
                const std::vector<ddi::Rect>& rects = {});

struct Resolve {
    ModelResource& destination;
    u32 destinationSubresource;
    ModelResource& source;
    u32 sourceSubresource;
    ddi::Format format;
    std::optional<ddi::ResolveMode> mode = {};  // without one it is no resolve of a region
    std::optional<ddi::Rect> rect = {};         // it begins inside the source
    u32 x = 0, y = 0;
};
void ResolveSamples(const CommandList& list, const Resolve& resolve);

// Adds textures for them, and these clears and resolves with their barriers.
void AddTargetOperations(RandomTransfers& transfers);

}  // namespace sim
