#pragma once

#include "gpu/field.h"

// Commands that set base addresses for both pipelines.

namespace BRIVO {

// The addresses that offsets in other commands count from.
struct CmdStateBases : Command<0x61010011, 19> {
    static constexpr u32 ShortLength = 14;  // ends before the bindless surface states

    static constexpr AddressField GeneralState{1, 12}, SurfaceStates{4, 12}, DynamicState{6, 12};
    static constexpr AddressField IndirectObjects{8, 12}, Instructions{10, 12}, BindlessSurfaceStates{16, 12};

    static constexpr Field GeneralStateCache{1, 4, 7}, StatelessAccessCache{3, 16, 7};
    static constexpr Field SurfaceStatesCache{4, 4, 7}, DynamicStateCache{6, 4, 7};
    static constexpr Field IndirectObjectsCache{8, 4, 7}, InstructionsCache{10, 4, 7};
    static constexpr Field BindlessSurfaceStatesCache{16, 4, 7};

    static constexpr OffsetField GeneralStateSize{12, 12}, DynamicStateSize{13, 12};
    static constexpr OffsetField IndirectObjectsSize{14, 12}, InstructionsSize{15, 12};
    static constexpr Field LastBindlessSurfaceState{18, 12, 20};

    // The GPU keeps all bases and sizes that are not set with `Change`.
    constexpr void Change(AddressField base, u64 address) {
        Put(base, address);
        MarkChanged(base.dword);
    }
    constexpr void Change(OffsetField size, u32 bytes) {
        Put(size, bytes);
        MarkChanged(size.dword);
    }

  private:
    constexpr void MarkChanged(u8 dword) { Put(Field{dword, 0, 1}, true); }
};

struct CmdSystemRoutine : Command<0x61020001, 3> {
    static constexpr AddressField Code{1};  // counted from the instruction base
};

struct CmdContextSaveBase : Command<0x61040001, 3> {
    static constexpr AddressField Address{1, 12, 47};
};

}  // namespace BRIVO
