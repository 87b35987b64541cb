#include "sim/gpu/dispatch_memory.h"

#include "sim/shader/token_kernel.h"

namespace sim {

namespace {

// Dwords of a kernel's descriptor
constexpr u32 CodeDword = 0, LocalMemoryDword = 6;

}  // namespace

u64 DispatchMemory::CodeAddress() const {
    return dispatch.bases.instructions + (dispatch.descriptor[CodeDword] & ~63u);
}

u32 DispatchMemory::LocalMemoryBytes() const {
    const u32 code = dispatch.descriptor[LocalMemoryDword] >> 16 & 0x1F;  // 1 KB, 2 KB, 4 KB and so on
    return code == 0 ? 0 : 512u << code;
}

u64 DispatchMemory::AddressOfConstants(u64 offset, u64 size) const {
    if (offset + size > dispatch.indirectDataSize) {
        throw GpuFault("A kernel needs " + std::to_string(offset + size) + " bytes of constants and gets " +
                       std::to_string(dispatch.indirectDataSize) + ".");
    }
    return dispatch.indirectData + offset;
}

SurfaceView DispatchMemory::ViewNamed(u32 name, u64 following) const {
    using State = std::array<u32, 16>;
    const u64 offset = (name >> shader::ViewNameShift) + following * sizeof(State);
    return {memory, memory.Load<State>(dispatch.bases.bindlessSurfaceState + offset)};
}

}  // namespace sim
