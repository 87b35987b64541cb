#include "gpu/commands.h"

#include <gmock/gmock.h>

#include <vector>

namespace BRIVO {
namespace {

constexpr u64 HighAddress = 0x0000'8000'0000'1003;  // bit 47 is set; the low two bits are no address

template <class Command>
std::vector<u32> Words(const Command& command) {
    std::vector<u32> words(sizeof command / 4);
    std::memcpy(words.data(), &command, sizeof command);
    return words;
}

TEST(Commands, AreTheWordsThatTheGpuExpects) {
    using Words32 = std::vector<u32>;
    const std::pair<Words32, Words32> cases[] = {
        {Words(CmdBatchEnd{}), {0x05000000}},
        {Words(CmdBatchJump{.target = HighAddress}), {0x18800101, 0x1000, 0x8000}},
        {Words(CmdRegisterWrite{.offset = 0x7034, .value = 5}), {0x11000001, 0x7034, 5}},
        {Words(CmdRegisterStore{.offset = 0x2358, .destination = HighAddress}),
         {0x12000002, 0x2358, 0x1000, 0xFFFF8000}},
        {Words(CmdMemoryWrite{.destination = HighAddress, .value = 7}), {0x10000002, 0x1000, 0x8000, 7, 0}},
        {Words(CmdMemoryWriteQword{.destination = 0x10, .value = 0x1'0000'0002}),
         {0x10200003, 0x10, 0, 2, 1}},
        {Words(CmdMemoryCopy{.destination = HighAddress, .source = 8}),
         {0x17000003, 0x1000, 0xFFFF8000, 8, 0}},
        {Words(CmdMemoryAtomic{.destination = HighAddress}),
         {0x17870509, 0x1000, 0x8000, 0, 0, 0, 0, 0, 0, 0, 0}},
        {Words(CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush | CmdPipeFlush::WriteData,
                            .address = HighAddress,
                            .data = 0x1'0000'0002}),
         {0x7A000004, 0x00105021, 0x1000, 0xFFFF8000, 2, 1}},
        {Words(CmdPipeFlush{.flags = CmdPipeFlush::ReadInvalidate}), {0x7A000004, 0xC0C, 0, 0, 0, 0}},
        {Words(CmdPipelineSelect{CmdPipelineSelect::Compute}), {0x69041312}},
        {Words(CmdStageConstants{CmdStageConstants::Header(Stage::Domain)}),
         {0x781A0009, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
        {Words(CmdBindingTable{CmdBindingTable::Header(Stage::Pixel), 64}), {0x782A0000, 64}},
        {Words(CmdPushConstantSpace{CmdPushConstantSpace::Header(Stage::Geometry), 1}), {0x79150000, 1}},
    };
    for (const auto& [words, expected] : cases) EXPECT_EQ(words, expected);

    using Alu = CmdAluProgram;
    EXPECT_EQ(Alu::Instruction(Alu::Load, Alu::SourceA, 1), 0x08008001u);
    EXPECT_EQ(Alu::Instruction(Alu::Load, Alu::SourceB, 0), 0x08008400u);
    EXPECT_EQ(Alu::Instruction(Alu::Store, 2, Alu::Accumulator), 0x18000831u);
}

}  // namespace
}  // namespace BRIVO
