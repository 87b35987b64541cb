#pragma once

#include "cmdlist/command_list.h"
#include "pipeline/graphics_pipeline_state.h"

// The constants that the stages of a draw read: the root arguments, which all stages share; a block for each
// stage, with values that only the driver knows; and the data of root constant-buffer views. Recorded draws
// keep their root arguments and blocks: every change goes into new memory.

namespace BRIVO {

// Copies the root arguments to GPU memory.
void UploadRootArguments(CommandList& list);
// Writes a new block of constants for each stage that has one.
void PrepareStageConstants(CommandList& list, const GraphicsPipelineState& pipeline);

// Whether a stage reads its constants through a binding table.
inline bool ReadsThroughBindingTables(const GraphicsPipelineState& pipeline) {
    return pipeline.stagesWithConstants != 0 &&
           (pipeline.ConstantsOf(Stage::Hull).readsThroughBindingTable ||
            pipeline.ConstantsOf(Stage::Geometry).readsThroughBindingTable);
}
// The most binding tables for constants that a draw needs, and the entries of each.
inline constexpr u32 ConstantTables = 2, ConstantTableEntries = 2;

// The buffers of `CmdConstants`. The first one is not used.
enum PushedBuffer : u32 { RootBuffer = 1, StageBuffer, ViewBuffer };
CmdConstants EncodeStageConstants(CommandList& list, const GraphicsPipelineState& pipeline, Stage stage);

// A binding table through which a stage reads the first two buffers that `CmdConstants` would push.
struct ConstantTable {
    u32 pointer;           // for a `CmdBindingTable`
    u64 stageBufferState;  // the GPU address of the second buffer's surface state
};
ConstantTable BuildConstantTable(StateHeap& heap, const CmdConstants& command);

// Tells each stage where its constants lie. The state heap must have room for the binding tables.
void EmitPushConstants(CommandList& list, const GraphicsPipelineState& pipeline);

// A short form of EmitPushConstants for when `DrawState::isPlain` is set: there are only a vertex and a pixel
// shader, which read only the root arguments.
[[gnu::always_inline]] inline void PushRootArguments(CommandList& list) {
    const StageBindings& bindings = list.state.draws.bindings;
    const auto registers =
        static_cast<u16>(list.state.ArgumentsOf(PipelineKind::Graphics).Values().size() / RegisterBytes);
    const u32 cacheControl = bindings.cacheControl;
    const u64 address = bindings.rootArguments;
    auto* commands =
        static_cast<CmdConstants*>(list.streams[BufferKind::Graphics].Take(2 * sizeof(CmdConstants)));
    const auto push = [&](Stage stage) {
        ::new (commands++) CmdConstants{
            CmdConstants::Header(stage) | cacheControl, {0, registers, 0, 0}, {0, address, 0, 0}};
    };
    push(Stage::Vertex);
    push(Stage::Pixel);
}

}  // namespace BRIVO
