#pragma once

#include "gpu/cache_control.h"
#include "gpu/command_buffer.h"
#include "gpu/commands.h"
#include "gpu/hardware_switches.h"

namespace BRIVO {

// The command with the cache control of every kind of state, changing no address yet.
inline CmdStateBases EncodeStateBases(const CacheControl& caches) {
    const auto field = [&caches](MemoryUsage usage, unsigned position = 4) {
        return caches[usage] << position;
    };
    return {
        .generalState = {field(MemoryUsage::GeneralState)},
        .statelessAccess = field(MemoryUsage::StatelessAccess, 16),
        .surfaceStates = {field(MemoryUsage::SurfaceStates)},
        .dynamicState = {field(MemoryUsage::DynamicState)},
        .indirectObjects = {field(MemoryUsage::IndirectObjects)},
        .instructions = {field(MemoryUsage::Instructions)},
        .bindlessSurfaceStates = {field(MemoryUsage::SurfaceStates)},
    };
}

// Changes one of the command's bases. Its cache control stays.
inline void SetBase(u32 (&base)[2], u64 address) {
    base[0] = (base[0] & 0xFFF) | CmdStateBases::Changes | (static_cast<u32>(address) & ~0xFFFu);
    base[1] = static_cast<u32>(base::CanonicalAddress(address) >> 32);
}

// Binding tables and surface states are in another place from here on.
inline void EmitSurfaceStateBase(CommandBuffer& buffer, u64 address, const CacheControl& caches,
                                 const HardwareSwitches& switches) {
    CmdStateBases bases = EncodeStateBases(caches);
    SetBase(bases.surfaceStates, address);
    if (switches.shortStateBases) {
        bases.header = CmdStateBases::Short;
        bases.bindlessSurfaceStates[0] = 0;  // what follows the command does nothing
    }
    new (buffer) CmdStateBases(bases);
}

}  // namespace BRIVO
