#pragma once

#include "ddi/clears.h"
#include "sim/gpu/element_format.h"
#include "tests/random_transfers.h"

// Records clears and resolves of render targets and depth buffers, and applies their effect to the models.
// The caller records the barriers.

namespace sim {

// Returns how the GPU converts the elements of a plane that is viewed in this format.
const ElementFormat& ElementsOf(ddi::Format format);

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
    std::optional<ddi::ResolveMode> mode = {};  // none: resolves a whole subresource
    std::optional<ddi::Rect> rect = {};         // its top left corner must lie inside the source
    u32 x = 0, y = 0;
};
void ResolveSamples(const CommandList& list, const Resolve& resolve);

// A small render target or depth buffer of a kind that gets auxiliary surfaces.
ddi::ResourceDescription RandomTarget(RandomTransfers& transfers, ddi::Format format, bool isMultisampled);
inline constexpr ddi::Format TargetFormats[] = {
    ddi::Format::R8G8B8A8_UNORM,      ddi::Format::R16G16_SINT, ddi::Format::R16G16B16A16_UNORM,
    ddi::Format::D16_UNORM,           ddi::Format::D32_FLOAT,   ddi::Format::D24_UNORM_S8_UINT,
    ddi::Format::D32_FLOAT_S8X24_UINT};

// Adds random clears and resolves with their barriers, and some render targets or depth buffers for them.
void AddTargetOperations(RandomTransfers& transfers);

}  // namespace sim
