#include "cmdlist/binding_tables.h"
#include "gpu/commands/bases.h"
#include "gpu/commands/graphics.h"
#include "gpu/commands/streamer.h"
#include "sim/gpu/field_names.h"
#include "sim/pipelines.h"
#include "sim/resource.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace {

using BRIVO::BufferKind;
using testing::ElementsAre;

// Some tests call functions that the entries for draws, copies and clears share, as these entries do.
class PipelineBinding : public sim::ApplicationTest {
  protected:
    static BRIVO::CommandList& DriverObject(const sim::CommandList& list) {
        return BRIVO::ObjectFromHandle<BRIVO::CommandList>(list.Handle());
    }
};

TEST_F(PipelineBinding, FollowsTheKindOfWork) {
    const sim::CommandList list = NewList();
    for (const BufferKind kind :
         {BufferKind::BuiltIn, BufferKind::Graphics, BufferKind::Compute, BufferKind::BuiltIn})
        DriverObject(list).SwitchCommandBuffer(kind);
    Run(list);
    std::vector<u32> pipelines;
    for (const auto& command : CommandsNamed("CmdPipelineSelect"))
        pipelines.push_back(command->Get(BRIVO::CmdPipelineSelect::Pipeline));
    EXPECT_THAT(pipelines, ElementsAre(2, 0));

    list.Reset(app->pool);
    DriverObject(list).SwitchCommandBuffer(BufferKind::BuiltIn);
    Run(list);
    const auto shares = CommandsNamed("CmdStageDataVS");
    ASSERT_EQ(shares.size(), 1u);
    EXPECT_EQ(sim::Differences<BRIVO::CmdStageData>(shares[0]->dwords, {{0x78300000, 0x08000000 | 352}}), "");
}

TEST_F(PipelineBinding, DividesTheOnChipMemoryAgainOnlyIfDrawsMayHaveChangedIt) {
    using enum BufferKind;
    const sim::CommandList list = NewList();
    for (const BufferKind kind : {BuiltIn, Compute, BuiltIn, Graphics, Compute, BuiltIn})
        DriverObject(list).SwitchCommandBuffer(kind);
    Run(list);
    EXPECT_EQ(CommandsNamed("CmdStageDataVS").size(), 2u);
    EXPECT_EQ(CommandsNamed("CmdPipelineSelect").size(), 4u) << "into the compute pipeline and out, twice";
}

TEST_F(PipelineBinding, HasNoContextForTheCopyEngine) {
    const sim::CommandList ordinary = NewList(), list = NewList();
    ordinary.WriteImmediate(app->buffer.Address(), 1);
    ordinary.Close();
    for (const BufferKind kind : {BufferKind::Graphics, BufferKind::Copy, BufferKind::Graphics})
        DriverObject(list).SwitchCommandBuffer(kind);
    list.Close();
    EXPECT_THAT(app->Execute({&ordinary, &ordinary, &list}), ElementsAre(E_INVALIDARG));
    EXPECT_EQ(app->buffer.At<u32>(), 0u);
}

// The GPU refuses a jump to the next chunk under a predicate.
TEST_F(PipelineBinding, KeepsPredicatedCopiesInOneChunk) {
    const sim::Resource resource(app->device, sim::DescribeBuffer(4096));
    const sim::CommandList list = NewList();
    list.Call(slot::SetPredication, resource.Handle(), 16, ddi::PredicationOperation::EqualZero);
    for (int i = 0; i < 1000; ++i)
        list.Call(slot::AtomicCopyBuffer, {resource.Handle(), 8}, {resource.Handle(), 0}, i % 3 == 0 ? 4 : 8);
    Run(list);
    EXPECT_GT(CommandsNamed("CmdBatchJump").size(), 2u);
}

TEST_F(PipelineBinding, SetsTheSameHeapsAgainOnlyAfterACallWithoutHeaps) {
    const sim::DescriptorHeap heap(app->device, ddi::DescriptorHeapType::Views, 8);
    BRIVO::HandleRecord* const handle = heap.Handle();
    const sim::CommandList list = NewList();
    for (const u32 count : {1, 1, 0, 1, 1}) list.Call(slot::SetDescriptorHeaps, count, &handle);
    Run(list);
    EXPECT_EQ(CommandsNamed("CmdStateBases").size(), 2u);
}

TEST_F(PipelineBinding, FlushesAroundNewHeapsOfKernelsIfTheGpuNeedsIt) {
    using BRIVO::CmdPipeFlush;
    for (const bool isNeeded : {false, true}) {
        StartOn(sim::FrontEnd()
                    .With(sim::Switch::FlushBeforeStateBases, isNeeded)
                    .With(sim::Switch::StallOnHeapChange, isNeeded));
        const sim::RootSignature signature(app->device, {});
        const sim::Shader shader(app->device, signature, {1});
        const sim::PipelineState pipeline(app->device, signature, shader);
        const sim::DescriptorHeap heap(app->device, ddi::DescriptorHeapType::Views, 8);
        BRIVO::HandleRecord* const handle = heap.Handle();
        const sim::CommandList list = NewList();
        list.Call(slot::SetPipelineState, pipeline.Handle());
        list.Call(slot::Dispatch, 1, 1, 1);
        list.Call(slot::SetDescriptorHeaps, 1, &handle);

        const auto& commands = Run(list).commands;
        const auto bases = std::ranges::find(commands, CommandsNamed("CmdStateBases").back());
        EXPECT_EQ(bases[-1]->Name(), isNeeded ? "CmdPipeFlush" : "CmdComputeWalker");
        if (isNeeded) {
            EXPECT_EQ(bases[-1]->Get(&CmdPipeFlush::flags), 0x101000u);
        }
        EXPECT_EQ(bases[1]->Get(&CmdPipeFlush::flags), isNeeded ? 0x100404u : 0x404u);
    }
}

// A table that does not fit goes to another chunk, and the GPU is told its address.
TEST_F(PipelineBinding, SetsTheBaseAddressOfBindingTables) {
    for (const bool isShort : {false, true}) {
        SCOPED_TRACE(isShort);
        StartOn(sim::FrontEnd().With(sim::Switch::ShortStateBases, isShort));
        const sim::CommandList list = NewList();
        std::vector<u64> places;
        for (int i = 0; i < 3; ++i) {
            const BRIVO::CommandSpace table = BRIVO::ReserveSurfaceStates(DriverObject(list), 5000, 1);
            places.push_back(table.gpuAddress - table.offset);
        }
        places.erase(std::unique(places.begin(), places.end()), places.end());
        EXPECT_GT(places.size(), 1u);

        Run(list);
        std::vector<u64> bases;
        for (const auto& command : CommandsNamed("CmdStateBases")) {
            EXPECT_EQ(command->dwords.size(), isShort ? 16u : 19u);
            bases.push_back(command->Get(BRIVO::CmdStateBases::SurfaceStates));
        }
        EXPECT_EQ(bases, places);
    }
}

}  // namespace
