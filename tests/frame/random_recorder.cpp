#include "tests/frame/random_recorder.h"

#include <gmock/gmock.h>

#include "tokens/shader.h"

namespace frame_test {

namespace {

using ddi::IndirectArgument;
using sim::CommandList;
using testing::IsEmpty;

enum AdderParameter : u32 { AdderConstants, AdderBuffer };
constexpr ddi::RootParameter AdderParameters[] = {
    {.type = ddi::RootParameter::Constants, .use = {0, 0, 2}},
    {.type = ddi::RootParameter::UnorderedAccessView, .use = {0, 0, 0}}};

void Adder() {
    using namespace tokens;
    constexpr ConstantBuffer Constants{0, 2};
    constexpr RWByteAddressBuffer Buffer{0};
    NumThreads(1, 1, 1);
    const Uint offset = (Constants.Get(0) + DispatchThreadId().X()) << 2;
    Buffer.Store(offset, Buffer.Load(offset) + Constants.Get(1));
}

using DrawArguments = std::array<u32, 4>;
constexpr u32 CallsInList = 150, MostGroups = 200;

}  // namespace

RandomRecorder::RandomRecorder(const sim::Application& app, u32 seed)
    : device_(app.device),
      transfers_(app, seed, 2),
      draws_(app, seed),
      signature_(device_, {std::size(AdderParameters), AdderParameters}),
      adder_(device_, signature_, tokens::CodeOf<Adder>()),
      drawCalls_(device_, sizeof(DrawArguments), {{IndirectArgument::Draw}}),
      dispatchCalls_(device_, sizeof(Addition::groups), {{IndirectArgument::Dispatch}}),
      additionCalls_(device_, sizeof(Addition),
                     {{IndirectArgument::Constants, AdderConstants, 0, 2}, {IndirectArgument::Dispatch}},
                     &signature_) {
    sim::AddTargetOperations(transfers_);
}

void RandomRecorder::RecordAndExecute(const sim::CommandQueue& queue) {
    bundles_.clear();
    edgeFilter_.reset();
    verticesInQueries_.clear();
    usedArgumentBytes_ = 0;
    allocator_.Reset();
    for (u32 i = 0; i < 2; ++i) {
        if (i < lists_.size()) {
            lists_[i].Reset(pool_);
        } else {
            lists_.emplace_back(device_, pool_);
        }
        Record(lists_[i]);
    }
    queue.Execute({&lists_[0], &lists_[1]});
}

void RandomRecorder::Record(const CommandList& list) {
    draws_.Begin(list);
    for (u32 i = 0; i < CallsInList; ++i) RecordOne(list);
    if (verticesBeforeQuery_) ToggleQuery(list);
    list.Close();
    EXPECT_THAT(list.TakeErrors(), IsEmpty());
}

void RandomRecorder::RecordOne(const CommandList& list) {
    using Self = RandomRecorder;
    constexpr void (Self::*RareCalls[])(const CommandList&) = {
        &Self::ExecuteBundle,     &Self::DrawIndirectly, &Self::Add,        &Self::AddIndirectly,
        &Self::AddUnderPredicate, &Self::Convolve,       &Self::ToggleQuery};
    const u32 kind = Below(8);
    if (kind == 0) return transfers_.RecordOne(list);
    if (kind <= 2) return (this->*transfers_.OneOf(RareCalls))(list);
    draws_.Next()(list);
}

template <class Arguments>
ddi::BufferPlacement RandomRecorder::Place(const Arguments& arguments) {
    const u32 offset = usedArgumentBytes_;
    usedArgumentBytes_ += base::AlignUp(u32{sizeof arguments}, u32{sizeof(u64)});
    if (usedArgumentBytes_ > ArgumentBytes) throw std::length_error("The buffer of arguments is full.");
    base::Store<Arguments>(arguments_.As<u8>(), offset, arguments);
    return {arguments_.Handle(), offset};
}

// --- Draws ---

void RandomRecorder::ExecuteBundle(const CommandList& list) {
    const CommandList& bundle = bundles_.emplace_back(device_, pool_, ddi::CommandListType::Bundle);
    draws_.changesHeaps = false;
    draws_.model.viewMask = 0;
    for (u32 calls = Below(12); calls != 0; --calls) {
        if (Below(6) == 0) DrawIndirectly(bundle);
        draws_.Next()(bundle);
    }
    draws_.changesHeaps = true;
    bundle.Close();
    EXPECT_THAT(bundle.TakeErrors(), IsEmpty());
    list.Call(slot::ExecuteBundle, bundle.Handle());
}

void RandomRecorder::DrawIndirectly(const CommandList& list) {
    if (!draws_.DrawsPlainly()) return;
    std::array<DrawArguments, 3> records;
    const u32 count = Below(records.size() + 1);
    for (u32 i = 0; i < records.size(); ++i) {
        records[i] = {1 + Below(15), 1 + Below(4), Below(9), Below(9)};
        if (i < count) draws_.ExpectDraw(records[i][0], records[i][1], records[i][2], records[i][3]);
    }
    const ddi::BufferPlacement arguments = Place(records);
    list.Call(slot::ExecuteIndirect, drawCalls_.Handle(), records.size(), arguments, Place(count));
}

// --- Dispatches, on the buffers that the copies and clears work on ---

RandomRecorder::Addition RandomRecorder::BindAddition(const CommandList& list, sim::ModelResource& buffer) {
    const u32 dwords = buffer[0].width / sizeof(u32);
    const Addition addition{Below(dwords - MostGroups), 1 + Below(1000), {1 + Below(MostGroups), 1, 1}};
    const u32 constants[] = {addition.firstDword, addition.amount};
    list.Call(slot::SetComputeRootSignature, signature_.Handle());
    list.Call(slot::SetPipelineState, adder_.state.Handle());
    list.Call(slot::SetComputeRootUnorderedAccessView, AdderBuffer, buffer.resource.GpuAddress());
    list.Call(slot::SetComputeRoot32BitConstants, AdderConstants, 2, constants, 0);
    return addition;
}

void RandomRecorder::AddInModel(sim::ModelResource& buffer, const Addition& addition) {
    u8* const bytes = buffer[0].bytes.data();
    for (u32 i = 0; i < addition.groups[0]; ++i) {
        const u32 offset = (addition.firstDword + i) * sizeof(u32);
        base::Store<u32>(bytes, offset, base::Load<u32>(bytes, offset) + addition.amount);
    }
}

void RandomRecorder::Add(const CommandList& list) {
    sim::ModelResource& buffer = transfers_.OneOf(transfers_.buffers);
    const Addition addition = BindAddition(list, buffer);
    list.Call(slot::Dispatch, addition.groups[0], 1, 1);
    AddInModel(buffer, addition);
    draws_.Resume(list);
}

void RandomRecorder::AddIndirectly(const CommandList& list) {
    sim::ModelResource& buffer = transfers_.OneOf(transfers_.buffers);
    Addition addition = BindAddition(list, buffer);
    if (Below(2) == 0) {
        list.Call(slot::ExecuteIndirect, dispatchCalls_.Handle(), 1, Place(addition.groups), {});
    } else {
        ++addition.amount;  // no longer the one that is set
        list.Call(slot::ExecuteIndirect, additionCalls_.Handle(), 1, Place(addition), {});
    }
    AddInModel(buffer, addition);
    draws_.Resume(list);
}

void RandomRecorder::AddUnderPredicate(const CommandList& list) {
    const u64 runs = Below(2);
    const u64 offset = Place(runs).offset;
    const std::vector<u8> before[] = {transfers_.buffers[0][0].bytes, transfers_.buffers[1][0].bytes};
    list.Call(slot::SetPredication, arguments_.Handle(), offset, ddi::PredicationOperation::EqualZero);
    Below(2) == 0 ? Add(list) : AddIndirectly(list);
    list.Call(slot::SetPredication, nullptr, 0, ddi::PredicationOperation::EqualZero);
    for (u32 i = 0; i < 2 && runs == 0; ++i) transfers_.buffers[i][0].bytes = before[i];
}

void RandomRecorder::Convolve(const CommandList& list) {
    if (edgeFilter_) return;
    edgeFilter_.emplace(device_, picture_).Record(list);
    draws_.Resume(list);
}

// --- Queries ---

void RandomRecorder::ToggleQuery(const CommandList& list) {
    constexpr auto Statistics = ddi::QueryType::PipelineStatistics;
    const auto index = static_cast<u32>(verticesInQueries_.size());
    if (!verticesBeforeQuery_) {
        if (index == MostQueries) return;
        verticesBeforeQuery_ = draws_.VertexCount();
        return list.Call(slot::BeginQuery, queries_.Handle(), Statistics, index);
    }
    verticesInQueries_.push_back(draws_.VertexCount() - *std::exchange(verticesBeforeQuery_, std::nullopt));
    list.Call(slot::EndQuery, queries_.Handle(), Statistics, index);
    list.Call(slot::ResolveQueryData, queries_.Handle(), Statistics, index, 1, statistics_.Handle(),
              index * StatisticsBytes);
}

// --- The checks ---

void RandomRecorder::Check(std::vector<sim::Draw> draws) {
    std::erase_if(draws, [&](const sim::Draw& draw) { return !draws_.HasAskedFor(draw); });
    draws_.Check(draws);
    EXPECT_THAT(transfers_.Differences(), IsEmpty());
    for (u32 i = 0; i < verticesInQueries_.size(); ++i)
        EXPECT_EQ(base::Load<u64>(statistics_.As<u8>(), i * StatisticsBytes), verticesInQueries_[i])
            << "query " << i;
    if (edgeFilter_) {
        EXPECT_EQ(edgeFilter_->Edges(), frame::PlainEdges(picture_));
    }
}

}  // namespace frame_test
