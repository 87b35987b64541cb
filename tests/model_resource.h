#pragma once

#include <random>

#include "sim/gpu/pixel_surface.h"
#include "sim/resource.h"

// A resource of the driver, and beside it what it should hold: one plain array for each subresource.

namespace sim {

// Sizes count elements: texels, blocks of them, or the bytes of a buffer.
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
    // All of its memory starts as random bytes, but for the auxiliary surfaces.
    ModelResource(const Device& device, const ddi::ResourceDescription& description, std::mt19937& random,
                  const ddi::ClearValue* clearValue = nullptr, std::vector<ddi::Format> castableFormats = {});
    // Placed in the buffer that spans a heap; the auxiliary surfaces keep what lies there.
    ModelResource(const Device& device, const ddi::ResourceDescription& description, std::mt19937& random,
                  const Resource& buffer, u64 offset);

    BRIVO::HandleRecord* Handle() const { return resource.Handle(); }
    const ddi::ResourceDescription& Description() const { return resource.Description(); }
    ModelSubresource& operator[](u32 subresource) { return subresources.at(subresource); }
    u32 Index(u32 mip, u32 slice, u32 plane = 0) const;

    // Looks at the memory past the driver: the first element that is not the model's, or the first byte
    // between elements that has changed. Empty when there is none.
    std::string FirstDifference();
    // Others that lie in the same memory have written between the elements.
    void ForgetGaps();

    const Resource resource;
    std::vector<ModelSubresource> subresources;  // numbered as the runtime does

  private:
    // The memory of a surface as it was at first.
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
