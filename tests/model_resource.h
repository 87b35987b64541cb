#pragma once

#include <random>

#include "sim/command_list.h"
#include "sim/gpu/pixel_surface.h"
#include "sim/resource.h"

// A resource of the driver with a model of its contents: one plain array for each subresource.

namespace sim {

// Maps all tiles of a reserved resource to those of a heap, from `firstTile` on.
void MapTiles(const CommandQueue& queue, const Resource& reserved, const Resource& heap, u32 firstTile = 0);

// Width, height and depth are in elements: texels, blocks of texels, or the bytes of a buffer.
struct ModelSubresource {
    ddi::Format format;  // of its footprints
    u32 elementSize;
    u32 blockWidth;
    u32 blockHeight;
    u32 width;
    u32 height;
    u32 depth;
    u32 samples;
    std::vector<u8> bytes;

    u8* At(u32 x, u32 y = 0, u32 z = 0, u32 sample = 0) {
        return &bytes[(((u64{sample} * depth + z) * height + y) * width + x) * elementSize];
    }
};

class ModelResource {
  public:
    // The constructors fill the memory of the resource with random bytes, except that of its auxiliary
    // surfaces.
    ModelResource(const Device& device, const ddi::ResourceDescription& description, std::mt19937& random,
                  const ddi::ClearValue* clearValue = nullptr, std::vector<ddi::Format> castableFormats = {});
    // Places the resource in a heap, which `buffer` spans. The auxiliary surfaces keep the bytes that are
    // there.
    ModelResource(const Device& device, const ddi::ResourceDescription& description, std::mt19937& random,
                  const Resource& buffer, u64 offset);
    // Reserves the resource, and has the queue map its tiles to those of such a heap.
    ModelResource(const Device& device, const ddi::ResourceDescription& description, std::mt19937& random,
                  const Resource& buffer, u64 offset, const CommandQueue& queue);

    BRIVO::HandleRecord* Handle() const { return resource.Handle(); }
    const ddi::ResourceDescription& Description() const { return resource.Description(); }
    ModelSubresource& operator[](u32 subresource) { return subresources.at(subresource); }
    u32 Index(u32 mip, u32 slice, u32 plane = 0) const;

    // Compares the memory itself with the model. Describes the first element that differs, or the first byte
    // between elements that has changed. Empty if there is none.
    std::string FirstDifference();
    // Accepts the present bytes between the elements: other resources in the same memory may have written
    // them.
    void AcceptGaps();

    const Resource resource;
    const Resource* const sharedMemory = nullptr;  // the buffer, if the resource lies in one
    std::vector<ModelSubresource> subresources;    // in the runtime's order

  private:
    // The memory of a surface as it was at first, or at the last AcceptGaps.
    struct Memory {
        u64 address;
        std::vector<u8> bytes;
    };
    void AddPlanes(std::mt19937& random);
    void AddPlane(u32 plane, std::mt19937& random);

    KernelDriver& kernel_;
    std::vector<Memory> memory_;
    std::vector<PixelSurface> surfaces_;  // of each subresource
};

}  // namespace sim
