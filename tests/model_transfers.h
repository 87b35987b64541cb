#pragma once

#include "ddi/copies.h"
#include "ddi/descriptors.h"
#include "ddi/rect.h"
#include "sim/application.h"
#include "tests/model_resource.h"

// Each of these functions records a call into a list, and applies its effect to the model. Boxes and places
// count elements.

namespace sim {

// A subresource, or its image in a buffer.
struct CopySide {
    ModelResource& resource;
    u64 offset;  // or the number of the subresource
    std::optional<ddi::Footprint> footprint = {};
};
// Rows and slices are `padding` bytes longer than they have to be.
ddi::Footprint FootprintOf(const ModelSubresource& subresource, u32 padding = 0);

struct Place {
    u32 x, y, z;
};

void CopyBytes(const CommandList& list, ModelResource& destination, u64 destinationOffset,
               ModelResource& source, u64 sourceOffset, u64 size);
// Without a box, all of the source.
void CopyRegion(const CommandList& list, const CopySide& destination, Place place, const CopySide& source,
                std::optional<ddi::Box> box = {});
void CopyWhole(const CommandList& list, ModelResource& destination, ModelResource& source);

// Changes only the model: fills all samples of the slices of a mip inside the rectangles, or everywhere if
// there are none.
void FillModel(ModelResource& texture, const ddi::TextureTarget& view, std::span<const ddi::Rect> rects,
               std::span<const u8> element);

struct UavClear {
    std::array<u32, 4> values;
    std::vector<u8> element;  // the values in the view's format
    std::vector<ddi::Rect> rects = {};
    bool isFloat = false;
};
// The resource in `view` need not be set.
void ClearUav(const Device& device, const CommandList& list, ModelResource& resource,
              ddi::UnorderedAccessViewDescription view, const UavClear& clear);

// Copies every subresource that has a single sample into a buffer, with a list of its own, and compares the
// buffer with the model. Empty when they agree.
std::string ReadBackDifference(const Application& app, ModelResource& resource);

}  // namespace sim
