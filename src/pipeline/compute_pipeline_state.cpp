#include "pipeline/compute_pipeline_state.h"

#include <algorithm>

#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/injected_compute.h"
#include "pipeline/root_signature.h"
#include "pipeline/stage_constants.h"
#include "pipeline/stored_pipeline.h"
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
    if (request.stored != nullptr) target.stored = &request.stored->Compute()->program;
    return target;
}

// An application's request to inject a kernel is for a new pipeline state, never for the twin or a variant of
// an existing one.
ComputeProgramState CompileProgram(Device& device, const ComputeShader& shader,
                                   const RootSignature* signature, const ComputeTarget& target) {
    if (!target.isRebuilt) {
        if (auto injected = CompileInjectedKernel(device, signature)) return std::move(*injected);
    }
    return device.compilers->compute.CompileComputeShader(shader.source, target);
}

}  // namespace

ComputePipelineState::ComputePipelineState(Device& ofDevice, const ComputeShader& ofShader,
                                           const RootSignature* ofSignature, u64 ofRuntimeHandle,
                                           const BuildRequest& request)
    : PipelineState(ofDevice, ComputeMode, request),
      shader(ofShader),
      signature(ofSignature),
      runtimeHandle(ofRuntimeHandle),
      compiled(CompileProgram(device, shader, signature, TargetOf(signature, runtimeHandle, request))) {
    const CompiledCsProgram& record = compiled.program.record;
    kernel.TakeCommandsOf(record);
    swapsGroupCounts = record.tail.dispatchMode == siblings::ProgramTail::SwapsGroupCounts;
    PlaceCode(record);
    PlaceScratch(record.head.scratchBytes);
    CollectConstants(record);
    DivideStageData();
    if (device.adapter.instrumentation.IsAttached()) {
        ReportKernel(siblings::VtrakKernelReport::Kind::Compute, kernel.walker.SimdWidth(),
                     Instrumentation::ComputeKernelIdentifier(serial), BytesOf(record.kernels[0]));
    }

    if (compiled.compileMode != BuildMode::Final) {
        ExpectTwin(compiled.compileMode);
    } else if (!compiled.isInjected && request.variant == nullptr && !swapsGroupCounts &&
               TracksRootValues(device)) {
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
    device.programs.Put(BytesOf(program.kernels[0]), places_.code);
    kernel.descriptor.Set(KernelDescriptor::Code, static_cast<u32>(places_.code.gpuAddress));
    if (program.tail.data.count != 0) device.programData.Put(BytesOf(program.tail.data), places_.data);
}

void ComputePipelineState::PlaceScratch(u32 bytesOfThread) {
    const u64 size = ScratchBytesFor(device.switches, bytesOfThread);
    if (size == 0) return;
    const u32 code = kernel.frontEnd.Get(CmdComputeFrontEnd::ScratchOfThread);
    // With the system routine, a kernel can be preempted. Kernels of other shaders would then overwrite its
    // scratch memory if they shared it.
    const u64 address = device.switches.systemRoutine ? device.scratch.Find(shader.buffers, code, size)
                                                      : device.scratch.Find(shader.kind, code, size);
    kernel.frontEnd.Set(CmdComputeFrontEnd::Scratch, static_cast<u32>(address));
}

void ComputePipelineState::CollectConstants(const CompiledCsProgram& program) {
    const std::span<const u8> defaults = BytesOf(program.defaultConstants);
    const u32 driverBytes = program.tail.driverConstantSlots * RegisterBytes;
    // If the default constants have a size but no data, they are 0.
    const u32 restBytes = driverBytes + program.defaultConstants.count;
    constants.size = std::max<u32>(program.constantBytes, restBytes);
    constants.argumentBytes = constants.size - restBytes;
    constants.rest.resize(base::AlignUp(restBytes, RegisterBytes));
    base::CopyBytes(defaults, constants.rest.data() + driverBytes);
    const DriverValues values{.dataAddress = places_.data.gpuAddress,
                              .firstSampler = signature != nullptr ? signature->FirstStaticSampler() : 0};
    constants.heapAddress = WriteDriverConstants(program.tail, values, constants.rest.data());
}

void ComputePipelineState::DivideStageData() {
    mode = kernel.Mode();
    kernel.DivideStageData(device.switches.StageDataSize(mode.StageDataSize()), constants.size);
    kernel.walker.Set(CmdComputeWalker::IsIndirect, false);
    kernel.walker.Set(CmdComputeWalker::IsPredicated, true);
    kernel.walker.Set(CmdComputeWalker::IndirectDataSize, base::AlignUp(constants.size, 64));
}

}  // namespace BRIVO
