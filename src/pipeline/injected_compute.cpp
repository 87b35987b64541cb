#include "pipeline/injected_compute.h"

#include "core/adapter.h"
#include "core/device.h"
#include "pipeline/root_signature.h"
#include "resources/extension_request.h"
#include "shader/device_compilers.h"
#include "shader/injected_kernel.h"

namespace BRIVO {

namespace {

// Offsets count from the start of this record; 0 means absent.
struct ShaderRequest {
    u64 gap0;
    u64 codeOffset;
    u64 codeSize;
    // Only with ExtensionFunction::Shader2.
    InjectedKernelKind kind;
    u64 optionsOffset;
};
static_assert(offsetof(ShaderRequest, optionsOffset) == 32);

std::vector<u8> CopyCode(const ExtensionRequest& request, const ShaderRequest& body) {
    // A pipeline state without a kernel could not be dispatched.
    if (body.codeOffset == 0 || body.codeSize == 0) throw Exception(E_INVALIDARG);
    const std::span<const u8> code = request.Payload(body.codeOffset, body.codeSize);
    return {code.begin(), code.end()};
}

std::string CopyOptions(const ExtensionRequest& request, const ShaderRequest& body) {
    if (body.optionsOffset == 0) return {};
    const std::span<const u8> rest = request.PayloadFrom(body.optionsOffset);
    const auto end = std::ranges::find(rest, 0);
    if (end == rest.end()) throw Exception(E_INVALIDARG);
    return {rest.begin(), end};
}

std::unique_ptr<KernelBindings> RootArgumentsOf(const RootSignature* signature) {
    using ddi::RootParameter;
    auto bindings = std::make_unique<KernelBindings>();
    if (signature == nullptr) return bindings;
    for (const RootParameter& parameter : signature->Parameters()) {
        const u32 index = static_cast<u32>(bindings->arguments.size());
        const RootSignature::Argument& argument = signature->ArgumentOf(index);
        const bool isViewTable = index != 0 && argument.tableEncoding != nullptr &&
                                 parameter.table.ranges->type != ddi::DescriptorRangeType::Samplers;
        const u32 size =
            parameter.type == RootParameter::Constants ? parameter.use.extra * sizeof(u32) : sizeof(u64);
        bindings->arguments.push_back({argument.offset, size, isViewTable});
    }
    return bindings;
}

ComputeProgramState CompileReplacementComputeShader(Device& device, const RootSignature* signature,
                                                    const KernelSourceDesc& source) {
    const ComputeTarget target{.signature = signature != nullptr ? &signature->Layout() : nullptr};
    const auto program = CompileInjectedKernelContainer(device.adapter.compiler, target.signature, source);
    return {.program = device.compilers->compute.Place(program, target), .isInjected = true};
}

template <class CompileKernel>
ComputeProgramState CompileWithBindings(Device& device, const RootSignature* signature,
                                        const KernelSourceDesc& source, CompileKernel compile) {
    std::unique_ptr<KernelBindings> bindings = RootArgumentsOf(signature);
    auto program = compile(device.adapter.kernelCompiler, source, *bindings);
    return {.program = std::move(program), .isInjected = true, .bindings = std::move(bindings)};
}

}  // namespace

std::optional<ComputeProgramState> CompileInjectedKernel(Device& device, const RootSignature* signature) {
    if (!IsRequestPendingForComputePipeline()) return std::nullopt;
    const ExtensionRequest request = *PendingExtensionRequest();
    DropExtensionRequest();

    const auto body = request.Read<ShaderRequest>(ExtensionRequest::PayloadOffset);
    const std::vector<u8> code = CopyCode(request, body);
    using enum InjectedKernelKind;
    if (request.Function() == ExtensionFunction::Shader)
        return CompileReplacementComputeShader(device, signature, {Container, code});

    const KernelSourceDesc source{body.kind, code, CopyOptions(request, body)};
    switch (source.kind) {
        case Container:
        case OtherContainer:
            return CompileReplacementComputeShader(device, signature, source);
        case CrossCompiledKz:
        case OpenClSource:
        case OpenClBinary:
            return CompileWithBindings(device, signature, source, CompileOpenClKernel);
        case Kz:
            return CompileWithBindings(device, signature, source, [&](auto&... given) {
                return CompileKzKernel(given..., device.switches.threadLimit);
            });
    }
    throw Exception(DXGI_ERROR_UNSUPPORTED);
}

}  // namespace BRIVO
