#include "cmdlist/query/query_kernels.h"

#include "cmdlist/command_list.h"
#include "cmdlist/query/query_shaders.h"
#include "core/adapter.h"
#include "shader/device_compilers.h"

namespace BRIVO {

const InternalKernel& QueryResolveKernelSet::PrepareQueryResolvePackage(Device& device, QueryKind kind,
                                                                        ResidencyValue& residency) {
    const bool isOcclusion = kind == QueryKind::Occlusion;
    std::optional<InternalKernel>& kernel = isOcclusion ? occlusion_ : timestamp_;
    // Held while the compiler and the runtime are called, so that several threads build each kernel once.
    const std::lock_guard lock(mutex_);
    if (!kernel) Build(device, isOcclusion ? OcclusionResolveShader() : TimestampResolveShader(), kernel);
    residency.Include(descriptors_->Block());
    residency.Include(*kernel->code.block);
    return *kernel;
}

void QueryResolveKernelSet::Build(Device& device, std::span<const u32> code,
                                  std::optional<InternalKernel>& kernel) {
    if (!descriptorPool_) descriptorPool_.emplace(device.memory, MemoryKind::DynamicState);
    if (!descriptors_) descriptors_.emplace(*descriptorPool_);

    const ShaderCompiler& compiler = device.adapter.compiler;
    const siblings::SignatureRequest request{&QueryResolveBindings(), nullptr, false};
    const auto bindings = Compile<&ShaderCompilerEntryTable::CreateSignatureProgram>(compiler, &request);
    const ShaderHash128 noHash{};
    const auto compiled = Compile<&ShaderCompilerEntryTable::CompileCsProgram>(
        compiler, code.data(), &noHash, &bindings.record, u32{0}, nullptr);
    const auto placed = device.compilers->compute.Place(compiled, {.signature = &bindings.record});
    kernel.emplace(device, placed.record, bindings.record, *descriptors_);
}

void RecordQueryResolveKernel(CommandList& list, QueryKind kind, const QueryRange& range) {
    using Parameter = QueryResolveParameter;
    RecordingState& state = list.state;
    const InternalKernel& kernel =
        list.device.queryResolveKernels->PrepareQueryResolvePackage(list.device, kind, state.residency);
    const CommandSpace constants = kernel.ReserveConstants(list.memory.constants);
    base::Store<u64>(constants.cpu, kernel.OffsetOf(Parameter::Slots), base::CanonicalAddress(range.slots));
    base::Store<u64>(constants.cpu, kernel.OffsetOf(Parameter::Results),
                     base::CanonicalAddress(range.results));
    base::Store<u32>(constants.cpu, kernel.OffsetOf(Parameter::Count), range.count);

    constexpr u32 MaxBytes = 1024;  // two changes of the pipeline and the dispatch
    const HardwareSwitches& switches = list.device.switches;
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    buffer.MakeRoom(MaxBytes);  // so that no failure leaves the wrong pipeline selected
    const PipelineSelectRecord before = state.selection.Selected();
    state.selection.SelectPipeline(ComputeMode, buffer, switches);
    EmitSaveComputeInvocations(buffer);
    kernel.EmitDispatch(buffer, switches, constants, base::DivideUp(range.count, QueriesOfGroup),
                        list.device.PostSyncAddress());
    EmitRestoreComputeInvocations(buffer);
    state.selection.SelectPipeline(before, buffer, switches);
    state.dirty.Set(Dirty::ComputeStateLost);
    state.metaCommandKernels.Forget();
}

}  // namespace BRIVO
