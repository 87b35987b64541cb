#pragma once

#include "gpu/cache_control.h"
#include "gpu/command_buffer.h"
#include "gpu/commands/bases.h"
#include "gpu/commands/streamer.h"
#include "gpu/hardware_switches.h"

namespace BRIVO {

// The command with the cache control of every kind of state, changing no address yet.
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

// Work that is under way ends with the surface states that it has, and none of them stays cached.
inline void EmitFlushesBeforeSurfaceStateBase(CommandBuffer& buffer) {
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall | CmdPipeFlush::StateInvalidate |
                                       CmdPipeFlush::TextureInvalidate};
}

// Binding tables and surface states are in another place from here on.
inline void EmitSurfaceStateBase(CommandBuffer& buffer, u64 address, const CacheControl& caches,
                                 const HardwareSwitches& switches) {
    CmdStateBases bases = EncodeStateBases(caches);
    bases.Change(CmdStateBases::SurfaceStates, address);
    if (switches.shortStateBases) {
        bases.Set(CmdStateBases::Length, CmdStateBases::ShortLength);
        bases.Set(CmdStateBases::BindlessSurfaceStatesCache, 0);  // what follows the command does nothing
    }
    new (buffer) CmdStateBases(bases);
}

}  // namespace BRIVO
