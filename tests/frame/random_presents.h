#pragma once

#include "tests/frame/random_application.h"

namespace frame_test {

// A swap chain whose images are painted at random and presented, each at most once between two checks.
class RandomPresents {
  public:
    explicit RandomPresents(sim::RandomTransfers& transfers);

    // Leaves an image in the present state: the list's Close records its passes.
    void Paint(const sim::CommandList& list);
    // Those that earlier lists have painted.
    void Present(const sim::CommandList& list, const sim::CommandQueue& queue);
    // When the GPU is done: each image is what the passes make of its pixels when nothing else goes on.
    void Check(bool arePassesOn);

  private:
    static constexpr u32 Width = 20, Height = 14;
    using Texels = std::vector<u64>;

    Texels Clear(const sim::CommandList& list, const sim::Resource& image);
    Texels Upload(const sim::CommandList& list, const sim::Resource& image);
    Texels PresentedAlone(const Texels& texels) const;

    sim::RandomTransfers& transfers_;
    const sim::Device& device_ = transfers_.app.device;
    std::deque<sim::Resource> images_;
    std::vector<Texels> painted_;  // of the first images
    std::size_t presented_ = 0;
};

}  // namespace frame_test
