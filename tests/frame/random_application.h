#pragma once

#include <condition_variable>

#include "sim/host/frame/edge_filter.h"
#include "tests/compute.h"
#include "tests/frame/random_slice.h"
#include "tests/model_targets.h"

// What the threads of the random application have in common.

namespace frame_test {

// A queue that can also wait for fences and signal them, which the runtime does without the driver.
class FencedQueue : public sim::CommandQueue {
  public:
    // Must not be called while another thread creates a queue.
    explicit FencedQueue(const sim::Device& device);

    void Wait(u32 fence, u64 value) const;
    void Signal(u32 fence, u64 value) const;

  private:
    sim::KernelDriver& kernel_;
    u64 engine_;  // its hardware queue, or else its context
};

// Resources that all threads use, in turns. Turns are recorded one after the other, which keeps the models in
// order. They may be submitted in any order, since a fence keeps the queues in order.
class SharedResources {
  public:
    SharedResources(const sim::Application& app, u32 seed, bool hasMultisampling);
    ~SharedResources();

    // Calls `record` when all earlier turns are recorded.
    void TakeTurn(u32 turn, const std::function<void(sim::RandomTransfers&)>& record);
    void Execute(u32 turn, const FencedQueue& queue, const std::function<void()>& execute) const;
    std::vector<std::string> Differences() { return transfers_.Differences(); }

  private:
    sim::KernelDriver& kernel_;
    u32 fence_;  // counts the turns that have run

    std::mutex mutex_;  // guards the next two members
    u32 recordedTurns_ = 0;
    sim::RandomTransfers transfers_;
    std::condition_variable turnIsOver_;
};

// A shader that adds an amount to as many dwords of a buffer as there are groups.
struct Adder {
    enum Parameter : u32 { Constants, Buffer };
    struct Arguments {  // in the order of an indirect call
        u32 firstDword, amount;
        std::array<u32, 3> groups;
    };

    explicit Adder(const sim::Device& device);
    void Bind(const sim::CommandList& list, u64 buffer, const Arguments& arguments) const;
    static void AddInModel(std::span<u8> buffer, const Arguments& arguments);

    const sim::RootSignature signature;
    const sim::ComputePipeline pipeline;
    const sim::CommandSignature ofGroups, ofArguments;
};

struct RandomApplication {
    static constexpr u32 Threads = 3;

    const sim::Application& app;
    const bool hasMultisampling;  // it turns off the post-processing passes
    const u32 seed;
    const Adder adder{app.device};
    SharedResources shared{app, ~seed, hasMultisampling};
    const frame::Picture picture = frame::HardEdgedPicture(12, 8);
    const frame::EdgeFilter::Operator edgeOperator = frame::EdgeFilter::CreateOperator(app.device, picture);
    std::mt19937 random{seed};
    SlicedTexture slicedTextures[2] = {{app.device, ddi::Format::R16G16_UNORM, Threads, random},
                                       {app.device, ddi::Format::D32_FLOAT, Threads, random}};
};

}  // namespace frame_test
