#include "tests/frame/random_recorder.h"

#include <gmock/gmock.h>

#include "tests/frame/random_barriers.h"
#include "tests/target_views.h"

namespace frame_test {

namespace {

using ddi::IndirectArgument;
using ddi::ResourceState;
using Engines = ddi::CommandListEngines;
using testing::IsEmpty;

constexpr u32 EnginesOfLists[] = {Engines::Graphics, Engines::Compute, Engines::Graphics, Engines::Copy,
                                  Engines::Graphics};
constexpr u32 ListsWithTurns[RandomRecorder::TurnsInRound] = {2, 4};
constexpr u32 CallsInGraphicsList = 120, CallsInOtherList = 15;

// An argument record that suits both signatures for draws. The plain signature reads only its end.
struct DrawRecord {
    ddi::VertexBufferView vertices;
    u32 constants[2];
    u32 vertexCount, instanceCount, startVertex, startInstance;
};

}  // namespace

RandomRecorder::RandomRecorder(RandomApplication& application, u32 thread)
    : application_(application),
      transfers_(application.app, application.seed * RandomApplication::Threads + thread, 2,
                 application.hasMultisampling),
      draws_(application.app, application.seed * RandomApplication::Threads + thread),
      slices_{{transfers_, application.slicedTextures[0], thread},
              {transfers_, application.slicedTextures[1], thread}},
      plainDraws_(device_, sizeof(DrawRecord), {{IndirectArgument::Draw}}),
      changingDraws_(device_, sizeof(DrawRecord),
                     {{IndirectArgument::VertexBufferView, 0},
                      {IndirectArgument::Constants, sim::SceneArguments::Constants, 1, 2},
                      {IndirectArgument::Draw}},
                     &draws_.scene.signature) {
    sim::AddTargetOperations(transfers_);
}

void RandomRecorder::RecordAndExecute(const FencedQueue& queue, std::array<u32, TurnsInRound> turns) {
    bundles_.clear();
    edgeFilter_.reset();
    usedArgumentBytes_ = 0;
    allocator_.Reset();
    std::vector<BRIVO::HandleRecord*> closed;  // they go to the queue in one call
    const auto execute = [&] {
        queue.Call(slot::ExecuteCommandLists, static_cast<u32>(closed.size()), closed.data());
        closed.clear();
    };
    for (u32 i = 0, taken = 0; i < std::size(EnginesOfLists); ++i) {
        if (i == 0 || Below(2) == 0) {
            execute();
            for (RandomTiles& tiles : tiles_) tiles.Remap(queue);
        }
        if (i < lists_.size()) {
            lists_[i].Reset(pool_);
        } else {
            lists_.emplace_back(device_, pool_, ddi::CommandListType::Commands, EnginesOfLists[i]);
        }
        if (EnginesOfLists[i] == Engines::Graphics) presents_.Present(lists_[i], queue);
        if (i == 0) {
            for (RandomSlice& slice : slices_) slice.Take(lists_[i]);
        }
        const auto turn = i == ListsWithTurns[taken] ? std::optional(turns[taken++]) : std::nullopt;
        Record(lists_[i], EnginesOfLists[i], turn);
        closed.push_back(lists_[i].Handle());
        if (turn) application_.shared.Execute(*turn, queue, execute);
    }
}

void RandomRecorder::Record(List list, u32 engines, std::optional<u32> turn) {
    engines_ = engines;
    transfers_.states.isOnCopyQueue = engines == Engines::Copy;
    if (engines == Engines::Graphics) draws_.Begin(list);
    const u32 calls = engines == Engines::Graphics ? CallsInGraphicsList : CallsInOtherList;
    const u32 callsBeforeTurn = Below(calls);
    const bool isShort = !turn && Below(2) == 0;
    if (isShort) RecordOnly(list);
    for (u32 i = 0; !isShort && i < calls; ++i) {
        if (turn && i == callsBeforeTurn) TakeTurn(list, *turn);
        RecordOne(list);
    }
    queries_.EndAll(list, Counted());
    transfers_.states.ReturnToCommonState(list);
    list.Close();  // also ends a predication
    draws_.isSkipped = false;
    EXPECT_THAT(list.TakeErrors(), IsEmpty());
}

// Records a single piece of work, so that no other can make up for what the list's start or end has missed.
void RandomRecorder::RecordOnly(List list) {
    using R = RandomRecorder;
    constexpr void (R::* Kinds[])(List) = {&R::Copy, &R::Add, &R::ClearScene, &R::DrawOnce, &R::DrawOnce};
    (this->*Kinds[Below(engines_ == Engines::Copy ? 1 : engines_ == Engines::Compute ? 2 : 5)])(list);
}

void RandomRecorder::RecordOne(List list) {
    using R = RandomRecorder;
    // Copy lists can do the first of these kinds of work, compute lists some more, and graphics lists all.
    constexpr std::size_t OfCopyLists = 8, OfComputeLists = 10;
    // clang-format off
    constexpr void (R::*Kinds[])(List) = {
        &R::Copy, &R::CopyTiles, &R::UseSlice, &R::CopyAtomically, &R::WriteImmediately, &R::RecordBarriers, &R::TakeTime, &R::SetPredicate,
        &R::Add, &R::Convolve,
        &R::Transfer, &R::Transfer, &R::Discard, &R::ClearScene, &R::Paint, &R::DrawIndirectly, &R::DrawIndirectly,
        &R::ExecuteBundle, &R::ToggleQuery, &R::ToggleQuery};
    // clang-format on
    if (engines_ == Engines::Graphics && Below(2) == 0) return Draw(list);
    const std::size_t kinds = engines_ == Engines::Copy      ? OfCopyLists
                              : engines_ == Engines::Compute ? OfComputeLists
                                                             : std::size(Kinds);
    (this->*Kinds[Below(static_cast<u32>(kinds))])(list);
}

// Copies data of this thread to the shared resources, and data of the other threads back.
void RandomRecorder::TakeTurn(List list, u32 turn) {
    constexpr u32 Operations = 8;
    EndPredication(list);
    application_.shared.TakeTurn(turn, [&](sim::RandomTransfers& shared) {
        sim::ModelResource &own = transfers_.buffers[0], &common = shared.buffers[0];
        const u32 size = own[0].width / 8;
        const u64 dispatchesBefore = shared.dispatchCount, trianglesBefore = shared.triangleCount;
        sim::CopyBytes(list, common, size * Below(2), own, size * Below(8), size);
        for (u32 i = 0; i < Operations; ++i) shared.RecordOne(list);
        addedGroups_ += shared.dispatchCount - dispatchesBefore;
        addedTriangles_ += shared.triangleCount - trianglesBefore;
        draws_.ResumeAll(list);
        shared.states.UseAll(list, common, ResourceState::CopySource);
        sim::CopyBytes(list, own, size * Below(8), common, size * Below(2), size);
        // The list is the last one of its call, so the next queue can use what decays then without a barrier.
        shared.states.Decay();
        shared.states.ReturnToCommonState(list);
    });
}

// Puts arguments into their buffer. Half of the time the GPU writes them, before the call that reads them. It
// never does in bundles, which have no barriers.
template <class Arguments>
ddi::BufferPlacement RandomRecorder::Place(List list, const Arguments& arguments) {
    const auto dwords = std::bit_cast<std::array<u32, sizeof arguments / sizeof(u32)>>(arguments);
    const u32 offset = usedArgumentBytes_;
    usedArgumentBytes_ += base::AlignUp(u32{sizeof arguments}, u32{sizeof(u64)});
    if (usedArgumentBytes_ > ArgumentBytes) throw std::length_error("The buffer of arguments is full.");
    const bool isByGpu = !IsInBundle() && Below(2) == 0;
    if (isByGpu)
        sim::Transition(list, arguments_, ResourceState::IndirectArgument, ResourceState::CopyDestination);
    for (u32 i = 0; i < dwords.size(); ++i) {
        arguments_.As<u32>()[offset / sizeof(u32) + i] = isByGpu ? 0 : dwords[i];
        if (isByGpu) list.WriteImmediate(arguments_.GpuAddress() + offset + i * sizeof(u32), dwords[i]);
    }
    if (isByGpu)
        sim::Transition(list, arguments_, ResourceState::CopyDestination, ResourceState::IndirectArgument);
    return {arguments_.Handle(), offset};
}

// --- Draws ---

void RandomRecorder::Draw(List list) {
    draws_.Next()(list);
}

void RandomRecorder::DrawOnce(List list) {
    draws_.NextDraw()(list);
}

void RandomRecorder::ResumeDraws(List list) const {
    if (engines_ == Engines::Graphics) draws_.Resume(list);
}

void RandomRecorder::ExecuteBundle(List list) {
    using R = RandomRecorder;
    constexpr void (R::* Kinds[])(List) = {&R::DrawIndirectly, &R::Add, &R::WriteImmediately};
    List bundle = bundles_.emplace_back(device_, pool_, ddi::CommandListType::Bundle);
    draws_.isInBundle = true;
    draws_.model.viewMask = 0;
    bundledDwords_ = 0;
    for (u32 calls = Below(12); calls != 0; --calls)
        Below(4) == 0 ? (this->*transfers_.OneOf(Kinds))(bundle) : Draw(bundle);
    draws_.isInBundle = false;
    bundle.Close();
    EXPECT_THAT(bundle.TakeErrors(), IsEmpty());
    sim::AwaitUnorderedAccess(list);
    list.Call(slot::ExecuteBundle, bundle.Handle());
    sim::AwaitUnorderedAccess(list);
}

void RandomRecorder::DrawIndirectly(List list) {
    if (!draws_.HasPlainPipeline()) return;
    const bool changes = Below(2) == 0, isCounted = Below(2) == 0;
    std::array<DrawRecord, 3> records;
    const u32 count = isCounted ? Below(records.size() + 1) : records.size();
    const sim::DrawModel set = draws_.model;
    for (u32 i = 0; i < records.size(); ++i) {
        const DrawRecord& record =
            records[i] = {{draws_.scene.data.Address() + Below(999), 1 + Below(999), Below(99)},
                          {Below(1000), Below(1000)},
                          1 + Below(15),
                          1 + Below(4),
                          Below(9),
                          Below(9)};
        if (changes) {
            draws_.model.vertexBuffers[0] = record.vertices;
            std::ranges::copy(record.constants, &draws_.model.arguments.constants[1]);
        }
        if (i < count)
            draws_.ExpectDraw(record.vertexCount, record.instanceCount, record.startVertex,
                              record.startInstance);
    }
    draws_.model = set;

    ddi::BufferPlacement arguments = Place(list, records);
    if (!changes) arguments.offset += offsetof(DrawRecord, vertexCount);
    list.Call(slot::ExecuteIndirect, (changes ? changingDraws_ : plainDraws_).Handle(), records.size(),
              arguments, isCounted ? Place(list, count) : ddi::BufferPlacement{});
}

// --- Dispatches, on the buffers that the copies and clears work on ---

// Binds everything once for several dispatches, with other work between them. Dispatches in a bundle, which
// has no barriers, work on dwords of their own.
void RandomRecorder::Add(List list) {
    using R = RandomRecorder;
    constexpr std::size_t OfComputeLists = 5;
    constexpr void (R::* Between[])(List) = {&R::Copy,         &R::CopyTiles,      &R::TakeTime,
                                             &R::SetPredicate, &R::RecordBarriers, &R::ToggleQuery,
                                             &R::Transfer,     &R::Discard};
    constexpr u32 MaxGroups = 60;
    sim::ModelResource& buffer = transfers_.OneOf(transfers_.buffers);
    const u32 first = IsInBundle() ? std::exchange(bundledDwords_, bundledDwords_ + MaxGroups)
                                   : Below(buffer[0].width / sizeof(u32) - MaxGroups);
    Adder::Arguments addition{first, 1 + Below(1000)};
    application_.adder.Bind(list, buffer.resource.GpuAddress(), addition);
    for (u32 left = IsInBundle() ? 1 : 1 + Below(3); left != 0; --left) {
        if (!IsInBundle() && Below(2) == 0)
            (this->*Between[Below(engines_ == Engines::Compute ? OfComputeLists : std::size(Between))])(list);
        addition.groups = {1 + Below(MaxGroups), 1, 1};
        if (!IsInBundle()) sim::AwaitUnorderedAccess(list);
        DispatchAddition(list, buffer, addition);
        if (!IsInBundle()) sim::AwaitUnorderedAccess(list);
    }
    ResumeDraws(list);
}

void RandomRecorder::DispatchAddition(List list, sim::ModelResource& buffer, Adder::Arguments addition) {
    const Adder& adder = application_.adder;
    const auto executeIndirect = [&](const sim::CommandSignature& signature, ddi::BufferPlacement arguments) {
        list.Call(slot::ExecuteIndirect, signature.Handle(), 1, arguments,
                  Below(2) == 0 ? Place(list, 1u) : ddi::BufferPlacement{});
    };
    if (const u32 way = Below(3); way == 0) {
        list.Call(slot::Dispatch, addition.groups[0], 1, 1);
    } else if (way == 1) {
        executeIndirect(adder.ofGroups, Place(list, addition.groups));
    } else {
        ++addition.amount;  // the call must replace the constant that is set
        executeIndirect(adder.ofArguments, Place(list, addition));
    }
    if (draws_.isSkipped) return;
    Adder::AddInModel(buffer[0].bytes, addition);
    addedGroups_ += addition.groups[0];
}

// Does nothing while statistics are counted: the model does not know how many groups a convolution takes.
void RandomRecorder::Convolve(List list) {
    if (edgeFilter_ || draws_.isSkipped || queries_.AreStatisticsOpen()) return;
    edgeFilter_.emplace(device_, application_.picture, Below(2) == 0 ? application_.edgeOperator : nullptr)
        .Record(list);
    ResumeDraws(list);
}

// --- Clears, copies, resolves and barriers ---

void RandomRecorder::Transfer(List list) {
    Predicated([&] { transfers_.RecordOne(list); });
}

void RandomRecorder::Copy(List list) {
    Predicated([&] { transfers_.operations[Below(transfers_.CopyCount)](list); });
}

void RandomRecorder::CopyTiles(List list) {
    Predicated([&] { transfers_.OneOf(tiles_).Copy(list); });
}

void RandomRecorder::UseSlice(List list) {
    Predicated([&] { transfers_.OneOf(slices_).Use(list, engines_ == Engines::Graphics); });
}

void RandomRecorder::CopyAtomically(List list) {
    Predicated([&] { frame_test::CopyAtomically(transfers_, list); });
}

void RandomRecorder::WriteImmediately(List list) {
    frame_test::WriteImmediately(transfers_, list, IsInBundle());
}

void RandomRecorder::RecordBarriers(List list) {
    frame_test::RecordBarriers(transfers_, list);
}

// Does nothing while a predicate skips work: a discard without the clear after it leaves undefined contents.
void RandomRecorder::Discard(List list) {
    if (!draws_.isSkipped) DiscardBetweenClears(transfers_, list);
}

// Clears a target or the depth buffer of the scene. The result is not checked, but later draws must still use
// the targets that the list has bound.
void RandomRecorder::ClearScene(List list) {
    const sim::Scene& scene = draws_.scene;
    const bool isDepth = Below(2) == 0;
    const sim::Resource& target = isDepth ? scene.depth : transfers_.OneOf(scene.targets);
    const u32 state = isDepth ? ResourceState::DepthWrite : ResourceState::RenderTarget;
    const f32 value = 0.5f * static_cast<f32>(Below(2));
    if (isDepth) {
        sim::ClearDepth(device_, list, {target}, 1 + Below(3), value, 0);
    } else {
        sim::ClearTarget(device_, list, {target}, {value, 0, 0, 1});
    }
    if (Below(2) == 0) return;
    sim::Transition(list, target, state, ResourceState::CopySource);
    sim::Transition(list, target, ResourceState::CopySource, state);
}

void RandomRecorder::Paint(List list) {
    if (!draws_.isSkipped) presents_.Paint(list);
}

// --- Queries and predication ---

Counts RandomRecorder::Counted() const {
    return {draws_.VertexCount() + 3 * addedTriangles_, draws_.PrimitiveCount() + addedTriangles_,
            draws_.DispatchCount() + addedGroups_};
}

void RandomRecorder::ToggleQuery(List list) {
    queries_.Toggle(list, Counted());
}

void RandomRecorder::TakeTime(List list) {
    queries_.TakeTime(list);
}

void RandomRecorder::SetPredicate(List list) {
    using enum ddi::PredicationOperation;
    if (Below(3) == 0) return EndPredication(list);
    std::optional<RandomQueries::Result> source = queries_.SomeResult();
    if (!source || Below(2) == 0) {
        const u64 value = u64{Below(2)} << Below(64);
        source = {arguments_.Handle(), Place(list, value).offset, value};
    }
    const auto operation = Below(2) == 0 ? EqualZero : NotEqualZero;
    list.Call(slot::SetPredication, source->buffer, source->offset, operation);
    draws_.isSkipped = (source->value == 0) == (operation == EqualZero);
}

void RandomRecorder::EndPredication(List list) {
    list.Call(slot::SetPredication, nullptr, 0, ddi::PredicationOperation::EqualZero);
    draws_.isSkipped = false;
}

void RandomRecorder::Predicated(const std::function<void()>& record) {
    if (!draws_.isSkipped) return record();
    std::map<std::vector<u8>*, std::vector<u8>> models;
    for (RandomTiles& tiles : tiles_) models[&tiles.heapBytes] = tiles.heapBytes;
    for (RandomSlice& slice : slices_)
        slice.ForEachModel([&](std::vector<u8>& bytes) { models[&bytes] = bytes; });
    for (auto* resources : {&transfers_.buffers, &transfers_.textures}) {
        for (sim::ModelResource& resource : *resources) {
            for (sim::ModelSubresource& model : resource.subresources) models[&model.bytes] = model.bytes;
        }
    }
    record();
    for (auto& [model, before] : models) model->swap(before);
}

// --- The checks ---

void RandomRecorder::Check(std::vector<sim::Draw> draws) {
    std::erase_if(draws, [&](const sim::Draw& draw) { return !draws_.HasRecorded(draw); });
    draws_.Check(draws);
    EXPECT_THAT(transfers_.Differences(), IsEmpty());
    for (const RandomTiles& tiles : tiles_) EXPECT_TRUE(tiles.IsHeapAsModel());
    queries_.Check();
    presents_.Check(!application_.hasMultisampling);
    if (edgeFilter_) {
        EXPECT_EQ(edgeFilter_->Edges(), frame::PlainEdges(application_.picture));
    }
}

}  // namespace frame_test
