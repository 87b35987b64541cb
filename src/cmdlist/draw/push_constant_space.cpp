#include "cmdlist/draw/push_constant_space.h"

#include <bit>

#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

using Shares = std::array<u32, std::size(Stages)>;  // by `Stage`, as the commands hold them

Shares PatchPushConstantAlloc(u32 stages, const HardwareSwitches& switches) {
    constexpr Stage Order[] = {Stage::Pixel, Stage::Vertex, Stage::Geometry, Stage::Hull, Stage::Domain};
    constexpr u8 Sizes[][std::size(Stages)] = {{},          {32},         {16, 16},
                                               {12, 12, 8}, {8, 8, 8, 8}, {6, 8, 6, 6, 6}};
    constexpr u32 UnusableStart = 4;

    Shares shares{};
    const u8* size = Sizes[std::popcount(stages)];
    u32 start = switches.shiftsFirstPushConstants ? UnusableStart : 0, end = 0;
    for (const Stage stage : Order) {
        if ((stages & StageBit(stage)) == 0) continue;
        end += *size++;
        shares[static_cast<u32>(stage)] =
            CmdPushConstantSpace::Start.Encode(start) | CmdPushConstantSpace::Size.Encode(end - start);
        start = end;
    }
    return shares;
}

void EmitPushConstantAllocSlots(CommandBuffer& buffer, const Shares& shares) {
    for (const Stage stage : Stages)
        new (buffer)
            CmdPushConstantSpace{CmdPushConstantSpace::Header(stage), shares[static_cast<u32>(stage)]};
}

}  // namespace

void AllocatePushConstants(CommandList& list, u32 stages) {
    StageBindings& bindings = list.state.draws.bindings;
    stages |= bindings.stagesWithSpace | StageBit(Stage::Vertex) | StageBit(Stage::Pixel);
    const Shares shares = PatchPushConstantAlloc(stages, list.device.switches);
    EmitPushConstantAllocSlots(list.streams[BufferKind::Graphics], shares);
    bindings.stagesWithSpace = stages;
    bindings.pixelSpace = shares[static_cast<u32>(Stage::Pixel)];
}

void RenewPixelPushConstants(CommandList& list) {
    constexpr u32 MaxCommands = 50;
    StageBindings& bindings = list.state.draws.bindings;
    if (++bindings.pixelCommands < MaxCommands) return;
    new (list.streams[BufferKind::Graphics])
        CmdPushConstantSpace{CmdPushConstantSpace::Header(Stage::Pixel), bindings.pixelSpace};
    bindings.pixelCommands = 0;
}

}  // namespace BRIVO
