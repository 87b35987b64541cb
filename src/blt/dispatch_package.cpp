#include "blt/dispatch_package.h"

#include "core/adapter.h"
#include "core/device.h"
#include "gpu/commands/streamer.h"
#include "gpu/state_bases.h"

namespace BRIVO {

namespace {

constexpr u32 BindingTableEntries = 8;

template <class Pointer>
Pointer PointerTo(u32 state) {
    Pointer pointer;
    pointer.Put(Pointer::State, state);
    if constexpr (requires { Pointer::IsValid; }) pointer.Put(Pointer::IsValid, true);
    return pointer;
}

}  // namespace

// One chunk of the heap holds 2,028 binding tables at most. Where an operation goes on in the next one, its
// earlier pieces must be done with the base.
inline void KernelDispatchPackage::ReserveKernelSurfaceStates(u32 surfaces, bool isBehindPieces) {
    StateHeap& heap = memory_.surfaceStates;
    commands.MakeRoom(2 * sizeof(CmdPipeFlush) +
                      sizeof(CmdStateBases));  // so that telling the GPU cannot fail
    if (!heap.MakeRoom(BindingTableEntries * sizeof(u32), surfaces * sizeof(SurfaceStateDescriptor)))
        [[likely]]
        return;
    if (isBehindPieces) EmitFlushesBeforeSurfaceStateBase(commands);
    EmitSurfaceStateBase(commands, heap.BaseAddress(), device_.adapter.layoutModule.Caches(),
                         device_.switches);
}

void KernelDispatchPackage::Begin(const PipelineTemplate& pipeline, u32 width, u32 height, u32 surfaces) {
    if (surfaces != 0) ReserveKernelSurfaceStates(surfaces, false);
    if (pipeline.leadingFlush != 0) {
        new (commands) CmdPipeFlush{.flags = pipeline.leadingFlush,
                                    .address = pipeline.flushNamesAddress ? device_.PostSyncAddress() : 0};
    }
    commands.Write(pipeline.commands.data(), pipeline.commands.size_bytes());

    const CommandSpace space =
        memory_.dynamicState.Reserve(sizeof(BuiltInDynamicState), alignof(BuiltInDynamicState));
    auto* state = ::new (space.cpu) BuiltInDynamicState(BltDynamicStateTemplate);
    state->viewport.x.maximum = static_cast<f32>(std::max(width, 1u));
    state->viewport.y.maximum = static_cast<f32>(std::max(height, 1u));
    dynamicState_ = static_cast<u32>(space.gpuAddress);
}

void KernelDispatchPackage::EmitStatePointers() {
    using State = BuiltInDynamicState;
    struct Pointers {
        CmdScissorStatePointer scissor;
        CmdClipViewportPointer viewport;
        CmdDepthRangePointer depthRange;
        CmdBlendStatePointer blend;
        CmdColorCalculatorPointer colorCalculator;
    };
    const u32 base = dynamicState_;
    new (commands) Pointers{PointerTo<CmdScissorStatePointer>(base + offsetof(State, scissor)),
                            PointerTo<CmdClipViewportPointer>(base + offsetof(State, viewport)),
                            PointerTo<CmdDepthRangePointer>(base + offsetof(State, depthRange)),
                            PointerTo<CmdBlendStatePointer>(base + offsetof(State, blend)),
                            PointerTo<CmdColorCalculatorPointer>(base + offsetof(State, colorCalculator))};
}

void KernelDispatchPackage::EmitPixelShader(const CmdPixelShader& shader, u32 kernel) {
    assert(kernel < BuiltinKernelCount && !BuiltinKernelTable[kernel].binary.empty());
    const BuiltinKernelRecord& record = BuiltinKernelTable[kernel];
    const InternalBuffer& code = device_.kernelBinaries.AcquireCachedInternalBuffer(kernel, record.binary);
    memory_.residency.Include(code);

    CmdPixelShader command = shader;
    command.Set(CmdPixelShader::Kernels[0], code.gpuAddress);
    command.Put(CmdPixelShader::Runs8Wide, record.width == DispatchWidthCode::Pixels8);
    command.Put(CmdPixelShader::Runs16Wide, record.width == DispatchWidthCode::Pixels16);
    command.Put(CmdPixelShader::Runs32Wide, record.width == DispatchWidthCode::Pixels32);
    command.Set(PixelShaderTemplate::GrfStart, record.grfStart);
    new (commands) CmdPixelShader(command);
}

void KernelDispatchPackage::EmitMultisample(u32 sampleCountCode) {
    constexpr u32 MostSamplesCode = 4;
    CmdMultisample multisample;
    multisample.Put(CmdMultisample::Samples, sampleCountCode <= MostSamplesCode ? sampleCountCode : 0);
    new (commands) CmdMultisample(multisample);
}

template <std::size_t Count>
KernelDispatchPackage::Binding KernelDispatchPackage::BindAll(
    const SurfaceStateDescriptor* const (&surfaces)[Count]) {
    ReserveKernelSurfaceStates(Count, true);
    const CommandSpace table = memory_.surfaceStates.ReserveBindingTable(BindingTableEntries);
    const CommandSpace states = memory_.surfaceStates.TakeSurfaceStates(Count);
    for (u32 i = 0; i < Count; ++i) {
        const u32 offset = i * sizeof(SurfaceStateDescriptor);
        base::Store<u32>(table.cpu, i * sizeof(u32), states.offset + offset);
        base::Store<SurfaceStateDescriptor>(states.cpu, offset, *surfaces[i]);
    }
    return {table.offset, states.gpuAddress};
}

KernelDispatchPackage::Binding KernelDispatchPackage::Bind(const SurfaceStateDescriptor& target) {
    return BindAll({&target});
}

KernelDispatchPackage::Binding KernelDispatchPackage::Bind(const SurfaceStateDescriptor& target,
                                                           const SurfaceStateDescriptor& source) {
    return BindAll({&target, &source});
}

void KernelDispatchPackage::EmitVertexFlushes(u32 marker) {
    using Flush = CmdPipeFlush;
    const u32 addressKind = device_.adapter.layoutModule.FlushesToGlobalAddress() ? Flush::GlobalAddress : 0u;
    new (commands) Flush{.flags = Flush::GlobalAddress};
    new (commands) Flush{.flags = Flush::VertexFetchInvalidate | Flush::WriteData | addressKind,
                         .address = device_.PostSyncAddress(),
                         .data = marker};
}

void KernelDispatchPackage::EmitVertexBuffer(const Vertices& vertices) {
    using Buffer = VertexBufferState;
    const u32 cacheControl = device_.adapter.layoutModule.Caches()[MemoryUsage::VertexBuffer];
    struct OneBuffer {
        CmdVertexBuffers command;
        Buffer buffer;
    };
    new (commands)
        OneBuffer{{CmdVertexBuffers::Header(1)},
                  {.fields = Buffer::Stride.Encode(vertices.stride) | Buffer::ChangesAddress.Encode(true) |
                             Buffer::CacheControl.Encode(cacheControl),
                   .address = base::CanonicalAddress(vertices.address),
                   .size = 3 * vertices.rectangles * vertices.stride}};
}

}  // namespace BRIVO
