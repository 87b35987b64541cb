#pragma once

#include "tests/frame/random_presents.h"
#include "tests/frame/random_queries.h"
#include "tests/frame/random_tiles.h"
#include "tests/random_draws.h"

namespace frame_test {

// One thread's share of the random application: resources of its own, and lists of all types, in which the
// kinds of work follow each other in any order.
class RandomRecorder {
  public:
    static constexpr u32 TurnsInRound = 2;

    RandomRecorder(RandomApplication& application, u32 thread);

    // Records its lists anew and executes them, with changes of tile mappings in between. Some lists take a
    // turn on the shared resources.
    void RecordAndExecute(const FencedQueue& queue, std::array<u32, TurnsInRound> turns);
    // Call it when the GPU is done. Compares all results with the models. `draws` may include those of other
    // recorders.
    void Check(std::vector<sim::Draw> draws);

  private:
    using List = const sim::CommandList&;
    static constexpr u32 ArgumentBytes = 0x40000;

    u32 Below(u32 end) { return transfers_.Below(end); }
    bool IsInBundle() const { return draws_.isInBundle; }
    void Record(List list, u32 engines, std::optional<u32> turn);
    void RecordOnly(List list);
    void RecordOne(List list);
    void TakeTurn(List list, u32 turn);
    template <class Arguments>
    ddi::BufferPlacement Place(List list, const Arguments& arguments);

    // The kinds of work
    void Draw(List list);
    void DrawOnce(List list);
    void DrawIndirectly(List list);
    void ExecuteBundle(List list);
    void Add(List list);
    void Convolve(List list);
    void Transfer(List list);
    void Copy(List list);
    void CopyTiles(List list);
    void UseSlice(List list);
    void CopyAtomically(List list);
    void WriteImmediately(List list);
    void RecordBarriers(List list);
    void Discard(List list);
    void ClearScene(List list);
    void Paint(List list);
    void ToggleQuery(List list);
    void TakeTime(List list);
    void SetPredicate(List list);

    void DispatchAddition(List list, sim::ModelResource& buffer, Adder::Arguments addition);
    void EndPredication(List list);
    // Calls `record`, but leaves the models unchanged while a predicate skips the work.
    void Predicated(const std::function<void()>& record);
    void ResumeDraws(List list) const;
    Counts Counted() const;

    RandomApplication& application_;
    const sim::Device& device_ = application_.app.device;
    sim::RandomTransfers transfers_;
    sim::RandomDraws draws_;
    RandomQueries queries_{transfers_};
    RandomTiles tiles_[2] = {{transfers_, true}, {transfers_, false}};
    RandomSlice slices_[2];
    RandomPresents presents_{transfers_};

    const sim::CommandSignature plainDraws_, changingDraws_;
    const frame::MappedBuffer arguments_{device_, ArgumentBytes};
    u32 usedArgumentBytes_ = 0;
    u32 bundledDwords_ = 0;  // how many dwords of each buffer the open bundle's dispatches use
    u64 addedGroups_ = 0, addedTriangles_ = 0;

    std::optional<frame::EdgeFilter> edgeFilter_;  // a new one in each round that has a convolution

    sim::CommandAllocator allocator_{device_};
    const sim::CommandPool pool_{device_, allocator_};
    std::deque<sim::CommandList> lists_, bundles_;
    u32 engines_ = 0;  // of the list that is open
};

}  // namespace frame_test
