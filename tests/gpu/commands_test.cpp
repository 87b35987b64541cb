#include "gpu/commands/bases.h"
#include "gpu/commands/compute.h"
#include "gpu/commands/graphics.h"
#include "gpu/commands/streamer.h"

#include <gmock/gmock.h>

#include <vector>

#include "sim/gpu/field_names.h"

namespace BRIVO {
namespace {

constexpr u64 HighAddress = 0x0000'8000'0000'1003;  // bit 47 is set; the low two bits are no address

template <class Command>
std::vector<u32> Words(const Command& command) {
    std::vector<u32> words(sizeof command / 4);
    std::memcpy(words.data(), &command, sizeof command);
    return words;
}

template <class Record, class AnyField>
Record With(AnyField field, u64 value) {
    Record record;
    record.Put(field, value);
    return record;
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
        {Words(CmdConstants{CmdConstants::Header(Stage::Domain)}),
         {0x781A0009, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
        {Words(CmdBindingTable{CmdBindingTable::Header(Stage::Pixel), 64}), {0x782A0000, 64}},
        {Words(CmdPushConstantSpace{CmdPushConstantSpace::Header(Stage::Geometry), 1}), {0x79150000, 1}},
        {Words(CmdComputeFrontEnd::Minimal()), {0x70000007, 0, 0, 0x100, 0, 0, 0, 0, 0}},
        {Words(With<CmdContextSaveBase>(CmdContextSaveBase::Address, HighAddress)),
         {0x61040001, 0x1000, 0x8000}},
        {Words(With<CmdStencilBuffer>(CmdStencilBuffer::Address, HighAddress)),
         {0x78060003, 0, 0x1003, 0xFFFF8000, 0}},
        {Words(With<CmdStencilBuffer>(CmdStencilBuffer::Pitch, ~0u)), {0x78060003, 0x1FFFF, 0, 0, 0}},
        {Words(With<CmdScissorStatePointer>(CmdScissorStatePointer::State, ~0u)), {0x780F0000, 0xFFFFFFE0}},
        {Words(With<CmdClipViewportPointer>(CmdClipViewportPointer::State, ~0u)), {0x78210000, 0xFFFFFFC0}},
        {Words(With<CmdDepthRangePointer>(CmdDepthRangePointer::State, ~0u)), {0x78230000, 0xFFFFFFE0}},
        {Words(With<CmdBlendStatePointer>(CmdBlendStatePointer::State, ~0u)), {0x78240000, 0xFFFFFFC0}},
        {Words(With<CmdDrawingRectangle>(CmdDrawingRectangle::Bottom, 0x3FFF)),
         {0x79000002, 0, 0x3FFF0000, 0}},
        {Words(CmdSamplePattern::Centered()),
         {0x791C0007, 0x88888888, 0x88888888, 0x88888888, 0x88888888, 0x88888888, 0x88888888, 0x88888888,
          0x00888888}},
        {Words(CmdLineParameters{}), {0x790A0001, 0x54549292, 0x35359292}},
    };
    for (const auto& [words, expected] : cases) EXPECT_EQ(words, expected);

    using Alu = CmdAluProgram;
    EXPECT_EQ(Alu::Instruction(Alu::Load, Alu::SourceA, 1), 0x08008001u);
    EXPECT_EQ(Alu::Instruction(Alu::Load, Alu::SourceB, 0), 0x08008400u);
    EXPECT_EQ(Alu::Instruction(Alu::Store, 2, Alu::Accumulator), 0x18000831u);
}

// Other tests rely on these comparisons, so they must not miss a bit.
TEST(Commands, DifferByTheNamesOfTheirFields) {
    const CmdDepthBuffer expected = CmdDepthBuffer::Null();
    CmdDepthBuffer depth = expected;
    EXPECT_EQ(sim::Differences<CmdDepthBuffer>(depth.dwords, expected.dwords), "");
    depth.Set(CmdDepthBuffer::Format, 5);
    depth.Set(CmdDepthBuffer::Address, 0x1'0000'0000);
    depth.dwords[6] = 2;
    EXPECT_EQ(sim::Differences<CmdDepthBuffer>(depth.dwords, expected.dwords),
              "Format is 0x5, not 0x1; Address is 0x100000000, not 0x0; dword 6 is 0x2, not 0x0");

    for (u32 bit = 0; bit < 8 * sizeof depth; ++bit) {
        depth = expected;
        depth.dwords[bit / 32] ^= 1u << bit % 32;
        EXPECT_NE(sim::Differences<CmdDepthBuffer>(depth.dwords, expected.dwords), "") << bit;
    }
}

}  // namespace
}  // namespace BRIVO
