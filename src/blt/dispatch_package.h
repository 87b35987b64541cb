#pragma once

#include <cstring>

#include "blt/builtin_kernels.h"
#include "blt/rectangle.h"
#include "blt/templates.h"
#include "core/adapter.h"
#include "core/device.h"
#include "gpu/arena.h"
#include "gpu/command_buffer.h"
#include "gpu/surface_state.h"

namespace BRIVO {

// The memory that a built-in operation is written to, and the steps that it takes. Each piece is a draw.
//
//     package.Begin(template, width, height, surfaces);   and the commands that hold for all pieces
//     for each piece: package.Bind(...), then its commands
//     package.End();
//
// Space is taken piece by piece, so there may be any number of them. An operation without pieces should not
// call Begin.
class KernelDispatchPackage {
  public:
    struct Memory {
        CommandBuffer& commands;
        StateHeap& surfaceStates;
        ChunkArena& dynamicState;
        ChunkArena& vertices;
        ResidencyValue& residency;  // EmitDrawState includes the kernel's code
    };
    KernelDispatchPackage(Device& device, const Memory& memory)
        : commands(memory.commands), device_(device), memory_(memory) {}

    // Writes the template, and the dynamic state with a viewport of this size. Each piece will bind
    // `surfaces` surfaces.
    void Begin(const PipelineTemplate& pipeline, u32 width, u32 height, u32 surfaces);
    // Lets the GPU count vertices again.
    void End() { new (commands) CmdVertexFetchStatistics; }

    // --- For all pieces ---

    void EmitStatePointers() { new (commands) StatePointers(PointToState()); }
    void EmitMultisample(u32 sampleCountCode) {
        new (commands) CmdMultisample(MultisampleOf(sampleCountCode));
    }
    // Writes the state pointers, then `shader` with the kernel's address, width and first register, then the
    // multisample command.
    void EmitDrawState(const CmdPixelShader& shader, u32 kernel, u32 sampleCountCode);

    // --- For a piece ---

    struct Binding {
        u32 table;
        u64 targetState;  // the GPU address of the first surface state
    };
    // Makes a binding table with these surface states. Call it before the commands of the piece are written,
    // as it may change the surface-state base.
    Binding Bind(const SurfaceStateDescriptor& target);
    Binding Bind(const SurfaceStateDescriptor& target, const SurfaceStateDescriptor& source);

    struct Vertices {
        u64 address;
        u32 stride;
        u32 rectangles;
    };
    // Reserves vertex memory, which the caller fills: new (place++) KernelRectangle(...).
    template <class Rectangle>
    Rectangle* ReserveRectangles(u32 count, Vertices& vertices) {
        const CommandSpace space =
            memory_.vertices.Reserve(u64{count} * sizeof(Rectangle), alignof(Rectangle));
        vertices = {space.gpuAddress, sizeof(typename Rectangle::Vertex), count};
        return reinterpret_cast<Rectangle*>(space.cpu);
    }
    template <class Rectangle, class... Arguments>
    Vertices AddRectangle(const Arguments&... arguments) {
        Vertices vertices;
        ::new (ReserveRectangles<Rectangle>(1, vertices)) Rectangle(arguments...);
        return vertices;
    }

    // Two flushes, after which vertices are fetched from memory again. The second writes `marker` to an
    // address that is never read.
    void EmitVertexFlushes(u32 marker);
    void EmitVertexBuffer(const Vertices& vertices);
    void EmitBindingTable(const Binding& binding) {
        new (commands) CmdBindingTable{CmdBindingTable::Header(Stage::Pixel),
                                       CmdBindingTable::Table.Encode(binding.table)};
    }
    // Writes the topology and the draw.
    void EmitRectangles(u32 count, bool isPredicated = true) {
        struct Rectangles {
            CmdTopology topology;
            CmdDrawPrimitive draw;
        };
        new (commands)
            Rectangles{RectangleTopology,
                       {.header = isPredicated ? CmdDrawPrimitive::Predicated : CmdDrawPrimitive().header,
                        .vertexCount = 3 * count,
                        .instanceCount = 1}};
    }

    CommandBuffer& commands;

  private:
    static constexpr u32 BindingTableSize = 32;

    void ReserveKernelSurfaceStates(u32 surfaces, bool followsOtherPieces) {
        if (!memory_.surfaceStates.HasRoom(BindingTableSize, surfaces * sizeof(SurfaceStateDescriptor)))
            [[unlikely]]
            MoveToNextChunk(surfaces, followsOtherPieces);
    }
    [[gnu::cold]] void MoveToNextChunk(u32 surfaces, bool followsOtherPieces);
    template <class Pointer>
    Pointer PointerTo(u32 member) const {
        Pointer pointer;
        pointer.Put(Pointer::State, member);
        if constexpr (requires { Pointer::IsValid; }) pointer.Put(Pointer::IsValid, true);
        pointer.dwords[Pointer::State.dword] += dynamicState_;  // aligned, so the lower bits do not change
        return pointer;
    }
    struct StatePointers {
        CmdScissorStatePointer scissor;
        CmdClipViewportPointer viewport;
        CmdDepthRangePointer depthRange;
        CmdBlendStatePointer blend;
        CmdColorCalculatorPointer colorCalculator;
    };
    StatePointers PointToState() const;
    static CmdMultisample MultisampleOf(u32 sampleCountCode);
    template <std::size_t Count>
    Binding BindAll(const SurfaceStateDescriptor* const (&surfaces)[Count]);

    Device& device_;
    const Memory memory_;
    u32 dynamicState_ = 0;  // its offset from the dynamic-state base
};

// Inline, so that a builder's commands and surface states go straight from registers to their places.

inline void KernelDispatchPackage::Begin(const PipelineTemplate& pipeline, u32 width, u32 height,
                                         u32 surfaces) {
    if (surfaces != 0) ReserveKernelSurfaceStates(surfaces, false);
    if (pipeline.leadingFlush != 0) {
        new (commands) CmdPipeFlush{.flags = pipeline.leadingFlush,
                                    .address = pipeline.flushNamesAddress ? device_.PostSyncAddress() : 0};
    }
    std::memcpy(commands.Take(pipeline.commands.size_bytes()), pipeline.commands.data(),
                pipeline.commands.size_bytes());

    const CommandSpace space =
        memory_.dynamicState.Reserve(sizeof(BuiltInDynamicState), alignof(BuiltInDynamicState));
    std::memcpy(space.cpu, &BltDynamicStateTemplate, sizeof BltDynamicStateTemplate);
    auto* state = reinterpret_cast<BuiltInDynamicState*>(space.cpu);
    state->viewport.x.maximum = static_cast<f32>(std::max(width, 1u));
    state->viewport.y.maximum = static_cast<f32>(std::max(height, 1u));
    dynamicState_ = static_cast<u32>(space.gpuAddress);
}

inline KernelDispatchPackage::StatePointers KernelDispatchPackage::PointToState() const {
    using State = BuiltInDynamicState;
    return {PointerTo<CmdScissorStatePointer>(offsetof(State, scissor)),
            PointerTo<CmdClipViewportPointer>(offsetof(State, viewport)),
            PointerTo<CmdDepthRangePointer>(offsetof(State, depthRange)),
            PointerTo<CmdBlendStatePointer>(offsetof(State, blend)),
            PointerTo<CmdColorCalculatorPointer>(offsetof(State, colorCalculator))};
}

inline void KernelDispatchPackage::EmitDrawState(const CmdPixelShader& shader, u32 kernel,
                                                 u32 sampleCountCode) {
    assert(kernel < BuiltinKernelCount && !BuiltinKernelTable[kernel].binary.empty());
    const BuiltinKernelRecord& record = BuiltinKernelTable[kernel];
    const InternalBuffer& code = device_.kernelBinaries.AcquireCachedInternalBuffer(kernel, record.binary);
    memory_.residency.Include(code);

    using Cmd = CmdPixelShader;
    constexpr u8 Dispatch = Cmd::Runs16Wide.dword;
    static constexpr u32 RunsByWidthCode[] = {0, Cmd::Runs32Wide.Encode(true), Cmd::Runs16Wide.Encode(true),
                                              Cmd::Runs8Wide.Encode(true)};
    struct AllThree {
        StatePointers pointers;
        Cmd shader;
        CmdMultisample multisample;
    };
    Cmd* command = &(new (commands) AllThree{PointToState(), shader, MultisampleOf(sampleCountCode)})->shader;
    base::Store<u64>(&command->dwords[Cmd::Kernels[0].dword], 0, code.gpuAddress);
    command->dwords[Dispatch] = shader.dwords[Dispatch] | RunsByWidthCode[static_cast<u32>(record.width)];
    command->Overwrite(Cmd::GrfStart, record.grfStart);
}

inline CmdMultisample KernelDispatchPackage::MultisampleOf(u32 sampleCountCode) {
    constexpr u32 MaxSamplesCode = 4;
    CmdMultisample multisample;
    multisample.Put(CmdMultisample::Samples, sampleCountCode <= MaxSamplesCode ? sampleCountCode : 0);
    return multisample;
}

template <std::size_t Count>
KernelDispatchPackage::Binding KernelDispatchPackage::BindAll(
    const SurfaceStateDescriptor* const (&surfaces)[Count]) {
    ReserveKernelSurfaceStates(Count, true);
    const auto [table, states] =
        memory_.surfaceStates.TakeRoom(BindingTableSize, Count * sizeof(SurfaceStateDescriptor));
#pragma GCC unroll 2
    for (u32 i = 0; i < Count; ++i) {
        const u32 offset = i * sizeof(SurfaceStateDescriptor);
        base::Store<u32>(table.cpu, i * sizeof(u32), states.offset + offset);
        // Joining with NoFields changes nothing, but makes the compiler use wide stores.
        ::new (states.cpu + offset) SurfaceStateDescriptor(NoFields | *surfaces[i]);
    }
    return {table.offset, states.gpuAddress};
}

inline KernelDispatchPackage::Binding KernelDispatchPackage::Bind(const SurfaceStateDescriptor& target) {
    return BindAll({&target});
}

inline KernelDispatchPackage::Binding KernelDispatchPackage::Bind(const SurfaceStateDescriptor& target,
                                                                  const SurfaceStateDescriptor& source) {
    return BindAll({&target, &source});
}

inline void KernelDispatchPackage::EmitVertexFlushes(u32 marker) {
    using Flush = CmdPipeFlush;
    const u32 addressKind = device_.adapter.layoutModule.FlushesToGlobalAddress() ? Flush::GlobalAddress : 0u;
    new (commands) Flush{.flags = Flush::GlobalAddress};
    new (commands) Flush{.flags = Flush::VertexFetchInvalidate | Flush::WriteData | addressKind,
                         .address = device_.PostSyncAddress(),
                         .data = marker};
}

inline void KernelDispatchPackage::EmitVertexBuffer(const Vertices& vertices) {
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
