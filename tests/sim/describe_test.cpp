#include <gmock/gmock.h>

#include "sim/gpu/stream.h"

namespace sim {
namespace {

TEST(DescribedCommands, HaveTheDriversNames) {
    const std::pair<std::vector<u32>, std::string> cases[] = {
        {{0x05000000}, "CmdBatchEnd"},
        {{0x14800002, 0x260C, 0x12000, 0}, "CmdRegisterLoad            R1.high = [0x12000]"},
        {{0x15000001, 0x235C, 0x241C}, "CmdRegisterCopy            PredicateResult1 = Timestamp.high"},
        {{0x10000002, 0x100, 0, 0}, "CmdMemoryWrite             [0x100] = 0x0"},
        {{0x0D000003, 0x08008001, 0x08008400, 0x10100000, 0x58001433},
         "CmdAluProgram              A = R1; B = R0; Accumulator = A - B; R5 = ~Carry"},
        {{0x060000C2}, "CmdPredicate               WhenDifferent"},
        {{0x7A000004, 0x0010C003, 0x12000, 0, 0, 0},
         "CmdPipeFlush               DepthFlush, WriteTimestamp, Stall, address 0x12000; other bits: dword 1 "
         "0x2"},
        {{0x78300000, 0x08000160}, "CmdStageDataVS             Entries 0x160, Start 4"},
        {{0x7B000105, 0, 12, 0, 1, 0, ~1u},
         "CmdDrawPrimitive           Predicated, vertexCount 12, instanceCount 1, baseVertex -2"},
        {{0x78040001, 0x3F000000, 1}, "CmdClearParameters         depth 0.5, isValid 1"},
        {{0x784E0002, 0x01000008, 0, 0}, "CmdDepthStencil            TestsStencil, Front.pass 2"},
        {{0x78080007, 0x2000, 0, 0, 0, 0x0400400C, 0x1000, 1, 48},
         "CmdVertexBuffers           buffer[0] {IsNull}, "
         "buffer[1] {Stride 12, ChangesAddress, Slot 1, address 0x100001000, size 48}"},
        {{0x78090001, 0x02000010, 0x11230000},
         "CmdVertexElements          element[0] {Offset 16, IsValid, Components {1, 1, 2, 3}}"},
        {{0x78550003, 0xFFFFFF03, 0, 0, 0}, "CmdVertexFetchPacking      Components {3, 0, 0xF (6 times)}"},
        {{0x791C0007, 0, 0, 0, 0, 0x05, 0x04030201, 0x62, 0x880000},
         "CmdSamplePattern           Of1 {0x88}, Of4 {0x62}, Of8 {1, 2, 3, 4, 5}"},
        {{0x78150009, 0x20000, 0, 0, 0, 0x4000, 0, 0, 0, 0, 0},
         "CmdConstantsVS             registers {0, 2}, addresses {0, 0x4000}"},
    };
    for (const auto& [dwords, text] : cases)
        EXPECT_EQ(Describe({FindCommand(dwords[0]), 0x10040, dwords}), "000000010040  " + text);
}

}  // namespace
}  // namespace sim
