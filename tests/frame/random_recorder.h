#pragma once

#include "sim/host/frame/edge_filter.h"
#include "sim/query_heap.h"
#include "tests/compute.h"
#include "tests/model_targets.h"
#include "tests/random_draws.h"

namespace frame_test {

// One thread's share of a random application: resources of its own, and lists in which draws, bundles,
// clears, copies, resolves, dispatches, indirect calls, queries, predicates and a convolution follow each
// other.
class RandomRecorder {
  public:
    RandomRecorder(const sim::Application& app, u32 seed);

    // Records two lists anew, and executes them in one call.
    void RecordAndExecute(const sim::CommandQueue& queue);
    // Compares with the models, when the GPU is done. `draws` may hold those of other recorders too.
    void Check(std::vector<sim::Draw> draws);

  private:
    // What the shader adds to as many dwords as there are groups, as indirect arguments have it.
    struct Addition {
        u32 firstDword, amount;
        std::array<u32, 3> groups;
    };
    static constexpr u32 MostQueries = 64, StatisticsBytes = 11 * sizeof(u64);
    static constexpr u32 ArgumentBytes = 0x10000;

    u32 Below(u32 end) { return transfers_.Below(end); }
    void Record(const sim::CommandList& list);
    void RecordOne(const sim::CommandList& list);
    template <class Arguments>
    ddi::BufferPlacement Place(const Arguments& arguments);

    void ExecuteBundle(const sim::CommandList& list);
    void DrawIndirectly(const sim::CommandList& list);
    Addition BindAddition(const sim::CommandList& list, sim::ModelResource& buffer);
    void Add(const sim::CommandList& list);
    void AddIndirectly(const sim::CommandList& list);
    void AddUnderPredicate(const sim::CommandList& list);
    static void AddInModel(sim::ModelResource& buffer, const Addition& addition);
    void Convolve(const sim::CommandList& list);
    void ToggleQuery(const sim::CommandList& list);

    const sim::Device& device_;
    sim::RandomTransfers transfers_;
    sim::RandomDraws draws_;

    const sim::RootSignature signature_;
    const sim::ComputePipeline adder_;
    const sim::CommandSignature drawCalls_, dispatchCalls_, additionCalls_;
    const frame::MappedBuffer arguments_{device_, ArgumentBytes};
    u32 usedArgumentBytes_ = 0;

    const frame::Picture picture_ = frame::HardEdgedPicture(12, 8);
    std::optional<frame::EdgeFilter> edgeFilter_;  // a new one in each round that has a convolution

    const sim::QueryHeap queries_{device_, {ddi::QueryHeapType::PipelineStatistics, MostQueries}};
    const frame::MappedBuffer statistics_{device_, MostQueries* StatisticsBytes};
    std::optional<u64> verticesBeforeQuery_;  // while one is open
    std::vector<u64> verticesInQueries_;

    sim::CommandAllocator allocator_{device_};
    const sim::CommandPool pool_{device_, allocator_};
    std::deque<sim::CommandList> lists_, bundles_;
};

}  // namespace frame_test
