#include "tests/model_resource.h"

#include <sstream>

#include "gpu/surface_formats.h"
#include "resources/resource.h"
#include "sim/slots.h"

namespace sim {

namespace {

using ddi::Format;
using ddi::ResourceDimension;

// A vector that can be accessed like GPU memory.
class Image final : public GpuMemory {
  public:
    Image(u64 address, std::vector<u8>& bytes) : address_(address), bytes_(bytes) {}
    Run Reach(u64 address) override {
        return {&bytes_.at(address - address_), address_ + bytes_.size() - address};
    }

  private:
    u64 address_;
    std::vector<u8>& bytes_;
};

std::vector<u8> RandomBytes(u64 size, std::mt19937& random) {
    std::vector<u8> bytes(size);  // whole pages, so a multiple of 8
    u64 state = u64{random()} << 32 | random() | 1;
    for (u8 *next = bytes.data(), *end = next + size; next != end; next += sizeof state) {
        state ^= state << 13, state ^= state >> 7, state ^= state << 17;
        std::memcpy(next, &state, sizeof state);
    }
    return bytes;
}

// Describes the surface as the memory-layout module has laid it out, without the driver's code.
PixelSurface::Description DescribeLayout(const siblings::SkmResourceInfo& layout, u64 address) {
    using enum PixelSurface::Tiling;
    constexpr PixelSurface::Tiling Tilings[] = {Linear, X, Y, Stencil, Tiles64K};
    return {.address = address,
            .elementSize = layout.bitsPerElement / 8,
            .tiling = Tilings[std::min(layout.tileMode, 4)],
            .isVolume = layout.resourceType == siblings::SkmResourceType::Texture3D,
            .isOneDimensional = layout.resourceType == siblings::SkmResourceType::Texture1D,
            .width = layout.width,
            .height = layout.height,
            .pitch = layout.pitch,
            .arrayPitch = layout.operations->GetArrayPitch(&layout),
            .mipTailStart = layout.mipTailStart,
            .columnAlignment = layout.horizontalAlignment,
            .rowAlignment = layout.verticalAlignment,
            .samples = std::max(layout.sampleCount, 1u),
            .isDepthOrStencil = (layout.flags0 & siblings::SkmFlags0::DepthOrStencil) != 0};
}

// The format that the runtime gives to applications for footprints.
Format FootprintFormat(const ddi::ResourceDescription& description, u32 plane, u32 elementSize) {
    const BRIVO::SurfaceFormat& row = BRIVO::SurfaceFormatOf(description.format);
    if (row.HasStencil()) return plane == 0 ? Format::R32_TYPELESS : Format::R8_TYPELESS;
    if (row.planes == 0) return description.format;
    if (plane == 0) return elementSize == 1 ? Format::R8_TYPELESS : Format::R16_TYPELESS;
    return elementSize == 2 ? Format::R8G8_TYPELESS : Format::R16G16_TYPELESS;
}

template <class Visit>
void ForEachRow(ModelSubresource& model, Visit&& visit) {
    for (u32 sample = 0; sample < model.samples; ++sample) {
        for (u32 z = 0; z < model.depth; ++z) {
            for (u32 y = 0; y < model.height; ++y)
                visit(PixelSurface::Row{0, y, z, sample},
                      std::span(model.At(0, y, z, sample), model.width * model.elementSize));
        }
    }
}

}  // namespace

void MapTiles(const CommandQueue& queue, const Resource& reserved, const Resource& heap, u32 firstTile) {
    queue.Call(slot::UpdateTileMappings, reserved.Handle(), 1, nullptr, nullptr, heap.Heap(), 1, nullptr,
               &firstTile, nullptr, 0);
}

ModelResource::ModelResource(const Device& device, const ddi::ResourceDescription& description,
                             std::mt19937& random, const ddi::ClearValue* clearValue,
                             std::vector<ddi::Format> castableFormats)
    : resource(device, description, GpuMemory, clearValue, std::move(castableFormats)),
      kernel_(device.GetRuntime().kernel) {
    AddPlanes(random);
}

ModelResource::ModelResource(const Device& device, const ddi::ResourceDescription& description,
                             std::mt19937& random, const Resource& buffer, u64 offset)
    : resource(device, description, buffer, offset),
      sharedMemory(&buffer),
      kernel_(device.GetRuntime().kernel) {
    AddPlanes(random);
}

ModelResource::ModelResource(const Device& device, const ddi::ResourceDescription& description,
                             std::mt19937& random, const Resource& buffer, u64 offset,
                             const CommandQueue& queue)
    : resource(device, description, Resource::Reserved{}),
      sharedMemory(&buffer),
      kernel_(device.GetRuntime().kernel) {
    MapTiles(queue, resource, buffer, static_cast<u32>(offset / ddi::TileBytes));
    AddPlanes(random);
}

void ModelResource::AddPlanes(std::mt19937& random) {
    if (resource.Result() != S_OK) throw std::runtime_error("The driver refuses a resource of the model.");
    const BRIVO::SurfaceFormat& row = BRIVO::SurfaceFormatOf(Description().format);
    for (u32 plane = 0; plane < (row.HasStencil() || row.planes != 0 ? 2 : 1); ++plane)
        AddPlane(plane, random);
}

u32 ModelResource::Index(u32 mip, u32 slice, u32 plane) const {
    const ddi::ResourceDescription& shape = Description();
    const u32 slices = shape.dimension == ResourceDimension::Texture3D ? 1 : shape.depthOrArraySize;
    return mip + shape.mipCount * (slice + slices * plane);
}

void ModelResource::AddPlane(u32 plane, std::mt19937& random) {
    const auto& inside = BRIVO::ObjectFromHandle<BRIVO::Resource>(Handle());
    BRIVO::ResourceAllocation own{.layout = &inside.Layout(), .gpuAddress = inside.GpuAddress()};
    if (plane != 0) own = inside.Stencil() ? inside.Stencil() : inside.ExtraPlane(0);

    PixelSurface::Description surface;
    if (own) {
        surface = DescribeLayout(*own.layout, own.gpuAddress);
        memory_.push_back({own.gpuAddress, RandomBytes(own.layout->mainSize, random)});
        kernel_.Write(own.gpuAddress, memory_.back().bytes.data(), own.layout->mainSize);
    } else {  // the chroma plane follows the luma plane in the same memory
        surface = DescribeLayout(inside.Layout(), inside.GpuAddress() + inside.Layout().planeOffset);
        surface.elementSize *= 2, surface.width /= 2, surface.height /= 2;
    }
    const ddi::ResourceDescription& shape = Description();
    const Format format = FootprintFormat(shape, plane, surface.elementSize);
    surface.blockWidth = BRIVO::SurfaceFormatOf(format).BlockWidth();
    surface.blockHeight = BRIVO::SurfaceFormatOf(format).BlockHeight();
    surface.columnAlignment /= surface.blockWidth;  // the layout counts texels
    surface.rowAlignment /= surface.blockHeight;

    for (u32 i = 0; i < Index(0, 0, 1); ++i) {
        surface.mip = i % shape.mipCount;
        surface.firstSlice = i / shape.mipCount;
        const PixelSurface& pixels = surfaces_.emplace_back(surface);
        ModelSubresource& model = subresources.emplace_back(
            ModelSubresource{format, surface.elementSize, surface.blockWidth, surface.blockHeight,
                             static_cast<u32>(pixels.Width()), pixels.Height(),
                             surface.isVolume ? std::max(u32{shape.depthOrArraySize} >> surface.mip, 1u) : 1,
                             surface.samples});
        model.bytes.resize(u64{model.width} * model.height * model.depth * model.samples * model.elementSize);
        ForEachRow(model, [&](const PixelSurface::Row& row, std::span<u8> bytes) {
            pixels.Read(kernel_, row, bytes);
        });
    }
}

void ModelResource::AcceptGaps() {
    for (Memory& memory : memory_) kernel_.Read(memory.address, memory.bytes.data(), memory.bytes.size());
}

std::string ModelResource::FirstDifference() {
    std::ostringstream difference;
    for (const Memory& memory : memory_) {
        std::vector<u8> expected = memory.bytes, found(expected.size());
        Image image(memory.address, expected);
        const auto liesHere = [&](u32 i) {
            return surfaces_[i].Described().address - memory.address < expected.size();
        };
        for (u32 i = 0; i < subresources.size(); ++i) {
            if (!liesHere(i)) continue;
            ForEachRow(subresources[i], [&](const PixelSurface::Row& row, std::span<u8> bytes) {
                surfaces_[i].Write(image, row, bytes);
            });
        }
        kernel_.Read(memory.address, found.data(), found.size());
        if (found == expected) continue;

        for (u32 i = 0; i < subresources.size(); ++i) {
            ForEachRow(subresources[i], [&](const PixelSurface::Row& row, std::span<u8> bytes) {
                std::vector<u8> inMemory(bytes.size());
                surfaces_[i].Read(kernel_, row, inMemory);
                const auto [is, shouldBe] = std::ranges::mismatch(inMemory, bytes);
                if (is == inMemory.end() || difference.tellp() != 0) return;
                difference << "subresource " << i << " at ("
                           << (is - inMemory.begin()) / subresources[i].elementSize << ", " << row.y << ", "
                           << row.slice << "), sample " << row.sample << ": " << Hex(*is) << " in place of "
                           << Hex(*shouldBe);
            });
        }
        if (difference.tellp() == 0)
            difference << "between the elements, at byte "
                       << std::ranges::mismatch(found, expected).in1 - found.begin();
        break;
    }
    return difference.str();
}

}  // namespace sim
