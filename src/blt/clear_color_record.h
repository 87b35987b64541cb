#pragma once

#include <cassert>

#include "blt/rectangle.h"
#include "gpu/aux_state_record.h"
#include "gpu/command_buffer.h"
#include "gpu/commands/streamer.h"
#include "gpu/surface_formats.h"
#include "resources/layout_queries.h"

// What fast clears and their resolves share. A fast clear writes no pixel, but marks blocks of the
// compression surface. Later draws and resolves of these blocks need the clear color. It is stored in the
// resource's AuxStateRecord, from where the GPU copies it into surface states. `record` is the GPU address of
// that record. If it is 0, these functions write no commands.

namespace BRIVO {

inline void SetClearColor(SurfaceStateDescriptor& surface, const ClearChannels& color) {
    base::Store<ClearChannels>(&surface.dwords[SurfaceStateDescriptor::ClearValue], 0, color);
}

// The size of a mip in the coarse pixels that fast clears and their resolves draw.
Area ComputeFastClearRectangle(const SkmResourceInfo& layout, u32 mip);

// Makes the GPU store in the record that `surface` has been fast-cleared to `color`. If that leaves nothing
// compressed in the texture (`isUncompressed`), also resets the record's `isCompressed`.
void EmitStoreFastClear(CommandBuffer& commands, u64 record, const SurfaceStateDescriptor& surface,
                        const ClearChannels& color, bool isUncompressed);
// Makes the GPU set the record's `isCompressed` for a write through lossless compression, so that a later
// resolve is not skipped. Also stores the first dword of the write's surface state.
inline void EmitStoreCompression(CommandBuffer& commands, u64 record, u32 surfaceDword0) {
    if (record == 0) return;
    new (commands) std::array{
        CmdMemoryWrite{.destination = record + offsetof(AuxStateRecord, isCompressed), .value = 1},
        CmdMemoryWrite{.destination = record + offsetof(AuxStateRecord, surface), .value = surfaceDword0}};
}
inline void MarkCompressedTarget(CommandBuffer& commands, u64 record, const SurfaceStateDescriptor& target) {
    using State = SurfaceStateDescriptor;
    if (target.Get(State::AuxMode) == State::AuxiliaryMode::LosslessCompression)
        EmitStoreCompression(commands, record, target.dwords[0]);
}
// Makes the GPU copy the record's clear color into the surface state at this GPU address.
inline void EmitCopyClearColor(CommandBuffer& commands, u64 record, u64 surfaceState) {
    if (record == 0) return;
    const u64 from = record + offsetof(AuxStateRecord, clearColor);
    const u64 to = surfaceState + SurfaceStateDescriptor::ClearValue * sizeof(u32);
    assert((from | to) % sizeof(ClearChannels) == 0);  // so the low halves of the addresses never overflow
    constexpr u32 Channels = std::tuple_size_v<ClearChannels>;
    CmdMemoryCopy copy{.destination = to, .source = from};
    auto* place = static_cast<CmdMemoryCopy*>(commands.Take(Channels * sizeof copy));
#pragma GCC unroll 4
    for (u32 channel = 0; channel < Channels; ++channel) {
        ::new (place++) CmdMemoryCopy(copy);
        copy.destination.low += sizeof(u32);
        copy.source.low += sizeof(u32);
    }
}

}  // namespace BRIVO
