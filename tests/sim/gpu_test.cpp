#include "sim/gpu/gpu.h"

#include <gmock/gmock.h>

#include "gpu/commands/compute.h"
#include "gpu/commands/graphics.h"
#include "gpu/commands/streamer.h"

namespace sim {
namespace {

using namespace BRIVO;
using testing::HasSubstr;

// One piece of memory, with commands written from its start on.
class TestMemory final : public GpuMemory {
  public:
    static constexpr u64 Base = 0x10000;

    Run Reach(u64 address) override {
        if (address < Base || address >= Base + sizeof bytes_) throw GpuFault("outside");
        return {bytes_ + (address - Base), Base + sizeof bytes_ - address};
    }
    template <class... Commands>
    TestMemory& Put(const Commands&... commands) {
        ((Write(position, &commands, sizeof commands), position += sizeof commands), ...);
        return *this;
    }
    u64 position = Base;

  private:
    alignas(8) u8 bytes_[0x4000]{};
};

class GpuTest : public testing::Test {
  protected:
    void Run(u64 length = 0) { gpu.Run(context, TestMemory::Base, length); }
    // Places for results, and for streams that are called or jumped to.
    static constexpr u64 Data = TestMemory::Base + 0x2000;
    static constexpr u64 Elsewhere = TestMemory::Base + 0x3000;
    TestMemory memory;
    Gpu gpu{memory};
    GpuContext context;
};

TEST_F(GpuTest, CarriesOutMemoryRegisterAndArithmeticCommands) {
    using Alu = CmdAluProgram;
    memory.Store<u64>(Data, 0x1'0000'0005);
    memory.Put(
        CmdRegisterLoad{.offset = Register::General(0), .source = Data},
        CmdRegisterLoad{.offset = Register::General(0) + 4, .source = Data + 4},
        CmdRegisterWrite{.offset = Register::General(1), .value = 3},
        Alu{.instructions = {Alu::Instruction(Alu::Load, Alu::SourceA, 1),
                             Alu::Instruction(Alu::Load, Alu::SourceB, 0), Alu::Instruction(Alu::Subtract),
                             Alu::Instruction(Alu::Store, 2, Alu::Accumulator)}},
        CmdRegisterStore{.offset = Register::General(2), .destination = Data + 8},
        CmdRegisterStore{.offset = Register::General(2) + 4, .destination = Data + 12},
        CmdMemoryCopy{.destination = Data + 16, .source = Data + 8},
        CmdMemoryWrite{.destination = Data + 20, .value = 7}, CmdMemoryAtomic{.destination = Data + 20},
        CmdMemoryWriteQword{.destination = Data + 24, .value = 0x1234'5678'9ABC},
        CmdPipeFlush{.flags = CmdPipeFlush::WriteData, .address = Data + 32, .data = 11}, CmdBatchEnd{});
    Run();
    EXPECT_EQ(memory.Load<u64>(Data + 8), 3 - 0x1'0000'0005ull);
    EXPECT_EQ(memory.Load<u32>(Data + 16), static_cast<u32>(3 - 5));
    EXPECT_EQ(memory.Load<u32>(Data + 20), 8u);
    EXPECT_EQ(memory.Load<u64>(Data + 24), 0x1234'5678'9ABCu);
    EXPECT_EQ(memory.Load<u64>(Data + 32), 11u);
}

TEST_F(GpuTest, FollowsCallsAndJumps) {
    memory.Put(CmdBatchJump{.header = CmdBatchJump::Call, .target = Elsewhere},
               CmdMemoryWrite{.destination = Data, .value = 1}, CmdBatchJump{.target = Elsewhere + 64});
    memory.position = Elsewhere;
    memory.Put(CmdMemoryAtomic{.destination = Data + 4}, CmdBatchEnd{});
    memory.position = Elsewhere + 64;
    memory.Put(CmdMemoryAtomic{.destination = Data}, CmdBatchEnd{});
    Run();
    EXPECT_EQ(memory.Load<u32>(Data), 2u);
    EXPECT_EQ(memory.Load<u32>(Data + 4), 1u);
}

TEST_F(GpuTest, RefusesAJumpUnderAPredicate) {
    memory.Put(CmdSetPredicate{CmdSetPredicate::On}, CmdBatchJump{.target = Elsewhere});
    EXPECT_THAT([&] { Run(); }, testing::ThrowsMessage<GpuFault>(HasSubstr("must not be predicated")));
}

TEST_F(GpuTest, DrawsCarryTheStateInForceAndObeyThePredicate) {
    const auto predicate = [](u32 value) {
        return CmdRegisterWrite{.offset = Register::PredicateSource0, .value = value};
    };
    const auto blendAt = [](u32 offset) {
        CmdBlendStatePointer pointer;
        pointer.Put(CmdBlendStatePointer::State, offset);
        return pointer;
    };
    const CmdDrawPrimitive draw{.header = CmdDrawPrimitive::Predicated, .vertexCount = 6, .instanceCount = 2};
    const u32 topology[] = {0x784B0000, 4};
    gpu.checksDraws = false;
    memory.Put(topology, blendAt(0x40), draw, blendAt(0x80), predicate(1), CmdPredicate{}, draw, predicate(0),
               CmdPredicate{}, draw, CmdPipeFlush{.flags = 2u << 14, .address = Data}, CmdBatchEnd{});
    Run();
    ASSERT_EQ(gpu.draws.size(), 2u) << "the second is predicated away";
    EXPECT_EQ(gpu.draws[0].state->Find("CmdBlendStatePointer")->Get(CmdBlendStatePointer::State), 0x40u);
    EXPECT_EQ(gpu.draws[1].state->Find("CmdBlendStatePointer")->Get(CmdBlendStatePointer::State), 0x80u);
    EXPECT_EQ(gpu.draws[0].vertexCount, 6u);
    EXPECT_EQ(memory.Load<u64>(Data), 8u) << "four triangles in each draw that ran";
}

TEST_F(GpuTest, DispatchesCarryTheirKernelDescriptor) {
    const u32 bases[19] = {0x61010011, 0, 0, 0, 0, 0, static_cast<u32>(TestMemory::Base | 1)};
    memory.Store<u32>(Data + 32, Data);       // the address of the kernel
    memory.Store<u32>(Data + 32 + 6 * 4, 1);  // the number of its threads
    const u32 offset = static_cast<u32>(Data - TestMemory::Base);
    CmdComputeWalker walker;
    walker.Put(CmdComputeWalker::Kernel, 1);
    walker.Put(CmdComputeWalker::GroupsX, 4);
    walker.Put(CmdComputeWalker::GroupsY, 5);
    walker.Put(CmdComputeWalker::GroupsZ, 6);

    memory.Put(bases, CmdPipelineSelect{CmdPipelineSelect::Compute}, CmdComputeFrontEnd{},
               CmdKernelDescriptorLoad{.length = 64, .start = offset}, walker, CmdBatchEnd{});
    Run();
    ASSERT_EQ(gpu.dispatches.size(), 1u);
    EXPECT_THAT(gpu.dispatches[0].groups, testing::ElementsAre(4, 5, 6));
    EXPECT_EQ(gpu.dispatches[0].descriptor[0], Data);
}

TEST_F(GpuTest, RefusesWhatNoCommandStreamMayHold) {
    const auto fault = [&](auto... commands) {
        TestMemory fresh;
        fresh.Put(commands...);
        GpuContext clean;
        Gpu fast(fresh);
        fast.keepsCommands = false;
        try {
            fast.Run(clean, TestMemory::Base, 24);
        } catch (const GpuFault& what) {
            return std::string(what.what());
        }
        return std::string("none");
    };
    EXPECT_EQ(fault(CmdBatchEnd{}), "none");
    EXPECT_THAT(fault(CmdPipelineSelect{}, u32{0x7FFF0000}),
                HasSubstr("Unknown command 0x7FFF0000 at 0x10004, after CmdPipelineSelect"));
    EXPECT_THAT(fault(u32{0x7B000004}), HasSubstr("Unknown command 0x7B000004")) << "a wrong length";
    EXPECT_THAT(fault(CmdBatchJump{.target = 0x900}), HasSubstr("outside"));
    EXPECT_THAT(fault(CmdMemoryWrite{.destination = 0x900}), HasSubstr("outside"));
    EXPECT_THAT(
        fault(CmdMemoryWrite{.destination = Data}, CmdMemoryWrite{.destination = Data}, CmdBatchEnd{}),
        HasSubstr("The length of the submission does not include CmdMemoryWrite"));
    EXPECT_THAT(fault(CmdPipelineSelect{}, CmdDrawPrimitive{}),
                HasSubstr("does not include CmdDrawPrimitive"));
    EXPECT_THAT(
        fault(CmdPipelineSelect{CmdPipelineSelect::Compute}, CmdBatchJump{.target = TestMemory::Base}),
        HasSubstr("does not end"));
}

}  // namespace
}  // namespace sim
