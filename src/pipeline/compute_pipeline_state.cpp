#include "pipeline/compute_pipeline_state.h"

#include <algorithm>

#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/root_signature.h"

namespace BRIVO {

using siblings::CompiledCsProgram;

namespace {

constexpr u32 RegisterBytes = 32;  // bytes

// The commands that a compiled program brings.
ComputeKernel KernelOf(const CompiledCsProgram& program) {
    return {
        .frontEnd = base::Load<CmdComputeFrontEnd>(&program, offsetof(CompiledCsProgram, frontEnd)),
        .descriptor =
            base::Load<KernelDescriptor>(&program, offsetof(CompiledCsProgram, interfaceDescriptor)),
        .walker = base::Load<CmdComputeWalker>(&program, offsetof(CompiledCsProgram, walker)),
    };
}

// How many sets of constants the GPU holds on the chip.
u32 StageDataEntries(u32 stageDataBytes, u32 registersOfOne) {
    constexpr u32 Reserved = 64, Most = 128;
    const u32 registers = stageDataBytes / RegisterBytes;
    if (registersOfOne == 0 || registers <= Reserved) return 1;
    return std::clamp((registers - Reserved) / registersOfOne, 1u, Most);
}

}  // namespace

ComputePipelineState::ComputePipelineState(Device& device, const ComputeShader& shader,
                                           const RootSignature* signature, u64 runtimeHandle)
    : PipelineState{ComputeMode}, scratch_(nullptr, {}) {
    ComputeTarget target{.runtimePipeline = runtimeHandle};
    if (signature != nullptr) {
        target.signature = &signature->Layout();
        target.signatureHash = signature->DescriptionHash();
    }
    const ComputeProgram program = device.computeCompiler.CompileComputeShader(shader.source, target);
    const CompiledCsProgram& record = program.program.record;
    kernel = KernelOf(record);
    isWide = record.tail.dispatchMode == siblings::ProgramTail::WideDispatch;
    PlaceCode(device, record);
    PlaceScratch(device, record.head.scratchBytes);
    CollectConstants(record, signature != nullptr ? signature->FirstStaticSampler() : 0);
    DivideStageData(device.switches);
    ReportKernel(device, record.kernels[0]);
}

void ComputePipelineState::PlaceCode(Device& device, const CompiledCsProgram& program) {
    if (const siblings::Kernel code = program.kernels[0]; code.data != nullptr) {
        code_ = device.programs.Put({code.data, code.count});
        kernel.descriptor.Set(KernelDescriptor::Code, static_cast<u32>(code_.gpuAddress));
    }
    if (const auto data = program.tail.data; data.count != 0)
        data_ = device.programData.Put({data.data, data.count});
}

void ComputePipelineState::PlaceScratch(Device& device, u32 bytesOfThread) {
    constexpr u32 Factor = 7;
    const HardwareSwitches& switches = device.switches;
    const u64 size = Factor * switches.hardwareThreads * bytesOfThread;
    if (size == 0) return;
    u64 address;
    if (switches.systemRoutine) {  // it may save a kernel that others would then overwrite
        scratch_ = device.scratch.Take(size);
        address = scratch_->gpuAddress;
    } else {
        const u32 sizeCode = kernel.frontEnd.Get(CmdComputeFrontEnd::ScratchOfThread);
        address = device.scratch.Find(ddi::ShaderKind::Compute, sizeCode, size);
    }
    kernel.frontEnd.Set(CmdComputeFrontEnd::Scratch, static_cast<u32>(address));
}

void ComputePipelineState::CollectConstants(const CompiledCsProgram& program, u32 firstSampler) {
    const siblings::ProgramTail& tail = program.tail;
    std::vector<u8>& rest = constants.rest;
    const auto offsetOf = [&tail](siblings::DriverConstant constant) {
        return tail.auxEntries.data[constant.entry].offset;
    };
    rest.resize(tail.driverConstantSlots * RegisterBytes);
    if (tail.addressA.isUsed != 0)
        base::Store<u64>(rest.data(), offsetOf(tail.addressA), base::CanonicalAddress(data_.gpuAddress));
    if (tail.valueD.isUsed != 0) base::Store<u32>(rest.data(), offsetOf(tail.valueD), firstSampler);
    if (tail.heapBase.isUsed != 0) constants.heapAddress = offsetOf(tail.heapBase);

    const auto defaults = program.defaultConstants;
    rest.insert(rest.end(), defaults.data, defaults.data + defaults.count);
    constants.size = std::max<u32>(program.constantBytes, static_cast<u32>(rest.size()));
    constants.argumentBytes = constants.size - static_cast<u32>(rest.size());
    rest.resize(base::AlignUp(rest.size(), RegisterBytes));
}

void ComputePipelineState::DivideStageData(const HardwareSwitches& switches) {
    const bool usesLocalMemory = kernel.descriptor.Get(KernelDescriptor::LocalMemory) != 0;
    if (usesLocalMemory) mode = ComputeModeWithLocalMemory;

    const u32 registers = (constants.size + RegisterBytes - 1) / RegisterBytes;
    const u32 entries = StageDataEntries(switches.StageDataSize(mode.StageDataSize()), registers);
    kernel.frontEnd.Set(CmdComputeFrontEnd::StageDataEntries, entries);
    kernel.frontEnd.Overwrite(CmdComputeFrontEnd::StageDataEntrySize, registers);
    kernel.walker.Set(CmdComputeWalker::IsIndirect, false);
    kernel.walker.Set(CmdComputeWalker::IsPredicated, true);
    kernel.walker.Set(CmdComputeWalker::IndirectDataSize, base::AlignUp(constants.size, 64));
}

void ComputePipelineState::ReportKernel(Device& device, const siblings::Kernel& code) const {
    const auto report = device.adapter.instrumentation.Tool().ReportKernel;
    if (report == nullptr) return;
    constexpr u32 Compute = 5;
    constexpr u8 Nothing[16]{};
    const siblings::VtrakKernelReport kernelReport{
        .kind = Compute,
        .simdWidth = kernel.walker.SimdWidth(),
        .pipeline = serial,
        .size = code.count,
        .identifier = KernelIdentifier(),
        .binary = reinterpret_cast<u64>(code.data),
        .reserved56 = Nothing,
    };
    report(&device, &kernelReport, code.data, code.count);
}

}  // namespace BRIVO
