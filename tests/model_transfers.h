#pragma once

#include "ddi/copies.h"
#include "ddi/descriptors.h"
#include "ddi/rect.h"
#include "ddi/tiles.h"
#include "sim/application.h"
#include "tests/model_resource.h"

// Work on resources and on their models. The functions that get a list record a call into it, and apply its
// effect to the model. Boxes and places are in elements.

namespace sim {

// One side of a copy: a subresource, or with a footprint, a place in a buffer.
struct CopySide {
    ModelResource& resource;
    u64 offset;  // in the buffer, or the number of the subresource
    std::optional<ddi::Footprint> footprint = {};
};
// Rows and slices are `padding` bytes longer than they have to be.
ddi::Footprint FootprintOf(const ModelSubresource& subresource, u32 padding = 0);

struct Place {
    u32 x, y, z;
};

void CopyBytes(const CommandList& list, ModelResource& destination, u64 destinationOffset,
               ModelResource& source, u64 sourceOffset, u64 size);
// Copies the whole source if there is no box.
void CopyRegion(const CommandList& list, const CopySide& destination, Place place, const CopySide& source,
                std::optional<ddi::Box> box = {});
// The elements of a tile of 64 KiB. In a buffer they are stored row by row, each with all its samples.
struct TileExtent {
    u32 width, height, depth;
};
// Changes only the models: copies a tile to or from its bytes in a buffer. `flags` are ddi::TileCopyFlags.
void CopyTileInModel(ModelResource& texture, const TileExtent& extent, const ddi::TileCoordinate& tile,
                     u8* bytes, u32 flags);
void CopyWhole(const CommandList& list, ModelResource& destination, ModelResource& source);

// Changes only the model: fills the rectangles, or everything if there are none, in all slices and samples of
// the view.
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

// Copies all subresources into a buffer, with a list of its own, and describes the first difference from the
// model. Empty if there is none, and always for multisampled resources.
std::string ReadBackDifference(const Application& app, ModelResource& resource);

}  // namespace sim
