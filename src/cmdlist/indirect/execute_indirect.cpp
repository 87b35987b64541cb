#include "cmdlist/indirect/execute_indirect.h"

#include "cmdlist/draw/draws.h"
#include "cmdlist/draw/instrumented_shaders.h"
#include "cmdlist/draw/view_instancing.h"
#include "cmdlist/indirect/generated_commands.h"
#include "cmdlist/indirect/second_level_batch.h"
#include "cmdlist/indirect/unrolled_commands.h"
#include "cmdlist/root_argument_entries.h"
#include "core/adapter.h"
#include "pipeline/graphics_pipeline_state.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

// From this many commands on, generating them with a kernel is faster than loading registers.
constexpr u32 MinGenerated = 12;

IndirectCall::Place Resolve(ddi::BufferPlacement placement) {
    const u64 buffer = ObjectFromHandle<Resource>(placement.resource).GpuAddress();
    return {buffer, buffer + placement.offset};
}

bool IsUnrolled(const CommandList& list, const IndirectCall& call) {
    if (!call.signature.isSimple) return false;
    const SecondLevelBatch* batch = list.secondLevelBatch.get();
    if (batch != nullptr && batch->ChoosesPath()) [[unlikely]]
        return batch->PrefersUnrolled(call);
    return !call.count && call.maximumCount < MinGenerated;
}

RootValues RootValuesOf(const IndirectCall& call) {
    return call.signature.isSimple ? RootValues::AsSet : RootValues::ChangedByGpu;
}

// Reports the whole call to the instrumentation tool as one dispatch, whose kernel the tool cannot replace.
void InstrumentIndirectDispatch(CommandList& list, u64 serial) {
    const Instrumentation& tool = list.device.adapter.instrumentation;
    const u64 number = list.state.callCount++;
    tool.NotifyInstrumentationOfDraw(list.device, serial, list.identifier, number);
    static_cast<void>(tool.SubstituteKernel(list.device, Instrumentation::ComputeKernelIdentifier(serial),
                                            serial, list.identifier, number));
}

void ExecuteDispatches(CommandList& list, const IndirectCall& call) {
    const ComputePipelineState* pipeline = PrepareDispatch(list, RootValuesOf(call));
    if (pipeline == nullptr) return;
    if (list.device.adapter.instrumentation.IsAttached()) [[unlikely]]
        InstrumentIndirectDispatch(list, pipeline->serial);
    if (IsUnrolled(list, call)) return ExecuteIndirectDispatches(list, call, *pipeline);
    RecordGeneratedDispatches(list, call, *pipeline);
}

void ExecuteIndirectPerView(CommandList& list, const IndirectCall& call) {
    DrawPerView(list, [&] { RecordGeneratedDraws(list, call); });
}

// Sets the reserved root parameter, if the pipeline state has one and its own root signature is bound.
void StoreReservedRootAddress(CommandList& list, const GraphicsPipelineState& pipeline, u64 address) {
    if (!pipeline.reservedRootParameter) [[likely]]
        return;
    RootArguments& arguments = list.state.ArgumentsOf(PipelineKind::Graphics);
    const RootSignature *bound = arguments.Signature(), *own = pipeline.arguments.signature;
    if (bound != nullptr && own != nullptr && bound->Identity() == own->Identity())
        SetRootView(list, arguments, *pipeline.reservedRootParameter, address);
}

// Called after the indirect call: direct draws expect 0 in the reserved root parameter, and do not set it.
void ClearReservedRootSlot(CommandList& list, const GraphicsPipelineState& pipeline) {
    StoreReservedRootAddress(list, pipeline, 0);
}

void ExecuteDraws(CommandList& list, const IndirectCall& call) {
    const GraphicsPipelineState* pipeline = AsGraphics(list.state.pipeline);
    if (pipeline == nullptr || ActiveViewsOf(list, *pipeline).count == 0) return;
    const bool passesRecords = pipeline->blendsAdditively && call.signature.firstIsDraw;
    StoreReservedRootAddress(list, *pipeline, passesRecords ? call.arguments.address : 0);
    if (PrepareDraw(list, RootValuesOf(call)))
        IsUnrolled(list, call) ? ExecuteIndirectDraws(list, call) : ExecuteIndirectPerView(list, call);
    ClearReservedRootSlot(list, *pipeline);
}

// Mesh shaders and rays are not run: the call only selects the graphics buffer and is reported to the
// instrumentation tool.
void ExecuteWithoutCommands(CommandList& list) {
    list.SwitchCommandBuffer(BufferKind::Graphics);
    const PipelineState* pipeline = list.state.pipeline;
    if (pipeline == nullptr || !list.device.adapter.instrumentation.IsAttached()) return;
    const GraphicsPipelineState* graphics = AsGraphics(pipeline);
    if (graphics == nullptr) return InstrumentIndirectDispatch(list, pipeline->serial);
    // InstrumentDraw writes only the shaders, so the next draw must write the whole pipeline state.
    list.state.dirty.Set(Dirty::GraphicsStateLost);
    InstrumentDraw(list, *graphics);
}

}  // namespace

void ExecuteIndirect(CommandList& list, const CommandSignature& signature, u32 maximumCount,
                     ddi::BufferPlacement arguments, ddi::BufferPlacement count) {
    const IndirectCall call{signature, maximumCount, Resolve(arguments),
                            count.resource != nullptr ? Resolve(count) : IndirectCall::Place{}};
    if (maximumCount == 0) return;
    if (!signature.HasKernel()) return ExecuteWithoutCommands(list);
    signature.hasDispatch ? ExecuteDispatches(list, call) : ExecuteDraws(list, call);
}

}  // namespace BRIVO
