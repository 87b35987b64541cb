#pragma once

#include "tests/frame/random_application.h"

namespace frame_test {

// A swap chain whose images are painted at random and presented, each at most once between two checks.
class RandomPresents {
  public:
    explicit RandomPresents(sim::RandomTransfers& transfers);

    // Paints an image and leaves it in the present state, so that the list's Close records the passes.
    // Sometimes takes it back from that state: then it gets no passes and is not presented.
    void Paint(const sim::CommandList& list);
    // Presents the images that earlier lists have painted.
    void Present(const sim::CommandList& list, const sim::CommandQueue& queue);
    // Call it when the GPU is done. Compares each image with what the passes make of the same pixels in a
    // list without other work.
    void Check(bool arePassesOn);

  private:
    static constexpr u32 Width = 20, Height = 14;
    using Texels = std::vector<u64>;

    struct Painted {
        Texels texels;
        bool isTakenBack;
    };

    Texels Clear(const sim::CommandList& list, const sim::Resource& image);
    Texels Upload(const sim::CommandList& list, const sim::Resource& image);
    Texels PresentedAlone(const Texels& texels) const;

    sim::RandomTransfers& transfers_;
    const sim::Device& device_ = transfers_.app.device;
    std::deque<sim::Resource> images_;
    std::vector<Painted> painted_;  // what the first images have got
    std::size_t presented_ = 0;
};

}  // namespace frame_test
