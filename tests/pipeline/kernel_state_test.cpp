#include <deque>
#include <map>
#include <set>

#include "core/device.h"
#include "gpu/commands/streamer.h"
#include "pipeline/compute_pipeline_state.h"
#include "tests/pipeline/pipeline_test.h"

namespace state_test {
namespace {

using BRIVO::CmdRegisterWrite;
using siblings::CompiledCsProgram;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Tests the state that programs and GPUs need around a kernel.
class KernelPipelineTest : public PipelineTest {
  protected:
    // Applies each change to a program of its own, and dispatches 2 x 3 x 1 groups of that.
    using Change = void (*)(CompiledCsProgram&);
    std::vector<sim::Dispatch> Dispatch(std::initializer_list<Change> changes) {
        const sim::RootSignature signature(app->device, Signature);
        std::deque<sim::Shader> shaders;
        std::deque<sim::PipelineState> pipelines;
        const Recorder recorder(*app);
        recorder.SetSignature(signature);
        for (const Change change : changes) {
            sim::Compiler().onProgram = [change](unsigned slot, void* program) {
                if (slot == sim::CompilerSlot<&siblings::ShaderCompilerEntryTable::CompileCsProgram>())
                    change(*static_cast<CompiledCsProgram*>(program));
            };
            const sim::Shader& shader =
                shaders.emplace_back(app->device, signature, std::vector{static_cast<u32>(shaders.size())});
            recorder.SetPipeline(pipelines.emplace_back(app->device, signature, shader));
            recorder.Dispatch(2, 3);
        }
        return Run(recorder);
    }
};

constexpr auto Unchanged = [](CompiledCsProgram&) {};

TEST_F(KernelPipelineTest, MissingDefaultConstantsAreZerosAlsoFromTheCache) {
    ProvideShaderCache(app->device);
    sim::Compiler().onProgram = [](unsigned slot, void* program) {
        if (slot == sim::CompilerSlot<&siblings::ShaderCompilerEntryTable::CreateKernelFromCsProgram>())
            static_cast<CompiledCsProgram*>(program)->defaultConstants = {};
    };
    const sim::RootSignature signature(app->device, Signature);
    const sim::Shader shader(app->device, signature, {1});
    const auto restOfConstants = [&] {
        const sim::PipelineState pipeline(app->device, signature, shader);
        return BRIVO::ObjectFromHandle<BRIVO::ComputePipelineState>(pipeline.Handle()).constants.rest;
    };
    EXPECT_EQ(restOfConstants(), Bytes(32));
    EXPECT_EQ(restOfConstants(), Bytes(32));
    EXPECT_EQ(sim::Compiler().Calls<&siblings::ShaderCompilerEntryTable::CompileCsProgram>(), 1u);
}

TEST_F(KernelPipelineTest, FollowsTheProgram) {
    constexpr auto usesLocalMemory = [](CompiledCsProgram& program) {
        program.interfaceDescriptor[6] |= 2 << 16;
    };
    constexpr auto swapsGroupCounts = [](CompiledCsProgram& program) {
        program.tail.dispatchMode = siblings::ProgramTail::SwapsGroupCounts;
    };
    const auto dispatches = Dispatch({Unchanged, usesLocalMemory, swapsGroupCounts});
    ASSERT_THAT(dispatches, SizeIs(3));
    EXPECT_THAT(dispatches[1].groups, ElementsAre(2, 3, 1));
    EXPECT_THAT(dispatches[2].groups, ElementsAre(3, 2, 1));

    std::vector<u32> divisions;  // of the on-chip memory, in the order of the dispatches
    for (const auto& command : runtime.kernel.gpu.commands) {
        if (command->Name() == "CmdRegisterWrite" &&
            command->Get(&CmdRegisterWrite::offset) == BRIVO::Register::OnChipMemoryDivision)
            divisions.push_back(command->Get(&CmdRegisterWrite::value));
    }
    // The first one comes from the calls with which the runtime clears a list's state.
    EXPECT_THAT(divisions, ElementsAre(0x60000060, 0x60000160, 0x60000121, 0x60000160, 0x60000060));
}

// Programs spill into shared memory. A larger need gets a new buffer, which later programs then share.
TEST_F(KernelPipelineTest, SharesScratchMemory) {
    const auto scratchOf = [this](const sim::FrontEnd& frontEnd) {
        StartOn(frontEnd);
        constexpr auto little = [](CompiledCsProgram& program) { program.head.scratchBytes = 1024; };
        constexpr auto more = [](CompiledCsProgram& program) { program.head.scratchBytes = 2048; };
        std::vector<u32> addresses;
        for (const sim::Dispatch& dispatch : Dispatch({little, little, more, little}))
            addresses.push_back(
                dispatch.state->Find("CmdComputeFrontEnd")->Get(BRIVO::CmdComputeFrontEnd::Scratch));
        return addresses;
    };
    const sim::FrontEnd eightThreads = sim::FrontEnd()
                                           .With(sim::BlockWord::ThreadCount, 8)
                                           .With(sim::BlockWord::ExecutionUnits, 4)
                                           .With(sim::BlockWord::ThreadsPerUnit, 2);
    const std::vector<u32> shared = scratchOf(eightThreads);
    EXPECT_EQ(shared[0], shared[1]);
    EXPECT_NE(shared[0], shared[2]);
    EXPECT_EQ(shared[2], shared[3]) << "the larger buffer serves both";

    const std::vector<u32> own = scratchOf(sim::FrontEnd(eightThreads).With(sim::Switch::SystemRoutine));
    EXPECT_THAT(std::set(own.begin(), own.end()), SizeIs(4))
        << "kernels that can be interrupted share nothing with other shaders";
}

TEST_F(KernelPipelineTest, ScratchMemoryOfAShaderServesAllItsPipelineStatesWhateverFails) {
    StartOn(sim::FrontEnd().With(sim::BlockWord::ExecutionUnits, 4).With(sim::Switch::SystemRoutine));
    FailEachAllocation([this] {
        u32 bytes = 1024;
        sim::Compiler().onProgram = [&bytes](unsigned, void* program) {
            static_cast<CompiledCsProgram*>(program)->head.scratchBytes = bytes;
        };
        const sim::RootSignature signature(app->device, Signature), other(app->device, {});
        const sim::Shader shader(app->device, signature, {1});
        const sim::PipelineState first(app->device, signature, shader),
            second(app->device, signature, shader);
        bytes *= 64;  // the first buffer is outgrown
        const sim::PipelineState larger(app->device, other, shader);
        sim::Compiler().onProgram = nullptr;
        if (!Errors().empty() || first.Result() != S_OK || second.Result() != S_OK) return;

        const auto scratchOf = [](const sim::PipelineState& pipeline) {
            const auto& state = BRIVO::ObjectFromHandle<BRIVO::ComputePipelineState>(pipeline.Handle());
            return state.device.programs.Window().base +
                   state.kernel.frontEnd.Get(BRIVO::CmdComputeFrontEnd::Scratch);
        };
        EXPECT_EQ(scratchOf(first), scratchOf(second));
        EXPECT_NO_THROW(Load<u32>(scratchOf(first)));
    });
}

// Several kernels share a block of memory, until one no longer fits.
TEST_F(KernelPipelineTest, LargeKernelsAreContiguousInMemoryWithRoomAfterThem) {
    static const std::vector<u8> code(24 * 1024, 0x5A);
    constexpr u32 Prefetched = 512;
    sim::Compiler().onProgram = [](unsigned, void* program) {
        static_cast<CompiledCsProgram*>(program)->kernels[0] = {code.data(), static_cast<u32>(code.size())};
    };
    const sim::RootSignature signature(app->device, Signature);
    const sim::Shader shader(app->device, signature, {1});
    std::deque<sim::PipelineState> pipelines;
    std::set<u64> starts;
    for (int i = 0; i < 6; ++i) {
        const auto& state = BRIVO::ObjectFromHandle<BRIVO::ComputePipelineState>(
            pipelines.emplace_back(app->device, signature, shader).Handle());
        const BRIVO::ProgramMemory::Place& place = state.Places().code;
        EXPECT_LE(place.gpuAddress + code.size() + Prefetched, place.block->gpuAddress + place.block->size);
        starts.insert(place.gpuAddress);
    }
    EXPECT_EQ(
        std::ranges::adjacent_find(starts, [](u64 a, u64 b) { return b - a < code.size() + Prefetched; }),
        starts.end());
}

TEST_F(KernelPipelineTest, HasWhatTheGpuNeedsAroundIt) {
    const auto countCommands = [this](const sim::FrontEnd& frontEnd) {
        StartOn(frontEnd);
        EXPECT_THAT(Dispatch({Unchanged}), SizeIs(1));
        std::map<std::string_view, int> counts;
        for (const auto& command : runtime.kernel.gpu.commands) ++counts[command->Name()];
        return counts;
    };
    const auto usual = countCommands({});
    const struct {
        sim::Switch needs;
        const char* command;
        int more;
    } rows[] = {
        {sim::Switch::FrontEndStateOnSelect, "CmdComputeFrontEnd", 1},
        {sim::Switch::WriteFlushBeforeCompute, "CmdPipeFlush", 1},
        {sim::Switch::ScratchAtomicBeforeKernels, "CmdMemoryAtomic", 1},
        {sim::Switch::RegisterBracketAroundWalker, "CmdRegisterWrite", 2},
        {sim::Switch::FlushAfterWalker, "CmdComputeStateFlush", 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows);
        auto counts = countCommands(sim::FrontEnd().With(row.needs));
        const auto before = usual.find(row.command);
        EXPECT_EQ(counts[row.command], (before != usual.end() ? before->second : 0) + row.more);
    }
}

}  // namespace
}  // namespace state_test
