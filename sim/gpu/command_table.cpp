#include "sim/gpu/command_table.h"

#include <array>
#include <stdexcept>

#include "sim/gpu/gpu.h"

namespace sim {

namespace {

constexpr CommandKind::Handler State = &Gpu::KeepState;

constexpr CommandKind Kinds[] = {
    // The command streamer
    {"CmdNoOperation", 0x00000000, 0x007FFFFF, 0, nullptr},
    {"CmdSetPredicate", 0x00800000, 0x3, 0, &Gpu::SetPredicate},
    {"CmdBatchEnd", 0x05000000, 0, 0, nullptr},
    {"CmdPredicate", 0x06000000, 0xDB, 0, &Gpu::ComputePredicate},
    {"CmdApplicationId", 0x07000000, 0x7F, 0, nullptr},
    {"CmdAluProgram", 0x0D000000, 0xFF, 8, &Gpu::RunAluProgram},
    {"CmdMemoryWrite", 0x10000000, 0x2003FF, 10, &Gpu::WriteMemory},
    {"CmdRegisterWrite", 0x11000000, 0xFF, 8, &Gpu::WriteRegisters},
    {"CmdRegisterStore", 0x12000002, 0, 8, &Gpu::StoreRegister},
    {"CmdRegisterLoad", 0x14800002, 0x200000, 8, &Gpu::LoadRegister},
    {"CmdRegisterCopy", 0x15000001, 0, 8, &Gpu::CopyRegister},
    {"CmdMemoryCopy", 0x17000003, 0, 8, &Gpu::CopyMemory},
    {"CmdMemoryAtomic", 0x17800009, 0x3FFF00, 8, &Gpu::RunAtomic},
    {"CmdBatchJump", 0x18800101, 0x400000, 8, nullptr},

    // Both pipelines
    {"CmdStateBases", 0x61010000, 0x1F, 8, &Gpu::SetBases},
    {"CmdSystemRoutine", 0x61020001, 0, 8, State},
    {"CmdContextSaveBase", 0x61040001, 0, 8, State},
    {"CmdPipelineSelect", 0x69040010, 0xFF23, 0, &Gpu::SelectPipeline},
    {"CmdVertexFetchStatistics", 0x680B0000, 0x1, 0, &Gpu::SwitchStatistics},
    {"CmdPipeFlush", 0x7A000004, 0, 8, &Gpu::Flush},

    // Compute
    {"CmdComputeFrontEnd", 0x70000007, 0, 8, &Gpu::KeepFrontEnd},
    {"CmdComputeStateFlush", 0x70040000, 0, 8, nullptr},
    {"CmdKernelDescriptorLoad", 0x70020002, 0, 8, State},
    {"CmdComputeWalker", 0x7105000D, 0x500, 8, &Gpu::RunWalker},

    // 3D
    {"CmdClearParameters", 0x78040001, 0, 8, State},
    {"CmdDepthBuffer", 0x78050006, 0, 8, State},
    {"CmdStencilBuffer", 0x78060003, 0, 8, State},
    {"CmdHierDepthBuffer", 0x78070003, 0, 8, State},
    {"CmdVertexBuffers", 0x78080000, 0xFF, 8, &Gpu::KeepVertexBuffers},
    {"CmdVertexElements", 0x78090000, 0xFF, 8, State},
    {"CmdIndexBuffer", 0x780A0003, 0, 8, State},
    {"CmdVertexFetch", 0x780C0200, 0x100, 8, State},
    {"CmdMultisample", 0x780D0000, 0, 8, State},
    {"CmdColorCalculatorPointer", 0x780E0000, 0, 8, State},
    {"CmdScissorStatePointer", 0x780F0000, 0, 8, State},
    {"CmdVertexShader", 0x78100007, 0, 8, State},
    {"CmdGeometryShader", 0x78110008, 0, 8, State},
    {"CmdClip", 0x78120002, 0, 8, State},
    {"CmdTriangleSetup", 0x78130002, 0, 8, State},
    {"CmdPixelWindow", 0x78140000, 0, 8, State},
    {"CmdConstantsVS", 0x78150009, 0x7F00, 8, State},
    {"CmdConstantsGS", 0x78160009, 0x7F00, 8, State},
    {"CmdConstantsPS", 0x78170009, 0x7F00, 8, State},
    {"CmdSampleMask", 0x78180000, 0, 8, State},
    {"CmdConstantsHS", 0x78190009, 0x7F00, 8, State},
    {"CmdConstantsDS", 0x781A0009, 0x7F00, 8, State},
    {"CmdHullShader", 0x781B0007, 0, 8, State},
    {"CmdTessellator", 0x781C0002, 0, 8, State},
    {"CmdDomainShader", 0x781D0009, 0, 8, State},
    {"CmdStreamOut", 0x781E0003, 0, 8, State},
    {"CmdAttributeSetup", 0x781F0004, 0, 8, State},
    {"CmdPixelShader", 0x7820000A, 0, 8, State},
    {"CmdClipViewportPointer", 0x78210000, 0, 8, State},
    {"CmdDepthRangePointer", 0x78230000, 0, 8, State},
    {"CmdBlendStatePointer", 0x78240000, 0, 8, State},
    {"CmdBindingTableVS", 0x78260000, 0, 8, State},
    {"CmdBindingTableHS", 0x78270000, 0, 8, State},
    {"CmdBindingTableDS", 0x78280000, 0, 8, State},
    {"CmdBindingTableGS", 0x78290000, 0, 8, State},
    {"CmdBindingTablePS", 0x782A0000, 0, 8, State},
    {"CmdStageDataVS", 0x78300000, 0, 8, State},
    {"CmdStageDataHS", 0x78310000, 0, 8, State},
    {"CmdStageDataDS", 0x78320000, 0, 8, State},
    {"CmdStageDataGS", 0x78330000, 0, 8, State},
    {"CmdVertexFetchInstancing", 0x78490001, 0, 8, &Gpu::KeepInstancing},
    {"CmdVertexFetchSystemValues", 0x784A0000, 0, 8, State},
    {"CmdTopology", 0x784B0000, 0, 8, State},
    {"Cmd784C", 0x784C0000, 0, 8, State},
    {"CmdPixelBlend", 0x784D0000, 0, 8, State},
    {"CmdDepthStencil", 0x784E0002, 0, 8, State},
    {"CmdPixelShaderExtra", 0x784F0000, 0, 8, State},
    {"CmdRaster", 0x78500003, 0, 8, State},
    {"CmdAttributeSwizzle", 0x78510009, 0, 8, State},
    {"CmdHierDepthOperation", 0x78520003, 0, 8, &Gpu::RunDepthOperation},
    {"CmdVertexFetchPacking", 0x78550003, 0, 8, State},
    {"CmdDrawingRectangle", 0x79000002, 0, 8, State},
    {"CmdLineParameters", 0x790A0001, 0, 8, State},
    {"CmdPushConstantSpaceVS", 0x79120000, 0, 8, State},
    {"CmdPushConstantSpaceHS", 0x79130000, 0, 8, State},
    {"CmdPushConstantSpaceDS", 0x79140000, 0, 8, State},
    {"CmdPushConstantSpaceGS", 0x79150000, 0, 8, State},
    {"CmdPushConstantSpacePS", 0x79160000, 0, 8, State},
    {"CmdStreamOutDecls", 0x79170000, 0x1FF, 9, State},
    {"CmdStreamOutBuffer", 0x79180006, 0, 8, &Gpu::KeepStreamOutBuffer},
    {"CmdSamplePattern", 0x791C0007, 0, 8, State},
    {"CmdDrawPrimitive", 0x7B000005, 0x500, 8, &Gpu::DrawPrimitive},
};
static_assert(std::size(Kinds) <= MaximumCommandKinds);

// Maps the upper half of a header to the first kind that has it: its number, counted from 1, or 0 for none.
// Other kinds with the same upper half follow it in the table.
std::array<u8, 0x10000> NumberKinds() {
    std::array<u8, 0x10000> numbers{};
    for (std::size_t i = std::size(Kinds); i-- > 0;) {
        const u32 varying = Kinds[i].varying >> 16;
        u32 bits = varying;  // every subset of the varying bits
        do {
            numbers[(Kinds[i].header >> 16 & ~varying) | bits] = static_cast<u8>(i + 1);
            bits = (bits - 1) & varying;
        } while (bits != varying);
    }
    return numbers;
}

}  // namespace

const CommandKind* FindCommand(u32 header) {
    static const std::array<u8, 0x10000> numbers = NumberKinds();
    const u32 number = numbers[header >> 16];
    if (number == 0) return nullptr;
    for (const CommandKind* kind = &Kinds[number - 1];
         kind != std::end(Kinds) && kind->header >> 16 == Kinds[number - 1].header >> 16; ++kind) {
        if ((header & ~kind->varying) == kind->header) return kind;
    }
    return nullptr;
}

u32 IndexOf(const CommandKind& kind) {
    return static_cast<u32>(&kind - Kinds);
}

u32 IndexOf(std::string_view name) {
    for (const CommandKind& kind : Kinds) {
        if (kind.name == name) return IndexOf(kind);
    }
    throw std::invalid_argument("Unknown command " + std::string(name) + ".");
}

}  // namespace sim
