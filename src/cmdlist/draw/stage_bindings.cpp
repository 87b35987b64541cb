#include "cmdlist/draw/stage_bindings.h"

#include "cmdlist/draw/push_constant_space.h"
#include "core/adapter.h"
#include "descriptors/view_parts.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

u64 PushAddress(u64 address) {
    return base::CanonicalAddress(address) & ~u64{RegisterBytes - 1};
}

void Push(CmdConstants& command, PushedBuffer buffer, u64 address, u64 registers) {
    command.registers[buffer] = static_cast<u16>(registers);
    command.addresses[buffer] = PushAddress(address);
}

// Does nothing while the application has set no address.
void PushRootView(CmdConstants& command, PushedBuffer buffer, const StageConstants::RootBuffer& view,
                  std::span<const u8> arguments) {
    if (view.registers == 0 || view.rootOffset + sizeof(u64) > arguments.size()) return;
    const u64 address = base::Load<u64>(arguments.data(), view.rootOffset);
    if (address != 0) Push(command, buffer, address + view.offset, view.registers);
}

using BindingTables = std::array<u32, std::size(Stages)>;  // by `Stage`; 0 for none

// Points each stage to its table of constants, or to none if it no longer has one. Some GPUs apply a stage's
// new constants only with this command: for them, the pixel stage gets the table of its render targets again.
void EmitGraphicsBindings(CommandList& list, u32 stages, const BindingTables& tables) {
    StageBindings& bindings = list.state.draws.bindings;
    if (!list.device.switches.constantsNeedBindingTableCommand) stages &= bindings.stagesWithTables;
    if (stages == 0) return;
    for (const Stage stage : Stages) {
        const u32 bit = StageBit(stage), table = tables[static_cast<u32>(stage)];
        if ((stages & bit) == 0) continue;
        new (list.streams[BufferKind::Graphics])
            CmdBindingTable{CmdBindingTable::Header(stage),
                            stage == Stage::Pixel ? list.state.draws.targets.bindingTable : table};
        if (table == 0) bindings.stagesWithTables &= ~bit;
    }
}

void FillStageBlock(u8* block, const StageConstants& constants, const RecordingState& state) {
    std::memcpy(block, constants.block.data(), constants.block.size());
    if (constants.heapAddress) base::Store<u64>(block, *constants.heapAddress, ViewHeapAddress(state.heaps));
    if (constants.stencilReference)
        base::Store<u32>(block, *constants.stencilReference, state.draws.stencilReference);
    if (constants.views) {
        const auto [count, indices, zero] = *constants.views;
        base::Store<u32>(block, count, state.draws.views.count);
        base::Store<u32>(block, indices, state.draws.views.indices);
        base::Store<u32>(block, zero, 0);
    }
}

}  // namespace

void UploadRootArguments(CommandList& list) {
    const std::span<const u8> values = list.state.ArgumentsOf(PipelineKind::Graphics).Values();
    u64 address = 0;
    if (!values.empty()) {
        const CommandSpace copy = list.memory.rootArguments.Reserve(values.size(), RegisterBytes);
        CopyArguments(values, copy.cpu);
        address = base::CanonicalAddress(copy.gpuAddress);
    }
    list.state.draws.bindings.rootArguments = address;
}

void PrepareStageConstants(CommandList& list, const GraphicsPipelineState& pipeline) {
    if (pipeline.stagesWithConstants == 0) return;
    for (const Stage stage : Stages) {
        const StageConstants& constants = pipeline.ConstantsOf(stage);
        if (constants.block.empty()) continue;
        const CommandSpace block = list.memory.pushConstants.Reserve(constants.block.size(), RegisterBytes);
        FillStageBlock(block.cpu, constants, list.state);
        list.state.draws.bindings.blocks[static_cast<u32>(stage)] = block.gpuAddress;
    }
}

CmdConstants EncodeStageConstants(CommandList& list, const GraphicsPipelineState& pipeline, Stage stage) {
    const StageBindings& bindings = list.state.draws.bindings;
    const StageConstants& constants = pipeline.ConstantsOf(stage);
    const std::span<const u8> arguments = list.state.ArgumentsOf(PipelineKind::Graphics).Values();

    CmdConstants command{CmdConstants::Header(stage) | bindings.cacheControl};
    Push(command, RootBuffer, bindings.rootArguments, arguments.size() / RegisterBytes);
    if (!constants.block.empty())
        Push(command, StageBuffer, bindings.blocks[static_cast<u32>(stage)],
             constants.block.size() / RegisterBytes);
    PushRootView(command, ViewBuffer, constants.buffer3, arguments);
    PushRootView(command, StageBuffer, constants.buffer2, arguments);

    if (stage == Stage::Pixel && pipeline.needsDummyPixelConstant && base::Load<u64>(command.registers) == 0)
        Push(command, ViewBuffer, list.device.PostSyncAddress(), 1);
    return command;
}

ConstantTable BuildConstantTable(StateHeap& heap, const CmdConstants& command) {
    const CommandSpace table = heap.ReserveBindingTable(ConstantTableEntries);
    const auto add = [&](PushedBuffer buffer) {
        const CommandSpace state = heap.Reserve();
        ::new (state.cpu) SurfaceStateDescriptor(DescribeRawBuffer(
            base::Load<u64>(&command.addresses[buffer]), command.registers[buffer] * RegisterBytes));
        base::Store<u32>(table.cpu, (buffer - RootBuffer) * sizeof(u32), state.offset);
        return state.gpuAddress;
    };
    add(RootBuffer);
    return {CmdBindingTable::Table.Encode(table.offset), add(StageBuffer)};
}

// Also writes an empty command for each stage that the pipeline state lacks, if the GPU may still have
// constants for it.
void EmitPushConstants(CommandList& list, const GraphicsPipelineState& pipeline) {
    StageBindings& bindings = list.state.draws.bindings;
    const u32 stages = pipeline.stages | bindings.stagesWithGpuConstants;
    bindings.stagesWithGpuConstants = stages;
    bindings.cacheControl = CmdConstants::CacheControl.Encode(
        list.device.adapter.layoutModule.Caches()[MemoryUsage::ConstantBuffer]);
    BindingTables tables{};
    for (const Stage stage : Stages) {
        if ((stages & StageBit(stage)) == 0) continue;
        const CmdConstants empty{CmdConstants::Header(stage)};
        CmdConstants command = pipeline.Has(stage) ? EncodeStageConstants(list, pipeline, stage) : empty;
        if (pipeline.ConstantsOf(stage).readsThroughBindingTable) {
            tables[static_cast<u32>(stage)] =
                BuildConstantTable(list.memory.surfaceStates, std::exchange(command, empty)).pointer;
            bindings.stagesWithTables |= StageBit(stage);
        }
        if (stage == Stage::Pixel && pipeline.Has(stage) && list.device.switches.renewsPixelPushConstants)
            RenewPixelPushConstants(list);
        new (list.streams[BufferKind::Graphics]) CmdConstants(command);
    }
    EmitGraphicsBindings(list, stages, tables);
    bindings.stagesWithGpuConstants = pipeline.stages;
}

}  // namespace BRIVO
