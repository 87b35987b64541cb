#include "ml/kernels/ml_kernel.h"

#include "core/adapter.h"
#include "core/device.h"
#include "shader/kernel_builder.h"
#include "shader/kernel_layout.h"
#include "shader/patch_tokens.h"

namespace BRIVO {

namespace {

KernelBuilder BuilderOf(Device& device) {
    return {device.adapter.kernelCompiler, *device.programCache};
}

// An offset that does not fit into 16 bits becomes the largest one, which recording refuses.
template <class OffsetOf>
void NoteArguments(MlKernel::DispatchState& state, u64 count, OffsetOf&& offsetOf) {
    state.argumentCount = static_cast<u32>(std::min<u64>(count, state.argumentOffsets.size()));
    for (u32 i = 0; i < state.argumentCount; ++i)
        state.argumentOffsets[i] = static_cast<u16>(std::min<u64>(offsetOf(i), 0xFFFF));
}

}  // namespace

bool MlKernel::PrepareMlKernelDispatch(Device& device, const KernelCode& code, std::span<const u8> key) {
    if (code.kind != MlKernelCodeKind::OpenClSource) return false;  // others are cached under their options
    return BuilderOf(device).TakeFromCache(code, key, [&](const KernelProgram& program) {
        TakeOpenClProgram(device, program);
        // The code is in GPU memory now. Of everything else, dispatches need only the payload.
        const std::size_t bytes = state_.payload.size();
        auto payload = std::make_shared_for_overwrite<u8[]>(bytes);
        base::CopyBytes(state_.payload, payload.get());
        state_.payload = {payload.get(), bytes};
        programMemory_ = std::move(payload);
    });
}

void MlKernel::CompileMlKernel(Device& device, const KernelCode& code, std::span<const u8> key,
                               std::string options) {
    switch (code.kind) {
        case MlKernelCodeKind::OpenClSource:
            if (auto program = BuilderOf(device).CompileAndStore(code, key, options)) {
                programMemory_ = std::move(program->memory);
                return TakeOpenClProgram(device, program->record);
            }
            throw Exception(E_FAIL);
        case MlKernelCodeKind::KzSource:
        case MlKernelCodeKind::Binary:
            return BuildKernelOptions(device, code, std::move(options));
    }
    throw Exception(DXGI_ERROR_UNSUPPORTED);
}

void MlKernel::TakeOpenClProgram(Device& device, const KernelProgram& program) {
    NoteArguments(state_, ArgumentCountOf(program),
                  [&](u32 argument) { return ArgumentOffsetOf(program, argument); });
    kernelId_ = Instrumentation::NextSerial();
    InitMlKernelHardwareState(device, program);
}

void MlKernel::BuildKernelOptions(Device& device, const KernelCode& code, std::string options) {
    KernelBuilder::Result program = BuilderOf(device).BuildKzShader(code, std::move(options));
    if (!program || program->record.kernel.program.constantBytes == 0)
        throw Exception(DXGI_ERROR_UNSUPPORTED);
    siblings::KernelBinaryRecord& kernel = program->record.kernel;
    const KernelNeeds needs = ScanKernelPatchTokens(kernel);
    // A binary for a meta-command takes its buffers either as addresses or as views. One that needs both was
    // made for something else.
    if (code.kind == MlKernelCodeKind::Binary && needs.hasStatelessBuffers && needs.hasStatefulBuffers)
        throw Exception(DXGI_ERROR_UNSUPPORTED);
    const FixedArguments arguments{needs.argumentsComeFirst};
    const u64 count = ArgumentCountOf(program->record);
    NoteArguments(state_, count, [&](u32 argument) { return arguments.OffsetOf(argument); });
    SetArgumentBytes(kernel.program, arguments.Bytes(count));
    programMemory_ = std::move(program->memory);
    InitMlKernelHardwareState(device, program->record);
}

void MlKernel::InitMlKernelHardwareState(Device& device, const KernelProgram& compiled) {
    const siblings::CompiledCsProgram& program = compiled.kernel.program;
    const siblings::Kernel code = program.kernels[0];
    ComputeKernel& commands = state_.commands;
    commands.TakeCommandsOf(program);

    if (const u64 size = ScratchBytesFor(device.switches, program.head.scratchBytes); size != 0)
        scratch_ = device.scratch.Take(size);
    commands.frontEnd.Set(CmdComputeFrontEnd::Scratch, scratch_ ? static_cast<u32>(scratch_->gpuAddress) : 0);
    device.programs.Put({code.data, code.count}, code_);
    commands.descriptor.Set(KernelDescriptor::Code, static_cast<u32>(code_.gpuAddress));
    commands.walker.Set(CmdComputeWalker::IndirectDataSize, program.constantBytes);
    commands.DivideStageData(device.switches.StageDataSize(commands.Mode().StageDataSize()),
                             program.constantBytes);

    state_.argumentBytes = ArgumentBytesOf(program);
    state_.payload = {program.defaultConstants.data, program.constantBytes - state_.argumentBytes};
    device.adapter.instrumentation.ReportKernelToInstrumentation(
        device, kernelId_, siblings::VtrakKernelReport::Kind::Compute, commands.walker.SimdWidth(),
        Instrumentation::ComputeKernelIdentifier(kernelId_), {code.data, code.count});
}

HRESULT MlKernel::ReleaseMlKernelObject() {
    const HRESULT result = ReleaseKernelProgram(std::move(programMemory_));
    *this = {};
    return result;
}

HRESULT ReleaseMlKernels(std::initializer_list<MlKernel*> kernels) {
    HRESULT result = S_OK;
    for (MlKernel* kernel : kernels) {
        const HRESULT released = kernel != nullptr ? kernel->ReleaseMlKernelObject() : S_OK;
        if (Failed(released)) result = released;
    }
    return result;
}

}  // namespace BRIVO
