#include <set>

#include "cmdlist/command_list.h"
#include "cmdlist/indirect/second_level_batch.h"
#include "gpu/streamer_commands.h"
#include "pipeline/graphics_pipeline_state.h"
#include "sim/modules/instrumentation_control.h"
#include "tests/cmdlist/indirect/indirect_test.h"
#include "tests/compute.h"
#include "tests/failures.h"
#include "tests/predicates.h"
#include "tests/target_views.h"
#include "tokens/shader.h"

namespace indirect_test {
namespace {

using BRIVO::SecondLevelBatch;
using sim::Switch;
using sim::Transition;
using State = ddi::ResourceState;

BRIVO::CommandList& DriversList(const sim::CommandList& list) {
    return BRIVO::ObjectFromHandle<BRIVO::CommandList>(list.Handle());
}

sim::FrontEnd WithWorkarounds() {
    return sim::FrontEnd()
        .With(Switch::ConstantsNeedBindingTableCommand)
        .With(Switch::EmptyFlushFirst)
        .With(Switch::FenceOnVertexFetchInvalidate)
        .With(Switch::RegisterBracketAroundWalker)
        .With(Switch::FlushAfterWalker)
        .With(Switch::ScratchAtomicBeforeKernels)
        .With(Switch::FrontEndStateOnSelect)
        .With(Switch::WriteFlushBeforeCompute);
}

const Arguments AllForDraws = {VertexBuffer(2), ConstantView,    IndexBuffer,
                               TwoConstants,    VertexBuffer(0), DrawIndexed};
const Arguments AllForDispatches = {TwoConstants, ConstantView, Dispatch};

class IndirectCalls : public IndirectTest {
  protected:
    struct Call {
        u32 maximum;
        std::optional<u32> count = {};
    };

    void AttachBatch(const sim::CommandList& list, SecondLevelBatch::Mode mode, u32 limit = 0) {
        list.Close();
        DriversList(list).secondLevelBatch = std::make_shared<SecondLevelBatch>(mode, limit);
        list.Reset(app->pool);
    }

    // Returns how many patch kernels ran.
    std::size_t ExpectAsDirect(Stage& stage, Call call, bool unrollsAll = false) {
        SCOPED_TRACE(testing::Message() << "at most " << call.maximum << ", count "
                                        << (call.count ? std::to_string(*call.count) : "none"));
        const std::vector<Record> records = stage.MakeRecords(call.maximum + 1);
        stage.SetCount(call.count.value_or(0));
        const sim::CommandList list = NewList();
        if (unrollsAll) AttachBatch(list, SecondLevelBatch::Mode::Unrolling);
        stage.Bind(list);
        stage.CallIndirectly(list, call.maximum, call.count.has_value());
        stage.Probe(list);
        const Work work = RunWork(list);
        const u32 count = std::min(call.maximum, call.count.value_or(~0u));
        ExpectSame(work, DirectWork(stage, std::span(records).first(count)));
        return work.patchKernels;
    }
};

TEST_F(IndirectCalls, DoWhatDirectOnesDo) {
    const struct {
        Arguments arguments;
        u32 padding;
        bool isSimple;
    } signatures[] = {
        {{DrawIndexed}, 12, true},
        {{Draw}, 0, true},
        {{Dispatch}, 4, true},
        {{VertexBuffer(0), Draw}, 0, false},
        {{IndexBuffer, DrawIndexed}, 8, false},
        {{TwoConstants, {99}, {Argument::ShaderResourceView, SceneArguments::ConstantView}, Draw}, 0, false},
        {AllForDraws, 20, false},
        {{{Argument::UnorderedAccessView, SceneArguments::ConstantView}, Dispatch}, 0, false},
        {AllForDispatches, 8, false},
    };
    for (const sim::FrontEnd& frontEnd : {sim::FrontEnd(), WithWorkarounds()}) {
        StartOn(frontEnd);
        for (const auto& [arguments, padding, isSimple] : signatures) {
            SCOPED_TRACE(testing::Message()
                         << arguments.size() << " arguments, the last of type " << arguments.back().type);
            Stage stage(*app, arguments, padding);
            EXPECT_EQ(ExpectAsDirect(stage, {0}), 0u);
            EXPECT_EQ(ExpectAsDirect(stage, {1}), isSimple ? 0u : 1u);
            EXPECT_EQ(ExpectAsDirect(stage, {11}), isSimple ? 0u : 1u);
            for (const Call call : {Call{12}, {17}, {3, 0}, {18, 16}, {2, 2}, {3, 0x80000000}}) {
                EXPECT_EQ(ExpectAsDirect(stage, call), 1u);
                if (isSimple) {
                    EXPECT_EQ(ExpectAsDirect(stage, call, true), 0u);
                }
            }
        }
    }
}

TEST_F(IndirectCalls, DoWhatDirectOnesDoByTheThousand) {
    for (const Arguments& arguments : {AllForDraws, AllForDispatches}) {
        Stage stage(*app, arguments);
        ExpectAsDirect(stage, {1000});
    }
}

TEST_F(IndirectCalls, GiveEveryStageItsConstants) {
    std::vector<sim::GraphicsDescription> descriptions = sim::VariedPipelines();
    constexpr u32 View = offsetof(SceneArguments, constantView);
    sim::GraphicsDescription& pushing = descriptions.emplace_back(sim::Scene::Description());
    pushing.hull = {{.name = 30, .buffer3 = {View, 32, 1}}};
    pushing.domain = {{.name = 31, .readsDriverConstants = 1, .buffer3 = {View, 64, 2}}};
    pushing.geometry = {{.name = 32, .buffer3 = {View, 96, 1}, .buffer2 = {View, 128, 2}}};
    pushing.pixel = {{.name = 33, .buffer3 = {View, 160, 3}}};
    for (const sim::GraphicsDescription& description : descriptions) {
        SCOPED_TRACE(&description - descriptions.data());
        for (const Arguments& arguments : {AllForDraws, {TwoConstants, Draw}, {Draw}}) {
            Stage stage(*app, arguments, 0, description);
            ExpectAsDirect(stage, {8});
        }
    }
}

// A pipeline with two shaders that read through binding tables; the table of the second has a root view.
sim::GraphicsDescription ReadingThroughTables() {
    sim::GraphicsDescription description = sim::Scene::Description();
    description.hull = {{.name = 40, .readsDriverConstants = 1, .readsThroughBindingTable = 1}};
    description.domain = {{.name = 41}};
    description.geometry = {{.name = 42,
                             .buffer2 = {offsetof(SceneArguments, constantView), 96, 2},
                             .readsThroughBindingTable = 1}};
    return description;
}

TEST_F(IndirectCalls, GiveEachDrawItsOwnTablesOfConstants) {
    for (const sim::FrontEnd& frontEnd : {sim::FrontEnd(), WithWorkarounds()}) {
        StartOn(frontEnd);
        for (const Arguments& arguments : {AllForDraws, {TwoConstants, Draw}}) {
            Stage stage(*app, arguments, 0, ReadingThroughTables());
            EXPECT_EQ(ExpectAsDirect(stage, {20}), 1u);
        }
    }
}

TEST_F(IndirectCalls, PutAViewThatTheListHasNotBoundIntoATable) {
    Stage stage(*app, {ConstantView, Draw}, 0, ReadingThroughTables());
    const std::vector<Record> records = stage.MakeRecords(8);
    const sim::CommandList list = NewList();
    stage.Bind(list);
    list.Call(slot::SetGraphicsRootConstantBufferView, SceneArguments::ConstantView, 0);
    stage.CallIndirectly(list, 8, false);
    stage.Bind(list);
    stage.Probe(list);
    const Work work = RunWork(list);
    ExpectSame(work, DirectWork(stage, records));
}

// These calls need more tables than fit into one chunk of the state heap.
TEST_F(IndirectCalls, WithManyTablesOfConstantsAreRecordedInParts) {
    StartOn(WithWorkarounds());
    Stage stage(*app, {ConstantView, TwoConstants, Draw}, 0, ReadingThroughTables());
    EXPECT_EQ(ExpectAsDirect(stage, {1100, 1030}), 5u);
    EXPECT_EQ(ExpectAsDirect(stage, {600, 256}), 3u);
    EXPECT_EQ(ExpectAsDirect(stage, {257}), 2u);

    const sim::CommandList list = NewList();
    stage.Bind(list);
    stage.CallIndirectly(list, ~0u, true);
    EXPECT_THAT(list.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
}

TEST_F(IndirectCalls, RunKernelsThatAreWideOrShareMemory) {
    sim::Compiler().onProgram = [](unsigned slot, void* record) {
        if (slot != sim::CompilerSlot<&siblings::ShaderCompilerEntryTable::CompileCsProgram>()) return;
        auto& program = *static_cast<siblings::CompiledCsProgram*>(record);
        program.tail.dispatchMode = siblings::ProgramTail::SwapsGroupCounts;
        program.interfaceDescriptor[6] |= 1 << 16;
    };
    Stage stage(*app, {Dispatch});
    ExpectAsDirect(stage, {2});
    ExpectAsDirect(stage, {12});
}

TEST_F(IndirectCalls, DrawOnceForEachActiveView) {
    Stage stage(*app, {Draw}, 0, sim::VariedPipelines()[11]);
    const std::vector<Record> records = stage.MakeRecords(12);
    for (const u32 maximum : {2, 12}) {
        const sim::CommandList list = NewList();
        stage.Bind(list);
        for (const u32 mask : {0b1010, 0}) {
            list.Call(slot::SetViewInstanceMask, mask);
            stage.CallIndirectly(list, maximum, false);
        }
        std::multiset<std::array<u32, 4>> drawn, expected;
        for (const sim::Draw& draw : Run(list).draws) {
            const sim::DriverConstants constants = sim::DriverConstantsOf(draw, sim::DrawInputs::Vertex);
            drawn.insert({draw.vertexCount, draw.instanceCount, constants.views[0], constants.views[1]});
        }
        for (const Record& record : std::span(records).first(maximum))
            expected.insert({{record[0], record[1], 1, 1}, {record[0], record[1], 1, 3}});
        EXPECT_EQ(drawn, expected);
    }
}

TEST_F(IndirectCalls, DrawNothingWithoutAVertexShader) {
    Stage stage(*app, {Draw}, 0, {.vertex = std::nullopt});
    stage.MakeRecords(12);
    const sim::CommandList list = NewList();
    stage.Bind(list);
    for (const u32 maximum : {2, 12}) stage.CallIndirectly(list, maximum, false);
    EXPECT_THAT(Run(list).draws, IsEmpty());
}

TEST_F(IndirectCalls, ObeyThePredicateAndLeaveItAlone) {
    const sim::Predicates predicates(app->device);
    for (const Arguments& arguments : {Arguments{Draw}, {Dispatch}, AllForDraws, AllForDispatches}) {
        Stage stage(*app, arguments);
        const std::vector<Record> records = stage.MakeRecords(3);
        stage.SetCount(2);
        for (const auto& [isCounted, unrollsAll] : {std::pair(false, false), {true, false}, {true, true}}) {
            const sim::CommandList list = NewList();
            if (unrollsAll) AttachBatch(list, SecondLevelBatch::Mode::Unrolling);
            stage.Bind(list);
            for (const bool predicate : {false, true}) {
                predicates.Set(list, predicate);
                stage.CallIndirectly(list, 3, isCounted);
                stage.Probe(list);
            }
            const Work work = RunWork(list);
            ExpectSame(work, DirectWork(stage, std::span(records).first(isCounted ? 2 : 3)));
        }
    }
}

TEST_F(IndirectCalls, FollowTheirBuffersEachTimeThatTheListRuns) {
    for (const Arguments& arguments : {AllForDraws, AllForDispatches}) {
        Stage stage(*app, arguments);
        const sim::CommandList list = NewList();
        stage.Bind(list);
        stage.CallIndirectly(list, 20, true);
        stage.Probe(list);
        list.Close();
        for (const u32 count : {20, 3, 0, 17}) {
            SCOPED_TRACE(count);
            const std::vector<Record> records = stage.MakeRecords(count);
            stage.SetCount(count);
            runtime.kernel.gpu.ClearLog();
            ASSERT_THAT(app->Execute({&list}), IsEmpty());
            const Work work = WorkOfLastRun(runtime);
            ExpectSame(work, DirectWork(stage, records));
        }
    }
}

TEST_F(IndirectCalls, KeepThePatchKernelOutOfTheStatistics) {
    const Stage stage(*app, {Dispatch});
    stage.SetCount(0);
    const sim::CommandList list = NewList();
    const auto storeCounter = [&](u64 offset) {
        BRIVO::CommandBuffer& buffer = DriversList(list).GetCurrentCommandBuffer();
        BRIVO::EmitCsStall(buffer);
        new (buffer) BRIVO::CmdRegisterStore{.offset = BRIVO::Register::ComputeInvocations,
                                             .destination = app->buffer.Address() + offset};
    };
    stage.Bind(list);
    storeCounter(0);
    stage.Probe(list);
    stage.CallIndirectly(list, 100, true);
    storeCounter(4);
    EXPECT_THAT(Run(list).dispatches.at(1).groups, ElementsAre(7, 1, 1));
    constexpr u32 GroupsOfProbe = 6;
    EXPECT_EQ(app->buffer.At<u32>(4), app->buffer.At<u32>(0) + GroupsOfProbe);
}

TEST_F(IndirectCalls, RecordNothingThatCannotRun) {
    Stage draws(*app, {TwoConstants, Draw}), dispatches(*app, {Dispatch});
    const sim::CommandSignature empty(app->device, 16, {}), mesh(app->device, 16, {{Argument::DispatchMesh}});
    const ddi::BufferPlacement buffer{draws.argumentBuffer.Handle()};
    const sim::CommandList list = NewList();
    dispatches.Bind(list);
    draws.CallIndirectly(list, 2, false);
    draws.Bind(list);
    dispatches.CallIndirectly(list, 2, false);
    for (const auto* signature : {&empty, &mesh})
        list.Call(slot::ExecuteIndirect, signature->Handle(), 2, buffer, {});
    EXPECT_THAT(list.TakeErrors(), IsEmpty());

    list.Call(slot::ExecuteIndirect, nullptr, 0, buffer, {});
    list.Call(slot::ExecuteIndirect, empty.Handle(), 0, {}, {});
    draws.CallIndirectly(list, ~0u, false);
    const sim::RootSignature none(app->device, {});
    list.Call(slot::SetGraphicsRootSignature, none.Handle());
    draws.CallIndirectly(list, 2, false);
    EXPECT_THAT(list.TakeErrors(), ElementsAre(E_INVALIDARG, E_INVALIDARG, E_OUTOFMEMORY, E_INVALIDARG));
    const sim::Gpu& gpu = Run(list);
    EXPECT_THAT(gpu.draws, IsEmpty());
    EXPECT_THAT(gpu.dispatches, IsEmpty());
}

TEST_F(IndirectCalls, ThroughTheTableOfBundlesIgnoreCommandLists) {
    const Stage stage(*app, {Draw});
    const sim::CommandList list = NewList();
    stage.Bind(list);
    app->device.bundle.Entry<void(slot::Handle, u32, u32, u32, u32)>(slot::DrawInstanced.number)(
        list.Handle(), 3, 1, 0, 0);
    EXPECT_THAT(list.TakeErrors(), IsEmpty());
    EXPECT_THAT(Run(list).draws, IsEmpty());
}

TEST_F(IndirectCalls, PassTheirRecordsToAdditiveDrawsInAReservedRootArgument) {
    const struct {
        Argument argument;
        bool isAdditive, isShown;
    } cases[] = {{Draw, true, true}, {Draw, false, false}, {DrawIndexed, true, false}};
    for (const auto& [argument, isAdditive, isShown] : cases) {
        Stage stage(*app, {argument});
        auto& pipeline = BRIVO::ObjectFromHandle<BRIVO::GraphicsPipelineState>(stage.graphics.Handle());
        pipeline.reservedRootParameter = SceneArguments::ConstantView;
        pipeline.blendsAdditively = isAdditive;
        stage.MakeRecords(1);
        const sim::CommandList list = NewList();
        stage.Bind(list);
        stage.CallIndirectly(list, 1, false);
        stage.Probe(list);
        std::vector<u64> seen;
        for (const sim::Draw& draw : Run(list).draws) seen.push_back(sim::ArgumentsOf(draw).constantView);
        const u64 records = base::CanonicalAddress(stage.argumentBuffer.GpuAddress() + Stage::ArgumentOffset);
        EXPECT_THAT(seen, ElementsAre(isShown ? records : 0, 0));
    }
}

std::vector<u64> reportedNumbers;

TEST_F(IndirectCalls, AreReportedToTheInstrumentationToolAsOneCommandEach) {
    const sim::InstrumentationTool tool;
    tool->entries.NotifyDraw = [](void*, u64, u64, u64 number) { reportedNumbers.push_back(number); };
    reportedNumbers.clear();
    StartOn();
    {
        const sim::CommandList list = NewList();
        const Stage stages[] = {{*app, {Draw}}, {*app, {Dispatch}}};
        const sim::CommandSignature mesh(app->device, 16, {{Argument::DispatchMesh}});
        for (const Stage& stage : stages) {
            stage.Bind(list);
            for (const u32 maximum : {5, 0, 50}) stage.CallIndirectly(list, maximum, false);
            list.Call(slot::ExecuteIndirect, mesh.Handle(), 2, {stage.argumentBuffer.Handle()}, {});
        }
    }
    Stop();
    EXPECT_THAT(reportedNumbers, ElementsAre(0, 1, 2, 3, 4, 5));
}

// --- Arguments that the list itself writes ---

// Writes the constant to every dword of the records.
void FillRecords() {
    using namespace tokens;
    NumThreads(64, 1, 1);
    RWByteAddressBuffer{0}.Store(DispatchThreadId().X() * 4, ConstantBuffer{0, 1}.Get(0));
}

class WrittenArguments : public IndirectCalls {
  protected:
    void Write(const sim::CommandList& list, const Stage& stage, u32 value) const {
        Transition(list, stage.argumentBuffer, State::IndirectArgument, State::UnorderedAccess);
        list.Call(slot::SetPipelineState, writer_.state.Handle());
        list.Call(slot::SetComputeRootSignature, signature_.Handle());
        list.Call(slot::SetComputeRoot32BitConstant, 0, value, 0);
        list.Call(slot::SetComputeRootUnorderedAccessView, 1,
                  stage.argumentBuffer.GpuAddress() + Stage::ArgumentOffset);
        list.Call(slot::Dispatch, 1, 1, 1);
        Transition(list, stage.argumentBuffer, State::UnorderedAccess,
                   State::IndirectArgument | State::NonPixelShaderResource);
        stage.Bind(list);
    }

    // The first argument of each draw, or of each dispatch except the writer's.
    static std::vector<u32> NumbersOf(const Work& work) {
        std::vector<u32> numbers;
        for (const sim::Draw& draw : work.draws) numbers.push_back(draw.vertexCount);
        for (const SeenDispatch& dispatch : work.dispatches) {
            if (dispatch.groups[0] != 1) numbers.push_back(dispatch.groups[0]);
        }
        return numbers;
    }

  private:
    static constexpr ddi::RootParameter Parameters[] = {
        {.type = ddi::RootParameter::Constants, .use = {0, 0, 1}, .visibility = 0},
        {.type = ddi::RootParameter::UnorderedAccessView, .use = {0, 0, 0}, .visibility = 0}};
    const sim::RootSignature signature_{app->device, {2, Parameters, 0, nullptr, 0}};
    const sim::ComputePipeline writer_{app->device, signature_, tokens::CodeOf<FillRecords>()};
};

TEST_F(WrittenArguments, AreReadWhenTheirCallRuns) {
    for (const Argument work : {Draw, Dispatch}) {
        const Stage stage(*app, {work});
        stage.SetCount(1);
        for (const bool isBatched : {false, true}) {
            const sim::CommandList list = NewList();
            if (isBatched) AttachBatch(list, SecondLevelBatch::Mode::ByCount);
            for (const u32 value : {5, 6}) {
                Write(list, stage, value);
                stage.CallIndirectly(list, 1, false);
                stage.CallIndirectly(list, 2, true);
                stage.CallIndirectly(list, 3, true);
            }
            const Work seen = RunWork(list);
            EXPECT_THAT(NumbersOf(seen), ElementsAre(5, 5, 5, 6, 6, 6));
            EXPECT_EQ(seen.patchKernels, 4u);
            const auto savesCounter = [](const sim::KeptCommand& copy) {
                return copy->Get(&BRIVO::CmdRegisterCopy::source) == BRIVO::Register::ComputeInvocations;
            };
            EXPECT_EQ(std::ranges::count_if(CommandsNamed("CmdRegisterCopy"), savesCounter),
                      isBatched ? 2 : 4);
        }
    }
}

TEST_F(WrittenArguments, AreUnrolledNextTimeIfTheyEndedASmallBatchEarly) {
    const Stage stage(*app, {Draw});
    for (const u32 limit : {1, 2}) {
        const sim::CommandList list = NewList();
        AttachBatch(list, SecondLevelBatch::Mode::Learning, limit);
        for (const bool isFirst : {true, false}) {
            for (const u32 value : {5, 6}) {
                Write(list, stage, value);
                stage.CallIndirectly(list, 2, false);
            }
            const Work seen = RunWork(list);
            EXPECT_THAT(NumbersOf(seen), ElementsAre(5, 5, 6, 6));
            EXPECT_EQ(seen.patchKernels, isFirst || limit < 2 ? 2u : 0u);
            list.Reset(app->pool);
        }
    }
}

// --- Failures ---

class IndirectFailures : public IndirectTest {
  protected:
    void FailEach(const sim::FailureKind& kind) {
        for (const Arguments& arguments : {AllForDraws, AllForDispatches}) {
            const auto call = [&](u64 n) { return CallWithFailure(arguments, kind, n); };
            EXPECT_GT(sim::FailEachInTurn(kind, call), 2u);
        }
    }

  private:
    // Records an indirect call in which the n-th callback or allocation fails. If there is one, the call must
    // report an error and do nothing, and is recorded again. Returns whether there was one.
    bool CallWithFailure(const Arguments& arguments, const sim::FailureKind& kind, u64 n) {
        StartOn();
        Stage stage(*app, arguments);
        const std::vector<Record> records = stage.MakeRecords(30);
        const sim::CommandList list = NewList();
        stage.Bind(list);
        kind.begin(n);
        stage.CallIndirectly(list, 30, false);
        const bool hasFailed = kind.end();
        EXPECT_EQ(list.TakeErrors(), std::vector(hasFailed, E_OUTOFMEMORY));
        if (hasFailed) stage.CallIndirectly(list, 30, false);
        stage.Probe(list);
        const Work work = RunWork(list);
        ExpectSame(work, DirectWork(stage, records));
        return hasFailed;
    }
};

TEST_F(IndirectFailures, OfEachCallbackDoNoHarm) {
    FailEach(sim::FailingCallbacks(runtime));
}

TEST_F(IndirectFailures, OfEachAllocationDoNoHarm) {
    FailEach(sim::FailingAllocations());
}

TEST_F(IndirectFailures, InABundleSkipOnlyOneCall) {
    constexpr u32 Calls = 100;
    Stage stage(*app, {Draw});
    stage.MakeRecords(1);
    const sim::CommandList list = NewList(), bundle = NewList(ddi::CommandListType::Bundle);
    stage.CallIndirectly(bundle, 1, false);
    sim::TakeAllocationCount();
    sim::FailAllocation(1);
    for (u32 i = 0; i < Calls; ++i) stage.CallIndirectly(bundle, 1, false);
    sim::FailAllocation(0);
    EXPECT_THAT(bundle.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
    bundle.Close();
    stage.Bind(list);
    list.Call(slot::ExecuteBundle, bundle.Handle());
    EXPECT_THAT(Run(list).draws, SizeIs(Calls));
}

}  // namespace
}  // namespace indirect_test
