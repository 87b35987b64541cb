#include "shader/kz_program.h"

#include "gpu/compute_state.h"

namespace BRIVO {

using namespace siblings;

namespace {

constexpr u32 KiB = 1024;

// The least n with `bytes` <= 2^n KiB.
u32 SizeExponent(u32 bytes) {
    return bytes <= KiB ? 0 : static_cast<u32>(std::bit_width((bytes - 1) / KiB));
}

u32 LocalMemoryCode(u32 bytes) {
    return bytes == 0 || bytes > 64 * KiB ? 0 : SizeExponent(bytes) + 1;
}

void FillKernelDispatchState(const KzKernelDescription& kernel, u32 threadLimit, ComputeKernel& commands) {
    auto& [frontEnd, descriptor, walker] = commands;
    frontEnd.Put(CmdComputeFrontEnd::ScratchOfThread, SizeExponent(kernel.scratchBytes));
    frontEnd.Put(CmdComputeFrontEnd::ThreadLimit, threadLimit - 1);

    constexpr u32 SimdCodes = 3;
    u32 width = 1;
    walker.Put(CmdComputeWalker::LanesOfOtherThreads, ~0u);
    if (kernel.simdCode < SimdCodes) {
        walker.Put(CmdComputeWalker::SimdCode, kernel.simdCode);
        width = walker.SimdWidth();
        const u32 threads = base::DivideUp(kernel.lanes, width);
        walker.Put(CmdComputeWalker::LastThread, threads - 1);
        walker.Put(CmdComputeWalker::LanesOfLastThread, ~0u >> (31 - (kernel.lanes - 1) % width));
        descriptor.Put(KernelDescriptor::Threads, threads);
    }
    // Local IDs take 16 bits for each lane, but at least one register.
    const u32 channelBytes = width * (width == 8 ? 4 : 2);
    descriptor.Put(KernelDescriptor::ConstantsLength,
                   base::DivideUp(kernel.localIdChannels * channelBytes, RegisterBytes));
    descriptor.Put(KernelDescriptor::KernelFlag, kernel.flags);
    descriptor.Put(KernelDescriptor::LocalMemory, LocalMemoryCode(kernel.localMemoryBytes));
    descriptor.Put(KernelDescriptor::HasBarrier, kernel.usesBarrier != 0);
}

}  // namespace

CompiledCsProgram MakeKzProgram(const KzKernelDescription& kernel, u32 threadLimit) {
    CompiledCsProgram program{};
    program.head.programKey = kernel.programKey;
    // The scratch size is rounded up to the power of two that the command's size code stands for.
    if (kernel.scratchBytes != 0)
        program.head.scratchBytes =
            static_cast<u32>(std::min<u64>(u64{KiB} << SizeExponent(kernel.scratchBytes), ~0u));
    program.head.word4 = kernel.word24;
    program.kernels[0] = kernel.kernel;
    if (kernel.hasPayload != 0) program.defaultConstants = {kernel.payload, kernel.payloadBytes};
    program.constantBytes = kernel.payloadBytes;

    ComputeKernel commands{};
    FillKernelDispatchState(kernel, threadLimit, commands);
    base::Store<KernelDescriptor>(&program, offsetof(CompiledCsProgram, interfaceDescriptor),
                                  commands.descriptor);
    base::Store<CmdComputeFrontEnd>(&program, offsetof(CompiledCsProgram, frontEnd), commands.frontEnd);
    base::Store<CmdComputeWalker>(&program, offsetof(CompiledCsProgram, walker), commands.walker);
    return program;
}

}  // namespace BRIVO
