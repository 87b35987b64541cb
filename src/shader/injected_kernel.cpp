#include "shader/injected_kernel.h"

#include "gpu/compute_state.h"
#include "shader/dxbc_container.h"
#include "shader/kernel_layout.h"
#include "shader/kernel_options.h"
#include "shader/kz_program.h"
#include "shader/patch_tokens.h"

namespace BRIVO {

using namespace siblings;

namespace {

constexpr u32 FirstPlatformCountingBindingTables = 1274;

// The sizes of a dispatch in each dimension, read from the compile options.
class WorkSizes {
  public:
    explicit WorkSizes(std::string_view options) {
        for (u32 dimension = 0; dimension < 3; ++dimension) {
            const char axis = "XYZ"[dimension];
            local_[dimension] = ParseIntegerOption(std::string("-DLWS_SIZE_") + axis + '=', options);
            global_[dimension] = ParseIntegerOption(std::string("-DGWS_SIZE_") + axis + '=', options);
        }
    }

    // Returns the value for the next dimension. Each kind of value counts its own dimensions.
    u32 Next(DataParameterToken::Parameter parameter) {
        const u32 dimension = dimensions_[parameter]++;
        if (dimension >= 3) return 1;
        const u32 local = std::max(local_[dimension], 1u);
        if (parameter == DataParameterToken::GlobalSize) return std::max(global_[dimension], 1u);
        return parameter == DataParameterToken::GroupCount ? global_[dimension] / local : local;
    }

  private:
    u32 local_[3];
    u32 global_[3];
    std::map<DataParameterToken::Parameter, u32> dimensions_;
};

ViewBinding ViewBindingOf(InjectedKernelKind kind, const KernelNeeds& needs) {
    const bool isKz = kind == InjectedKernelKind::CrossCompiledKz;
    if (kind == InjectedKernelKind::OpenClSource) return ViewBinding::AsGiven;
    if (isKz && (needs.hasStatefulBuffers || !needs.hasStatelessBuffers)) return ViewBinding::ByBindingTable;
    return needs.hasStatelessBuffers && needs.hasStatefulBuffers ? ViewBinding::AsGiven
                                                                 : ViewBinding::ByAddress;
}

u64 KernelArgumentCount(const KernelBindings& bindings) {
    return std::max<u64>(bindings.arguments.size(), 1) - 1;
}

template <class OffsetOf>
void AssignKernelArgumentOffsets(KernelBindings& bindings, OffsetOf&& offsetOf) {
    for (std::size_t i = 0; i < bindings.arguments.size(); ++i) {
        KernelBindings::Argument& argument = bindings.arguments[i];
        argument.kernelOffset = i == 0 ? argument.rootOffset : static_cast<u32>(offsetOf(i - 1));
    }
}

void UseFixedArguments(const FixedArguments& layout, CompiledCsProgram& program, KernelBindings& bindings) {
    AssignKernelArgumentOffsets(bindings, [&](u64 argument) { return layout.OffsetOf(argument); });
    SetArgumentBytes(program, layout.Bytes(KernelArgumentCount(bindings)));
}

// Adds a register after the arguments for the values that the driver writes.
void AppendDriverValues(CompiledCsProgram& program, KernelBindings& bindings) {
    const u32 start = ArgumentBytesOf(program);
    for (KernelBindings::Patch& patch : bindings.patches) patch.offset += start;
    SetArgumentBytes(program, start + RegisterBytes);
}

// Each thread of a KZ kernel has one register of constants of its own. The kernel names views by their
// offsets in the heap.
void BindAsKz(CompiledCsProgram& program, KernelBindings& bindings) {
    constexpr Field Length = KernelDescriptor::ConstantsLength;
    program.interfaceDescriptor[Length.dword] = Length.Replace(program.interfaceDescriptor[Length.dword], 1);
    bindings.takesHeapOffsets = true;
}

// Makes the program and its bindings safe for dispatches, which do not check them: cuts off arguments that do
// not fit, and throws if a patch does not. The constants are the arguments and then the payload, even if the
// record declares others.
Program<CompiledCsProgram> Finish(CompiledCsProgram program, std::shared_ptr<const void> memory,
                                  KernelBindings& bindings) {
    if (!CanBeDispatched(program)) throw Exception(E_OUTOFMEMORY);
    const u32 room = ArgumentBytesOf(program);
    for (KernelBindings::Argument& argument : bindings.arguments) {
        argument.kernelOffset = std::min(argument.kernelOffset, room);
        argument.size = std::min(argument.size, room - argument.kernelOffset);
    }
    for (KernelBindings::Patch& patch : bindings.patches) {
        patch.offset -= patch.offset % sizeof(u32);
        if (patch.offset >= room) throw Exception(E_INVALIDARG);
    }
    program.defaultConstants.count = program.constantBytes - room;
    program.tail = {};
    program.head.moduleProgram = 0;  // the shader compiler holds no memory for it
    return {program, std::move(memory)};
}

CsCompileOptions ControlsFrom(std::string_view options) {
    return {.simdWidth = static_cast<u32>(ParseIntegerOption("-DFORCE_CS_SIMD=", options)),
            .registerCount = static_cast<u32>(ParseIntegerOption("-DFORCE_TOTAL_GRF_NUM=", options)),
            .dispatchAlongX = ParseIntegerOption("-DDISPATCH_ALONG_Y=", options) == 0,
            .walkTilesAlongY = ParseIntegerOption("-DFORCE_TILE_Y_WALK=", options) != 0};
}

}  // namespace

Program<CompiledCsProgram> CompileOpenClKernel(CompilerAdapter& compiler, const KernelSourceDesc& source,
                                               KernelBindings& bindings) {
    const bool isKz = source.kind == InjectedKernelKind::CrossCompiledKz;
    const bool isSource = source.kind == InjectedKernelKind::OpenClSource;
    std::string options;
    if (isKz) AppendCrossCompileOptions(compiler.PlatformCode(), options);
    if (source.kind == InjectedKernelKind::OpenClBinary) options = BinaryOption;
    options += source.options;
    WorkSizes sizes(options);
    const bool takesViews = ParseIntegerOption("-DDIRECT_ACCESS=", options) == 0 && isSource;

    auto compiled = compiler.CompileOpenClKernelSource(source.code, options, takesViews);
    if (!compiled || compiled->record.kernel.program.constantBytes == 0) throw Exception(E_OUTOFMEMORY);
    const KernelProgram& kernel = compiled->record;
    CompiledCsProgram program = kernel.kernel.program;

    const KernelNeeds needs = ScanKernelPatchTokens(kernel.kernel);
    for (const DataParameterToken& token : needs.workSizes)
        bindings.patches.push_back({token.offset, sizes.Next(token.parameter)});
    bindings.views = ViewBindingOf(source.kind, needs);
    bindings.countsBindingTable = compiler.PlatformCode() >= FirstPlatformCountingBindingTables;

    if (isSource) {
        if (KernelArgumentCount(bindings) > ArgumentCountOf(kernel)) throw Exception(E_INVALIDARG);
        AssignKernelArgumentOffsets(bindings,
                                    [&](u64 argument) { return ArgumentOffsetOf(kernel, argument); });
    } else {
        UseFixedArguments({needs.argumentsComeFirst}, program, bindings);
    }
    if (needs.argumentsComeFirst) AppendDriverValues(program, bindings);
    if (isKz) BindAsKz(program, bindings);
    return Finish(program, std::move(compiled->memory), bindings);
}

Program<CompiledCsProgram> CompileKzKernel(CompilerAdapter& compiler, const KernelSourceDesc& source,
                                           KernelBindings& bindings, u32 threadLimit) {
    const auto kernel = compiler.CompileKzSource(source.code, " -kz-codegen " + source.options);
    if (kernel == nullptr) throw Exception(E_OUTOFMEMORY);
    CompiledCsProgram program = MakeKzProgram(*kernel, threadLimit);

    for (const KzArgument& argument : std::span(kernel->arguments.data, kernel->arguments.count)) {
        if (argument.kind == KzArgument::AsGiven) bindings.views = ViewBinding::AsGiven;
        if (argument.kind == KzArgument::ByAddress) bindings.views = ViewBinding::ByAddress;
        if (argument.kind == KzArgument::ByBindingTable) bindings.views = ViewBinding::ByBindingTable;
    }
    for (u32 i = 0; i < 3; ++i) {
        const KzPayloadRange range = kernel->payloadRanges[i];
        if (range.isUsed != 0) bindings.patches.push_back({range.offset, kernel->payloadValues[i]});
    }
    UseFixedArguments({}, program, bindings);
    BindAsKz(program, bindings);
    return Finish(program, kernel, bindings);
}

Program<CompiledCsProgram> CompileInjectedKernelContainer(const ShaderCompiler& compiler,
                                                          const SignatureProgram* signature,
                                                          const KernelSourceDesc& source) {
    const std::vector<u32> code = ReadDxbcShaderChunk(source.code);
    const CsCompileOptions controls = ControlsFrom(source.options);
    const ShaderHash128 noHash{};
    return Compile<&ShaderCompilerEntryTable::CompileCsProgram>(
        compiler, code.data(), &noHash, signature, u32{0}, source.options.empty() ? nullptr : &controls);
}

}  // namespace BRIVO
