#pragma once

#include "blt/builtin_kernels.h"
#include "blt/rectangle.h"
#include "blt/templates.h"
#include "gpu/arena.h"
#include "gpu/command_buffer.h"
#include "gpu/surface_state.h"

namespace BRIVO {

struct Device;

// The memory that a built-in operation is written to, and the steps that all of them are made of:
//
//     package.Begin(template, width, height, surfaces);   and the commands that hold for all pieces
//     for each piece: package.Bind(...), then its commands
//     package.End();
//
// Space is taken piece by piece, so there may be any number of them. An operation without pieces should not
// begin.
class KernelDispatchPackage {
  public:
    struct Memory {
        CommandBuffer& commands;
        StateHeap& surfaceStates;
        ChunkArena& dynamicState;
        ChunkArena& vertices;
        ResidencyValue& residency;  // gets what else the commands need
    };
    KernelDispatchPackage(Device& device, const Memory& memory)
        : commands(memory.commands), device_(device), memory_(memory) {}

    // Writes the template, and the dynamic state with a viewport of this size. Each piece will bind as many
    // surfaces.
    void Begin(const PipelineTemplate& pipeline, u32 width, u32 height, u32 surfaces);
    // Lets the GPU count vertices again.
    void End() { new (commands) CmdVertexFetchStatistics; }

    // --- For all pieces ---

    void EmitStatePointers();
    // `shader` with the kernel's address, width and first register.
    void EmitPixelShader(const CmdPixelShader& shader, u32 kernel);
    void EmitMultisample(u32 sampleCountCode);  // a power of two
    // These three, as most families have them.
    void EmitDrawState(const CmdPixelShader& shader, u32 kernel, u32 sampleCountCode) {
        EmitStatePointers();
        EmitPixelShader(shader, kernel);
        EmitMultisample(sampleCountCode);
    }

    // --- For a piece ---

    struct Binding {
        u32 table;
        u64 targetState;  // the GPU address of the first surface state
    };
    // A binding table with these surface states. It comes before the commands of its piece, as it may move
    // the surface-state base.
    Binding Bind(const SurfaceStateDescriptor& target);
    Binding Bind(const SurfaceStateDescriptor& target, const SurfaceStateDescriptor& source);

    struct Vertices {
        u64 address;
        u32 stride;
        u32 rectangles;
    };
    // Room that the caller fills: new (place++) KernelRectangle(...).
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

    // Two flushes after which vertices are fetched anew. The second writes `marker` where nobody reads it.
    void EmitVertexFlushes(u32 marker);
    void EmitVertexBuffer(const Vertices& vertices);
    void EmitBindingTable(const Binding& binding) {
        new (commands) CmdBindingTable{CmdBindingTable::Header(Stage::Pixel),
                                       CmdBindingTable::Table.Encode(binding.table)};
    }
    // The topology and the draw.
    void EmitRectangles(u32 count, bool isPredicated = true) {
        new (commands) CmdTopology(RectangleTopology);
        new (commands) CmdDrawPrimitive{
            .header = isPredicated ? CmdDrawPrimitive::Predicated : CmdDrawPrimitive().header,
            .vertexCount = 3 * count,
            .instanceCount = 1};
    }

    CommandBuffer& commands;

  private:
    void ReserveKernelSurfaceStates(u32 surfaces, bool isBehindPieces);
    template <std::size_t Count>
    Binding BindAll(const SurfaceStateDescriptor* const (&surfaces)[Count]);

    Device& device_;
    const Memory memory_;
    u32 dynamicState_ = 0;  // from its base
};

}  // namespace BRIVO
