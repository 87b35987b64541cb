#include "sim/gpu/on_chip_memory.h"

#include <algorithm>

#include "sim/gpu/gpu.h"

namespace sim {

u64 OnChipMemory::ConstantBytes(u32 division) const {
    return u64{slices} * std::min((division >> 1 & 0x7F) * unitBytes, maxConstants);
}

void CheckOnChipMemory(const Dispatch& dispatch, const OnChipMemory& memory, u32 division) {
    constexpr u32 RegisterBytes = 32, ReservedBytes = 64 * RegisterBytes;
    const Command* frontEnd = dispatch.state->Find("CmdComputeFrontEnd");
    if (frontEnd == nullptr || dispatch.state->Find("CmdKernelDescriptorLoad") == nullptr) return;
    const auto refuseIf = [&](bool isWrong, const char* what) {
        if (isWrong) throw GpuFault("The dispatch at " + Hex(dispatch.command->address) + " " + what + ".");
    };

    const std::array<u32, 8>& kernel = dispatch.descriptor;
    const bool hasLocalMemory = (kernel[6] >> 16 & 0x1F) != 0;
    refuseIf(hasLocalMemory && (division & 1) == 0,
             "needs local memory, but no on-chip memory is assigned to it");

    const u32 threads = kernel[6] & 0x3FF, walkedThreads = ((*dispatch.command)[4] >> 8 & 0x3F) + 1;
    refuseIf(threads != walkedThreads, "starts another number of threads than its kernel's descriptor has");

    const u64 constantBytes = u64{(kernel[7] & 0xFF) + threads * (kernel[5] >> 16)} * RegisterBytes;
    refuseIf(constantBytes > dispatch.indirectDataSize, "loads more constants than it is given");

    const u64 entries = (*frontEnd)[3] >> 8 & 0xFF, entryBytes = u64{(*frontEnd)[5] >> 16} * RegisterBytes;
    refuseIf(constantBytes > entryBytes, "has constants that do not fit into the front end's entries");
    refuseIf(entries > 1 && entries * entryBytes + ReservedBytes > memory.ConstantBytes(division),
             "has front-end entries that do not fit into the on-chip memory for constants");
}

}  // namespace sim
