#pragma once

#include "tests/random_transfers.h"

namespace frame_test {

// A texture with a slice for each thread. Their queues work on it at the same time.
struct SlicedTexture : sim::ModelResource {
    SlicedTexture(const sim::Device& device, ddi::Format format, u32 slices, std::mt19937& random);
    u32 DrawnState() const {
        return sim::IsDepth(Description().format) ? ddi::ResourceState::DepthWrite
                                                  : ddi::ResourceState::RenderTarget;
    }
    // Fast-clears all slices, which are in the common state. Each queue then has to resolve its own.
    void Clear(const sim::Device& device, const sim::CommandList& list);
};

// One thread's slice of such a texture.
class RandomSlice {
  public:
    RandomSlice(sim::RandomTransfers& transfers, SlicedTexture& texture, u32 slice)
        : transfers_(transfers), texture_(texture), slice_(slice) {}

    // Brings the slice back to the common state after a clear of all.
    void Take(const sim::CommandList& list);
    // Copies between the slice and a buffer, or clears the slice. Only graphics lists can do that.
    void Use(const sim::CommandList& list, bool isGraphics);
    template <class Visit>
    void ForEachModel(Visit&& visit) {
        for (u32 mip = 0; mip < texture_.Description().mipCount; ++mip)
            visit(texture_[texture_.Index(mip, slice_)].bytes);
    }

  private:
    void Clear(const sim::CommandList& list, u32 mip);
    void Copy(const sim::CommandList& list, u32 mip);

    sim::RandomTransfers& transfers_;
    SlicedTexture& texture_;
    const u32 slice_;
};

}  // namespace frame_test
