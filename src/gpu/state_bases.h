#pragma once

#include "gpu/cache_control.h"
#include "gpu/command_buffer.h"
#include "gpu/commands/bases.h"
#include "gpu/commands/streamer.h"
#include "gpu/hardware_switches.h"

namespace BRIVO {

// Returns the command with the cache control of every kind of state. It changes no address yet.
inline CmdStateBases EncodeStateBases(const CacheControl& caches) {
    CmdStateBases bases;
    bases.Put(CmdStateBases::GeneralStateCache, caches[MemoryUsage::GeneralState]);
    bases.Put(CmdStateBases::StatelessAccessCache, caches[MemoryUsage::StatelessAccess]);
    bases.Put(CmdStateBases::SurfaceStatesCache, caches[MemoryUsage::SurfaceStates]);
    bases.Put(CmdStateBases::DynamicStateCache, caches[MemoryUsage::DynamicState]);
    bases.Put(CmdStateBases::IndirectObjectsCache, caches[MemoryUsage::IndirectObjects]);
    bases.Put(CmdStateBases::InstructionsCache, caches[MemoryUsage::Instructions]);
    bases.Put(CmdStateBases::BindlessSurfaceStatesCache, caches[MemoryUsage::SurfaceStates]);
    return bases;
}

// Waits for work that uses the old surface states, and removes them from the caches.
inline void EmitFlushesBeforeSurfaceStateBase(CommandBuffer& buffer) {
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall | CmdPipeFlush::StateInvalidate |
                                       CmdPipeFlush::TextureInvalidate};
}

// Sets the base address of binding tables and surface states.
inline void EmitSurfaceStateBase(CommandBuffer& buffer, u64 address, const CacheControl& caches,
                                 const HardwareSwitches& switches) {
    CmdStateBases bases = EncodeStateBases(caches);
    bases.Change(CmdStateBases::SurfaceStates, address);
    if (switches.shortStateBases) {
        bases.Set(CmdStateBases::Length, CmdStateBases::ShortLength);
        // The GPU takes the cut-off dwords for commands. They must be 0, which is a no-op.
        bases.Set(CmdStateBases::BindlessSurfaceStatesCache, 0);
    }
    new (buffer) CmdStateBases(bases);
}

}  // namespace BRIVO
