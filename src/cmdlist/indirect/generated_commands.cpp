#include "cmdlist/indirect/generated_commands.h"

#include "cmdlist/compute_bindings.h"
#include "cmdlist/draw/stage_bindings.h"
#include "cmdlist/indirect/constant_tables.h"
#include "cmdlist/indirect/generation_parameters.h"
#include "cmdlist/indirect/second_level_batch.h"
#include "pipeline/graphics_pipeline_state.h"
#include "pipeline/patch_shaders.h"

namespace BRIVO {

namespace {

using PatchKernel = CommandSignature::PatchKernel;

// Two changes of the pipeline, the patch kernel's dispatch and the flushes after it.
constexpr u32 MaxGenerationBytes = 1024;

// Where the root arguments of the generated commands come from and where they go.
struct RootTables {
    u64 inherited;
    u64 generated;
};

// Each slot begins with a batch end until the kernel has written it. Another batch end follows the last slot.
u64 ReserveGeneratedCommandSlots(ChunkArena& memory, u32 slotBytes, u32 count) {
    constexpr u64 Prefetched = 4096;  // the GPU reads ahead past the end
    const u64 end = u64{slotBytes} * count;
    memory.MakeRoom(end + sizeof(CmdBatchEnd) + Prefetched);
    const CommandSpace slots = memory.Reserve(end + sizeof(CmdBatchEnd));
    std::memset(slots.cpu, 0, end);
    for (u64 offset = 0; offset <= end; offset += slotBytes) ::new (slots.cpu + offset) CmdBatchEnd;
    return slots.gpuAddress;
}

void FillGenerationConstants(u8* constants, const InternalKernel& kernel, const IndirectCall& call, u64 slots,
                             RootTables tables, RunTimeParameters parameters) {
    const auto bind = [&](u32 parameter, u64 address) {
        base::Store<u64>(constants, kernel.OffsetOf(parameter), base::CanonicalAddress(address));
    };
    bind(PatchParameter::Arguments, call.arguments.address);
    bind(PatchParameter::Count, call.count.address);
    bind(PatchParameter::InheritedRootTable, tables.inherited);
    bind(PatchParameter::Commands, slots);
    bind(PatchParameter::RootTables, tables.generated);

    parameters.g_UseCountBuffer = static_cast<bool>(call.count);
    parameters.g_FirstCommand = call.firstCommand;
    parameters.g_MaxCommandCount = call.maximumCount;
    // The kernel writes a batch end after the last command: if the list runs again with a smaller count, the
    // slots beyond that still hold commands.
    parameters.g_OmitBBE = false;
    base::Store<RunTimeParameters>(constants, kernel.OffsetOf(PatchParameter::RunTime), parameters);
}

// Has `emit` write the commands that run patch kernels into the selected buffer. After them the GPU is in
// `mode` again and can read what the kernels have written.
template <class Emit>
void EmitGenerationBracket(CommandList& list, const PipelineSelectRecord& mode, const Emit& emit) {
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    buffer.MakeRoom(MaxGenerationBytes);  // so that no failure leaves the wrong pipeline selected
    EmitSaveComputeInvocations(buffer);
    list.state.selection.SelectPipeline(ComputeMode, buffer, list.device.switches);
    emit(buffer);
    list.state.selection.SelectPipeline(mode, buffer, list.device.switches);
    EmitRestoreComputeInvocations(buffer);
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall | CmdPipeFlush::DataFlush};
}

void RecordCommandGeneration(CommandList& list, const IndirectCall& call, const InternalKernel& kernel,
                             const CommandSpace& constants, const PipelineSelectRecord& mode) {
    const auto dispatch = [&](CommandBuffer& buffer) {
        const u64 groups = base::DivideUp(u64{call.maximumCount}, u64{PatchThreadsOfGroup});
        kernel.EmitDispatch(buffer, list.device.switches, constants, static_cast<u32>(groups));
    };
    SecondLevelBatch* batch = list.secondLevelBatch.get();
    if (batch == nullptr) [[likely]]
        return EmitGenerationBracket(list, mode, dispatch);

    dispatch(batch->UpdateIndirectBatch(call));
    if (!batch->IsCalled())
        EmitGenerationBracket(list, mode, [&](CommandBuffer& buffer) { batch->EmitCall(buffer); });
}

// Records the dispatch of the patch kernel, and returns the address that it will write the commands to.
u64 RecordIndirectExecution(CommandList& list, const IndirectCall& call, CommandSignature::Variant variant,
                            const PipelineSelectRecord& mode, RootTables tables,
                            const RunTimeParameters& parameters) {
    const auto& [kernel, slotBytes] = call.signature.KernelOf(variant);
    list.state.residency.Include(call.signature.DescriptorMemory());
    list.state.residency.Include(*kernel.code.block);

    const u64 slots =
        ReserveGeneratedCommandSlots(list.memory.generatedCommands, slotBytes, call.maximumCount);
    const CommandSpace constants = kernel.ReserveConstants(list.memory.constants);
    FillGenerationConstants(constants.cpu, kernel, call, slots, tables, parameters);
    list.state.dirty.Set(Dirty::ComputeStateLost);
    RecordCommandGeneration(list, call, kernel, constants, mode);
    return slots;
}

void EmitGeneratedCommandCall(CommandList& list, u64 slots) {
    new (list.GetCurrentCommandBuffer()) CmdBatchJump{CmdBatchJump::Call, slots};
}

// Throws E_INVALIDARG if the root arguments are smaller than the signature's: the kernel would access memory
// beyond them.
void RequireRootArguments(const CommandSignature& signature, u64 bytes) {
    if (signature.hasRootArguments && bytes < signature.rootArgumentSize) throw Exception(E_INVALIDARG);
}

void NoteChangedState(RecordingState& state, const CommandSignature& signature) {
    if (signature.hasRootArguments) state.dirty.Set(Dirty::PushConstants);
    if (signature.hasIndexBufferView) state.dirty.Set(Dirty::IndexBuffer);
    if (signature.vertexBufferSlots != 0) state.dirty.Set(Dirty::VertexBuffers);
    state.draws.input.changedSlots |= signature.vertexBufferSlots;
}

void CallGeneratedDraws(CommandList& list, const IndirectCall& call, CommandSignature::Variant variant,
                        u64 rootArguments, const RunTimeParameters& parameters) {
    const DrawState& draws = list.state.draws;
    const u64 slots = RecordIndirectExecution(list, call, variant, draws.pipeline->mode,
                                              {draws.bindings.rootArguments, rootArguments}, parameters);
    // The kernel may have changed surface states that the GPU has cached.
    if (call.signature.hasRootArguments && ReadsThroughBindingTables(*draws.pipeline))
        new (list.GetCurrentCommandBuffer()) CmdPipeFlush{.flags = CmdPipeFlush::StateInvalidate};
    EmitGeneratedCommandCall(list, slots);
    NoteChangedState(list.state, call.signature);
}

void RecordDrawsWithPushedArguments(CommandList& list, const IndirectCall& call) {
    const u64 bytes = u64{call.signature.rootArgumentSize} * call.maximumCount;
    const u64 rootArguments = list.memory.pushConstants.Reserve(bytes, RegisterBytes).gpuAddress;
    const bool hasTwoStages =
        list.state.draws.pipeline->stages == (StageBit(Stage::Vertex) | StageBit(Stage::Pixel));
    CallGeneratedDraws(list, call,
                       hasTwoStages ? CommandSignature::VertexAndPixel : CommandSignature::General,
                       rootArguments, DescribeGeneratedDraws(list, call.signature, rootArguments));
}

void RecordDrawsWithTables(CommandList& list, const IndirectCall& call) {
    // Refuses a call that would be too long in one piece, before its parts use up all memory.
    const u64 slotBytes = call.signature.KernelOf(CommandSignature::General).templateSize;
    if (slotBytes * call.maximumCount > LargestAllocation) throw Exception(E_OUTOFMEMORY);

    for (u32 first = 0; first < call.maximumCount; first += MaxCommandsWithTables) {
        const IndirectCall part = call.Part(first, MaxCommandsWithTables);
        const GeneratedTables tables = BuildGeneratedTables(list, part);
        RunTimeParameters parameters = DescribeGeneratedDraws(list, call.signature, tables.rootArguments);
        parameters.g_ConstantTables = tables.rows;
        CallGeneratedDraws(list, part, CommandSignature::General, tables.rootArguments, parameters);
    }
}

}  // namespace

void RecordGeneratedDraws(CommandList& list, const IndirectCall& call) {
    if (!call.signature.hasRootArguments)
        return CallGeneratedDraws(list, call, CommandSignature::General, 0, {});
    RequireRootArguments(call.signature, list.state.ArgumentsOf(PipelineKind::Graphics).Values().size());
    if (ReadsThroughBindingTables(*list.state.draws.pipeline)) return RecordDrawsWithTables(list, call);
    RecordDrawsWithPushedArguments(list, call);
}

void RecordGeneratedDispatches(CommandList& list, const IndirectCall& call,
                               const ComputePipelineState& pipeline) {
    const bool hasOwnLayout = pipeline.compiled.bindings != nullptr;
    const ComputeKernel kernel =
        hasOwnLayout ? BuildComputeBindings(list, pipeline, ArgumentPlaces::Appended) : pipeline.kernel;
    const u32 inherited = hasOwnLayout
                              ? kernel.walker.Get(CmdComputeWalker::IndirectData)
                              : CmdComputeWalker::IndirectData.Decode(list.state.dispatches.indirectData);
    const u32 constantBytes = kernel.walker.Get(CmdComputeWalker::IndirectDataSize);
    RequireRootArguments(call.signature, hasOwnLayout
                                             ? list.state.ArgumentsOf(PipelineKind::Compute).Values().size()
                                             : constantBytes);

    // Walkers hold offsets from the window's base; the patch kernel needs whole addresses.
    const u64 window = WindowOf(list.device.memory, MemoryKind::Constants).base;
    const u64 constants =
        list.memory.constants.Reserve(u64{constantBytes} * call.maximumCount, 64).gpuAddress;
    RunTimeParameters parameters = DescribeGeneratedDispatches(kernel.walker, constants);
    parameters.g_HasArgumentPlaces = hasOwnLayout;
    const u64 slots = RecordIndirectExecution(
        list, call, pipeline.swapsGroupCounts ? CommandSignature::SwappedDispatch : CommandSignature::General,
        pipeline.mode, {window + inherited, window + constants}, parameters);

    [[maybe_unused]] const u32 number = LoadComputeKernel(list, kernel, pipeline.mode);
    assert(number == 0 && "generated walkers start the first kernel");
    EmitGeneratedCommandCall(list, slots);
}

}  // namespace BRIVO
