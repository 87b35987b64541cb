#include "sim/gpu/application_draws.h"

#include "sim/gpu/depth_buffers.h"
#include "sim/gpu/draw_inputs.h"
#include "sim/gpu/fast_clears.h"
#include "sim/gpu/primitives.h"
#include "sim/modules/compiler_control.h"
#include "sim/shader/token_kernel.h"

namespace sim {

namespace {

constexpr u32 NullSurface = 7;

// Reports each read to the cache as a write of the same bytes.
class Rewriting final : public GpuMemory {
  public:
    explicit Rewriting(GpuMemory& cache) : cache_(cache) {}
    Run Reach(u64 address) override { return cache_.Reach(address); }
    void NoteRead(u64 address, const u8* memory, u64 size) override {
        cache_.NoteWrite(address, memory, size, memory);
    }

  private:
    GpuMemory& cache_;
};

void ReadTexture(GpuMemory& memory, const Draw& draw) {
    constexpr u32 RootArguments = 1;
    const StageInputs& pixelShader = draw.inputs->stages[DrawInputs::Pixel];
    if (pixelShader.kernels.empty()) return;
    const u32 table = base::Load<KernelMark>(pixelShader.kernels[0].data()).textureTable;
    if (table == 0) return;
    const std::vector<u8>& arguments = pixelShader.constants[RootArguments];
    if (table + sizeof(u32) > arguments.size())
        throw GpuFault("The pixel shader of the draw at " + Hex(draw.command->address) +
                       " has no root arguments.");
    const u32 view = base::Load<u32>(arguments.data(), table);
    const auto state = memory.Through(Cache::State)
                           .Load<DrawInputs::SurfaceState>(draw.bases.bindlessSurfaceState +
                                                           (view >> shader::ViewNameShift));
    if (state[0] >> 29 == NullSurface) return;
    GpuMemory& textures = memory.Through(Cache::Textures);
    const PixelSurface texture = ThroughCompression(textures, state, {state, PixelSurface::Use::Source});
    if (!FastClearedElement(textures, state, texture)) texture.ReadAll(textures);
}

void WriteTargets(GpuMemory& targets, const DrawInputs& inputs) {
    Rewriting written(targets);
    for (const DrawInputs::SurfaceState& state : inputs.targets) {
        if (state[0] >> 29 == NullSurface) continue;
        PrepareTarget(targets, state);
        const PixelSurface target(state, PixelSurface::Use::Target);
        if (const auto mark = FastClearMark::Of(written, state, target)) mark->Validate(false);
        target.ReadAll(written);
    }
}

void WriteStreamOutput(GpuMemory& outputs, const Draw& draw) {
    Rewriting written(outputs);
    for (const OutputStream& stream : StreamOutputOf(draw)) {
        for (u32 slot = 0; slot < stream.bytes.size(); ++slot) {
            std::vector<u8> bytes(stream.bytes[slot]);
            written.Read(draw.inputs->streamOutput[slot].address, bytes.data(), bytes.size());
        }
    }
}

}  // namespace

void TouchMemoryOf(GpuMemory& memory, const Draw& draw) {
    ReadTexture(memory, draw);
    if (draw.inputs->depthAddress != 0) {
        Rewriting written(memory.Through(Cache::Depth));
        DrawThroughDepthBuffers(memory, written, *draw.state);
    }
    WriteTargets(memory.Through(Cache::RenderTargets), *draw.inputs);
    WriteStreamOutput(memory.Through(Cache::RenderTargets), draw);
}

}  // namespace sim
