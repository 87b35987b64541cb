#include "sim/gpu/race_check.h"

#include <gmock/gmock.h>

#include "sim/resource.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace sim {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct Trial {
    // Runs a command alone in a batch. A write changes the dword, unless it has the value that is there.
    void Read(u64 context, u64 offset) {
        Begin(context);
        races.NoteRead(offset, &memory[offset], sizeof(u32));
    }
    void Write(u64 context, u64 offset, u32 value) {
        Begin(context);
        races.NoteWrite(offset, &memory[offset], sizeof value, &value);
        std::memcpy(&memory[offset], &value, sizeof value);
    }
    void Begin(u64 context) {
        races.BeginBatch(context);
        races.BeginCommand({++commands, "CmdTest", 16 * commands});
    }

    RaceCheck races;
    u64 commands = 0;
    alignas(4096) u8 memory[8]{};
};

TEST(RaceCheckTest, OnlyFencesOrderTheWorkOfTwoContexts) {
    constexpr u64 A = 1, B = 2, C = 3, Fence = 4;
    using Step = std::function<void(Trial&)>;
    const auto reads = [](u64 context, u64 offset = 0) -> Step {
        return [=](Trial& trial) { trial.Read(context, offset); };
    };
    const auto writes = [](u64 context, u32 value, u64 offset = 0) -> Step {
        return [=](Trial& trial) { trial.Write(context, offset, value); };
    };
    const auto order = [](u64 earlier, u64 later) -> Step {
        return [=](Trial& trial) { trial.races.Order(earlier, later); };
    };
    const Step removesA = [](Trial& trial) { trial.races.RemoveContext(A); };
    const struct {
        std::vector<Step> steps;
        const char* fault;
    } cases[] = {
        {{writes(A, 7), reads(B)},
         "CmdTest at 0x20 reads the bytes at 0x0, which CmdTest at 0x10 changes on another queue. No fence"},
        {{reads(A, 4), writes(B, 7, 4)},
         "CmdTest at 0x20 changes the bytes at 0x4, which CmdTest at 0x10 reads on another queue. No fence"},
        {{reads(A), reads(B), writes(A, 7, 4), reads(B)}, "none"},
        {{reads(A), writes(B, 0), reads(A)}, "none"},
        {{writes(A, 7), writes(B, 7), reads(B)}, "none"},
        {{reads(A), writes(A, 7), writes(B, 7)},
         "at 0x30 changes the bytes at 0x0, which CmdTest at 0x10 reads"},
        {{writes(A, 7), writes(B, 8)}, "none"},
        {{writes(A, 7), writes(B, 8), reads(B)}, "at 0x30 reads the bytes"},

        {{writes(A, 7), order(A, Fence), order(Fence, B), reads(B)}, "none"},
        {{order(A, Fence), writes(A, 7), order(Fence, B), reads(B)}, "reads the bytes"},
        {{writes(A, 7), order(A, Fence), order(Fence, B), reads(C)}, "reads the bytes"},
        {{writes(A, 7), order(A, B), order(B, C), reads(C)}, "none"},
        {{writes(A, 7), order(A, RaceCheck::Processor), reads(B)}, "none"},
        {{writes(A, 7), removesA, reads(B)}, "none"},
    };
    for (const auto& [steps, fault] : cases) {
        Trial trial;
        for (const u64 context : {A, B, C}) trial.races.AddContext(context);
        std::string found = "none";
        try {
            for (const Step& step : steps) step(trial);
        } catch (const GpuFault& thrown) {
            found = thrown.what();
        }
        EXPECT_THAT(found, HasSubstr(fault)) << "case " << &steps - &cases[0].steps;
    }
}

class RacesTest : public ApplicationTest {};

TEST_F(RacesTest, TwoQueuesNeedAFenceToShareABuffer) {
    const CommandQueue other(app->device);
    const Resource buffer(app->device, DescribeBuffer(4096));
    const CommandList writing = NewList(), reading = NewList();
    writing.WriteImmediate(buffer.GpuAddress(), 7);
    reading.Call(slot::AtomicCopyBuffer, {buffer.Handle(), 8}, {buffer.Handle(), 0}, 4);
    writing.Close();
    reading.Close();

    app->queue.Execute({&writing});
    EXPECT_THAT(runtime.TakeProblems(), IsEmpty());
    other.Execute({&reading});
    EXPECT_THAT(runtime.TakeProblems(), ElementsAre(HasSubstr("No fence orders the two.")));
}

}  // namespace
}  // namespace sim
