#include "pipeline/command_signature.h"

#include "core/adapter.h"
#include "core/device.h"
#include "ddi/draws.h"
#include "pipeline/command_template.h"
#include "pipeline/patch_shaders.h"
#include "pipeline/root_signature.h"
#include "shader/device_compilers.h"

namespace BRIVO {

namespace {

siblings::InternalKernelPatches PatchesOf(const CommandTemplate& built) {
    const auto bytesOf = [](const auto& values) { return static_cast<u32>(std::span(values).size_bytes()); };
    return {
        built.commands.data(),
        built.commandPatches.data(),
        built.rootPatches.empty() ? nullptr : built.rootPatches.data(),
        built.header.data(),
        {built.Bytes(), bytesOf(built.commandPatches), bytesOf(built.rootPatches), bytesOf(built.header)}};
}

}  // namespace

CommandSignature::CommandSignature(Device& device, const ddi::CommandSignatureDescription& description)
    : byteStride(description.byteStride), descriptorPool_(device.memory, MemoryKind::DynamicState) {
    if (description.argumentCount == 0) return;
    const HandleRecord* root = description.rootSignature;
    const ArgumentLayout layout{{Require(description.arguments), description.argumentCount},
                                byteStride,
                                root != nullptr ? &ObjectFromHandle<RootSignature>(root) : nullptr};
    Classify(layout);
    using Argument = ddi::IndirectArgument;
    if (hasDispatch || !(layout.Has(Argument::DispatchMesh) || layout.Has(Argument::DispatchRays)))
        BuildKernels(device, layout);
}

void CommandSignature::Classify(const ArgumentLayout& layout) {
    using Argument = ddi::IndirectArgument;
    firstIsDraw = layout.arguments.front().type == Argument::Draw;
    hasDrawIndexed = layout.Has(Argument::DrawIndexed);
    hasDispatch = layout.Has(Argument::Dispatch);
    hasRootArguments = layout.HasRootArguments();
    hasIndexBufferView = layout.Has(Argument::IndexBufferView);
    if (layout.rootSignature != nullptr) rootArgumentSize = layout.rootSignature->ArgumentBytes();
    for (const Argument& argument : layout.arguments) {
        if (argument.type >= Argument::VertexBufferView && argument.type <= Argument::DispatchMesh)
            isSimple = false;
        if (argument.type != Argument::VertexBufferView) continue;
        if (argument.slot >= ddi::MaxVertexBufferViews) throw Exception(E_INVALIDARG);
        vertexBufferSlots |= 1u << argument.slot;
    }
}

void CommandSignature::BuildKernels(Device& device, const ArgumentLayout& layout) {
    const siblings::SignatureRequest request{&PatchShaderBindings(), nullptr, false};
    const auto bindings =
        Compile<&ShaderCompilerEntryTable::CreateSignatureProgram>(device.adapter.compiler, &request);
    descriptors_.emplace(descriptorPool_);

    const auto build = [&](Variant variant, CommandTemplate built) {
        const auto program = device.compilers->compute.CompileInternalKernel(
            hasDispatch ? DispatchPatchShader() : DrawPatchShader(), bindings.record, PatchesOf(built));
        patchKernels_[variant].emplace(
            PatchKernel{{device, program.record, bindings.record, *descriptors_}, built.Bytes()});
        rootDescriptorIndex_ = std::move(built.rootDescriptorIndex);
    };
    if (hasDispatch) {
        build(General, BuildDispatchTemplate(device, layout, false));
        build(SwappedDispatch, BuildDispatchTemplate(device, layout, true));
    } else {
        constexpr Stage TwoStages[] = {Stage::Vertex, Stage::Pixel};
        build(General, BuildDrawTemplate(device, layout, Stages));
        if (hasRootArguments) build(VertexAndPixel, BuildDrawTemplate(device, layout, TwoStages));
    }
}

u32 CommandSignature::LookupRootPatchIndex(u32 rootOffset) const {
    const auto found = rootDescriptorIndex_.find(rootOffset);
    return found != rootDescriptorIndex_.end() ? found->second : RunTimeParameters::NoPatch;
}

}  // namespace BRIVO
