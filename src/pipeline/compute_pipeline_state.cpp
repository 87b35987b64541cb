#include "pipeline/compute_pipeline_state.h"

#include <algorithm>

#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/root_signature.h"
#include "pipeline/stage_constants.h"
#include "shader/device_compilers.h"

namespace BRIVO {

using siblings::CompiledCsProgram;

namespace {

ComputeTarget TargetOf(const RootSignature* signature, u64 runtimeHandle, const BuildRequest& request) {
    ComputeTarget target{.runtimePipeline = runtimeHandle,
                         .compileMode = request.mode,
                         .isRebuilt = request.isTwin || request.variant != nullptr};
    if (signature != nullptr) {
        target.signature = &signature->Layout();
        target.signatureHash = signature->DescriptionHash();
        target.signatureIdentity = signature->Identity();
    }
    if (request.variant != nullptr) target.options = request.variant->Of(ddi::ShaderKind::Compute);
    return target;
}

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

ComputePipelineState::ComputePipelineState(Device& ofDevice, const ComputeShader& ofShader,
                                           const RootSignature* ofSignature, u64 ofRuntimeHandle,
                                           const BuildRequest& request)
    : PipelineState(ofDevice, ComputeMode, request),
      shader(ofShader),
      signature(ofSignature),
      runtimeHandle(ofRuntimeHandle),
      compiled(device.compilers->compute.CompileComputeShader(shader.source,
                                                              TargetOf(signature, runtimeHandle, request))) {
    const CompiledCsProgram& record = compiled.program.record;
    kernel = KernelOf(record);
    isWide = record.tail.dispatchMode == siblings::ProgramTail::WideDispatch;
    PlaceCode(record);
    PlaceScratch(record.head.scratchBytes);
    CollectConstants(record);
    DivideStageData();
    if (device.adapter.instrumentation.IsAttached()) {
        ReportKernel(siblings::VtrakKernelReport::Kind::Compute, kernel.walker.SimdWidth(),
                     KernelIdentifier(), BytesOf(record.kernels[0]));
    }

    if (compiled.compileMode != BuildMode::Final) {
        ExpectTwin(compiled.compileMode);
    } else if (request.variant == nullptr && !isWide && TracksRootValues(device)) {
        TrackedRootTables tables;
        tables[static_cast<u32>(shader.kind)] =
            BuildShaderDerivativeInfo(device, shader.kind, record.head, signature);
        AllowVariants(std::move(tables));
    }
}

ComputePipelineState::~ComputePipelineState() {
    DetachAsyncBuildRecord();
}

std::unique_ptr<PipelineState> ComputePipelineState::Rebuild(const BuildRequest& request) const {
    return std::make_unique<ComputePipelineState>(device, shader, signature, runtimeHandle, request);
}

void ComputePipelineState::PlaceCode(const CompiledCsProgram& program) {
    places_.code = device.programs.Put(BytesOf(program.kernels[0]));
    kernel.descriptor.Set(KernelDescriptor::Code, static_cast<u32>(places_.code.gpuAddress));
    if (program.tail.data.count != 0) places_.data = device.programData.Put(BytesOf(program.tail.data));
}

void ComputePipelineState::PlaceScratch(u32 bytesOfThread) {
    constexpr u32 Factor = 7;
    const u64 size = Factor * device.switches.hardwareThreads * bytesOfThread;
    if (size == 0) return;
    const u32 code = kernel.frontEnd.Get(CmdComputeFrontEnd::ScratchOfThread);
    // The system routine may save a kernel that those of other shaders would then overwrite.
    const u64 address = device.switches.systemRoutine ? device.scratch.Find(shader.buffers, code, size)
                                                      : device.scratch.Find(shader.kind, code, size);
    kernel.frontEnd.Set(CmdComputeFrontEnd::Scratch, static_cast<u32>(address));
}

void ComputePipelineState::CollectConstants(const CompiledCsProgram& program) {
    const std::span<const u8> defaults = BytesOf(program.defaultConstants);
    const u32 driverBytes = program.tail.driverConstantSlots * RegisterBytes;
    const u32 restBytes = driverBytes + static_cast<u32>(defaults.size());
    constants.size = std::max<u32>(program.constantBytes, restBytes);
    constants.argumentBytes = constants.size - restBytes;
    constants.rest.resize(base::AlignUp(restBytes, RegisterBytes));
    std::ranges::copy(defaults, constants.rest.begin() + driverBytes);
    const DriverValues values{.dataAddress = places_.data.gpuAddress,
                              .firstSampler = signature != nullptr ? signature->FirstStaticSampler() : 0};
    constants.heapAddress = WriteDriverConstants(program.tail, values, constants.rest.data());
}

void ComputePipelineState::DivideStageData() {
    const bool usesLocalMemory = kernel.descriptor.Get(KernelDescriptor::LocalMemory) != 0;
    if (usesLocalMemory) mode = ComputeModeWithLocalMemory;

    const u32 registers = base::DivideUp(constants.size, RegisterBytes);
    const u32 entries = StageDataEntries(device.switches.StageDataSize(mode.StageDataSize()), registers);
    kernel.frontEnd.Set(CmdComputeFrontEnd::StageDataEntries, entries);
    kernel.frontEnd.Overwrite(CmdComputeFrontEnd::StageDataEntrySize, registers);
    kernel.walker.Set(CmdComputeWalker::IsIndirect, false);
    kernel.walker.Set(CmdComputeWalker::IsPredicated, true);
    kernel.walker.Set(CmdComputeWalker::IndirectDataSize, base::AlignUp(constants.size, 64));
}

}  // namespace BRIVO
