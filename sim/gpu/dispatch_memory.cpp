#include "sim/gpu/dispatch_memory.h"

#include <algorithm>

#include "sim/shader/token_kernel.h"

namespace sim {

namespace {

// Dwords of a kernel's descriptor
constexpr u32 CodeDword = 0, ConstantsDword = 5, LocalMemoryDword = 6, SharedConstantsDword = 7;

}  // namespace

u64 DispatchMemory::CodeAddress() const {
    return dispatch.bases.instructions + (dispatch.descriptor[CodeDword] & ~63u);
}

u32 DispatchMemory::LocalMemoryBytes() const {
    const u32 code = dispatch.descriptor[LocalMemoryDword] >> 16 & 0x1F;  // 1 KB, 2 KB, 4 KB and so on
    return code == 0 ? 0 : 512u << code;
}

// The size of the constants that all threads share and of those that each thread has for itself.
u64 DispatchMemory::ConstantBytes() const {
    constexpr u32 RegisterBytes = 32;
    const std::array<u32, 8>& words = dispatch.descriptor;
    const u32 threads = words[LocalMemoryDword] & 0x3FF;
    const u64 loaded =
        u64{(words[SharedConstantsDword] & 0xFF) + threads * (words[ConstantsDword] >> 16)} * RegisterBytes;
    return std::min<u64>(loaded, dispatch.indirectDataSize);
}

u64 DispatchMemory::AddressOfConstants(u64 offset, u64 size) const {
    if (offset + size > ConstantBytes()) {
        throw GpuFault("A kernel needs " + std::to_string(offset + size) + " bytes of constants and gets " +
                       std::to_string(ConstantBytes()) + ".");
    }
    return dispatch.indirectData + offset;
}

SurfaceView DispatchMemory::ViewNamed(u32 name, Cache cache, u64 following) const {
    using State = std::array<u32, 16>;
    const u64 offset = (name >> shader::ViewNameShift) + following * sizeof(State);
    const u64 address = dispatch.bases.bindlessSurfaceState + offset;
    return {memory.Through(cache), memory.Through(Cache::State).Load<State>(address)};
}

}  // namespace sim
