#include "tests/model_transfers.h"

#include "gpu/surface_formats.h"
#include "sim/slots.h"

namespace sim {

namespace {

// The model's elements of one side of a copy.
struct Elements {
    explicit Elements(const CopySide& side) {
        if (!side.footprint) {
            ModelSubresource& model = side.resource[static_cast<u32>(side.offset)];
            first = model.At(0);
            size = model.elementSize, blockWidth = model.blockWidth, blockHeight = model.blockHeight;
            width = model.width, height = model.height, depth = model.depth, samples = model.samples;
            rowPitch = width * size, slicePitch = rowPitch * height;
            return;
        }
        const ddi::Footprint& footprint = *side.footprint;
        const BRIVO::SurfaceFormat& format = BRIVO::SurfaceFormatOf(footprint.format);
        first = side.resource[0].At(static_cast<u32>(side.offset));
        size = format.BytesPerElement(), blockWidth = format.BlockWidth(), blockHeight = format.BlockHeight();
        width = footprint.width / blockWidth, height = footprint.height / blockHeight,
        depth = footprint.depth;
        rowPitch = footprint.rowPitch, slicePitch = footprint.slicePitch;
    }

    u8* At(u32 x, u32 y, u32 z, u32 sample) const {
        return first + (sample * depth + z) * slicePitch + y * rowPitch + x * size;
    }

    u8* first;
    u32 size, blockWidth, blockHeight, width, height, depth, samples = 1;
    u64 rowPitch, slicePitch;
};

void CopyInModel(const Elements& to, Place place, const Elements& from, const ddi::Box& box) {
    const auto length = [](u32 begin, u32 end, u32 sourceSize, u32 target, u32 targetSize) {
        return std::min(i64{std::min(end, sourceSize)} - begin, i64{targetSize} - target);
    };
    const i64 width = length(box.left, box.right, from.width, place.x, to.width);
    const i64 height = length(box.top, box.bottom, from.height, place.y, to.height);
    const i64 depth = length(box.front, box.back, from.depth, place.z, to.depth);
    for (u32 sample = 0; sample < from.samples && width > 0; ++sample) {
        for (u32 z = 0; z < depth; ++z) {
            for (u32 y = 0; y < height; ++y) {
                std::memcpy(to.At(place.x, place.y + y, place.z + z, sample),
                            from.At(box.left, box.top + y, box.front + z, sample),
                            static_cast<u64>(width) * from.size);
            }
        }
    }
}

ddi::CopyKind KindOf(const CopySide& side) {
    if (!side.footprint) return {ddi::CopyKind::Subresource, nullptr};
    return {ddi::CopyKind::PlacedFootprint, &*side.footprint};
}

constexpr ddi::Box Everything{0, 0, 0, ~0u, ~0u, ~0u};

// Calls `fill(y, left, right)` for each row of each rectangle.
template <class Fill>
void ForEachSpan(std::span<const ddi::Rect> rects, u32 width, u32 height, Fill&& fill) {
    const ddi::Rect whole{0, 0, static_cast<i32>(width), static_cast<i32>(height)};
    for (const ddi::Rect& rect : rects.empty() ? std::span(&whole, 1) : rects) {
        const i32 left = std::max(rect.left, 0), right = std::min(rect.right, whole.right);
        for (i32 y = std::max(rect.top, 0); y < std::min(rect.bottom, whole.bottom) && left < right; ++y)
            fill(static_cast<u32>(y), static_cast<u32>(left), static_cast<u32>(right));
    }
}

// Doubles the part that is already written until all is filled.
void Repeat(u8* first, u64 count, std::span<const u8> element) {
    const u64 size = count * element.size();
    std::memcpy(first, element.data(), element.size());
    for (u64 done = element.size(); done < size; done *= 2)
        std::memcpy(first + done, first, std::min(done, size - done));
}

}  // namespace

ddi::Footprint FootprintOf(const ModelSubresource& model, u32 padding) {
    const u32 rowPitch = model.width * model.elementSize + padding;
    return {model.format, model.width * model.blockWidth,   model.height * model.blockHeight, model.depth,
            rowPitch,     rowPitch * model.height + padding};
}

void CopyBytes(const CommandList& list, ModelResource& destination, u64 destinationOffset,
               ModelResource& source, u64 sourceOffset, u64 size) {
    list.Call(slot::CopyBufferRegion, {destination.Handle(), destinationOffset},
              {source.Handle(), sourceOffset}, size);
    std::copy_n(source[0].bytes.data() + sourceOffset, size, destination[0].bytes.data() + destinationOffset);
}

void CopyRegion(const CommandList& list, const CopySide& destination, Place place, const CopySide& source,
                std::optional<ddi::Box> box) {
    const Elements to(destination), from(source);
    CopyInModel(to, place, from, box.value_or(Everything));
    if (box) {
        box->left *= from.blockWidth, box->right *= from.blockWidth;
        box->top *= from.blockHeight, box->bottom *= from.blockHeight;
    }
    const ddi::BufferPlacement target{destination.resource.Handle(), destination.offset};
    const ddi::BufferPlacement origin{source.resource.Handle(), source.offset};
    list.Call(slot::CopyTextureRegion, &target, KindOf(destination), place.x * to.blockWidth,
              place.y * to.blockHeight, place.z, &origin, KindOf(source), box ? &*box : nullptr);
}

void CopyTileInModel(ModelResource& texture, const TileExtent& extent, const ddi::TileCoordinate& tile,
                     u8* bytes, u32 flags) {
    ModelSubresource& model = texture[tile.subresource];
    for (u32 z = tile.z * extent.depth; z < (tile.z + 1) * extent.depth; ++z) {
        for (u32 y = tile.y * extent.height; y < (tile.y + 1) * extent.height; ++y) {
            for (u32 i = 0; i < extent.width * model.samples; ++i, bytes += model.elementSize) {
                u8* element = model.At(tile.x * extent.width + i / model.samples, y, z, i % model.samples);
                flags == ddi::TileCopyFlags::ToTiles ? std::memcpy(element, bytes, model.elementSize)
                                                     : std::memcpy(bytes, element, model.elementSize);
            }
        }
    }
}

void CopyWhole(const CommandList& list, ModelResource& destination, ModelResource& source) {
    list.Call(slot::ResourceCopy, destination.Handle(), source.Handle());
    for (u32 i = 0; i < source.subresources.size(); ++i) destination[i].bytes = source[i].bytes;
}

void FillModel(ModelResource& texture, const ddi::TextureTarget& view, std::span<const ddi::Rect> rects,
               std::span<const u8> element) {
    const bool isVolume = texture.Description().dimension == ddi::ResourceDimension::Texture3D;
    for (u32 slice = view.firstSlice; slice < view.firstSlice + view.sliceCount; ++slice) {
        ModelSubresource& model = texture[texture.Index(view.mip, isVolume ? 0 : slice, view.plane)];
        ForEachSpan(rects, model.width, model.height, [&](u32 y, u32 left, u32 right) {
            for (u32 sample = 0; sample < model.samples; ++sample)
                Repeat(model.At(left, y, isVolume ? slice : 0, sample), right - left, element);
        });
    }
}

void ClearUav(const Device& device, const CommandList& list, ModelResource& resource,
              ddi::UnorderedAccessViewDescription view, const UavClear& clear) {
    alignas(64) std::array<u32, 16> descriptor;
    const auto handle = reinterpret_cast<u64>(&descriptor);
    const auto count = static_cast<u32>(clear.rects.size());
    view.resource = resource.Handle();
    device.Call(slot::CreateUnorderedAccessView, &view, handle);
    if (clear.isFloat) {
        const auto values = std::bit_cast<std::array<f32, 4>>(clear.values);
        list.Call(slot::ClearUnorderedAccessViewFloat, 0, handle, resource.Handle(), values.data(), count,
                  clear.rects.data());
    } else {
        list.Call(slot::ClearUnorderedAccessViewUint, 0, handle, resource.Handle(), clear.values.data(),
                  count, clear.rects.data());
    }
    if (view.dimension != ddi::ViewDimension::Buffer)
        return FillModel(resource, view.texture, clear.rects, clear.element);

    // In structured buffers, rectangles count dwords.
    const auto size = static_cast<u32>(clear.element.size());
    const u32 stride = view.buffer.stride != 0 ? view.buffer.stride : size;
    ForEachSpan(clear.rects, view.buffer.elementCount * stride / size, 1, [&](u32, u32 left, u32 right) {
        Repeat(resource[0].At(static_cast<u32>(view.buffer.firstElement) * stride + left * size),
               right - left, clear.element);
    });
}

std::string ReadBackDifference(const Application& app, ModelResource& resource) {
    constexpr u32 Placement = 512;
    if (resource[0].samples > 1) return {};
    u64 size = 0;
    for (const ModelSubresource& model : resource.subresources)
        size += base::AlignUp(model.bytes.size(), Placement);
    std::mt19937 random;
    ModelResource buffer(app.device, DescribeBuffer(size), random);

    const CommandList list(app.device, app.pool);
    if (resource.Description().dimension == ddi::ResourceDimension::Buffer) {
        CopyBytes(list, buffer, 0, resource, 0, resource[0].width);
    } else {
        u64 offset = 0;
        for (u32 i = 0; i < resource.subresources.size(); ++i) {
            CopyRegion(list, {buffer, offset, FootprintOf(resource[i])}, {}, {resource, i});
            offset += base::AlignUp(resource[i].bytes.size(), Placement);
        }
    }
    list.Close();
    if (!list.TakeErrors().empty() || !app.Execute({&list}).empty()) return "The copies fail.";
    return buffer.FirstDifference();
}

}  // namespace sim
