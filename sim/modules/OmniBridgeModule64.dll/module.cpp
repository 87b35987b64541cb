#include <map>
#include <memory>

#include "base/bytes.h"
#include "sim/modules/OmniBridgeModule64.dll/clang.h"
#include "sim/modules/OmniBridgeModule64.dll/kernel.h"
#include "sim/modules/kernel_compiler_control.h"

// The stand-in for the compiler adapter module. Its kernels are really compiled, for the host, and the
// simulated GPU runs them. It keeps track of what the driver has not released.

namespace sim::opencl {

using namespace siblings;
using Call = KernelCompilerControl::Call;

namespace {

std::vector<u8> Precompile(const std::string& text, const std::string& options, BinaryForm form);

KernelCompilerControl control{Precompile};
// What the driver has not released, by the pointer that it passes to the release; guarded by the control's
// mutex.
std::map<const void*, std::shared_ptr<const void>> unreleased;

void Enter(Call call) {
    if (control.onCall) control.onCall(call);
}

void Register(const void* name, std::shared_ptr<const void> memory) {
    const std::lock_guard lock(control.mutex);
    unreleased.emplace(name, std::move(memory));
    control.live = unreleased.size();
}

void Unregister(const void* name) {
    {
        const std::lock_guard lock(control.mutex);
        control.last.released = name;
        if (unreleased.erase(name) == 0) control.misuse += "a kernel was released that is not the module's; ";
        control.live = unreleased.size();
    }
    Enter(Call::Release);
}

// Null when the compile fails.
template <class MakeKernelBinary>
std::shared_ptr<CompiledKernel> Compile(std::string_view code, std::string_view options,
                                        MakeKernelBinary make) {
    ++control.compiles;
    Enter(Call::Compile);
    std::shared_ptr<CompiledKernel> kernel;
    const auto compile = [&] {
        {
            const std::lock_guard lock(control.mutex);
            control.last.code = code;
            control.last.options = options;
        }
        try {
            kernel = std::make_shared<CompiledKernel>(make());
        } catch (const CompileError& error) {
            const std::lock_guard lock(control.mutex);
            control.errors +=
                std::string(error.what()) + "\nThe options were: " + std::string(options) + "\n";
        }
    };
    control.runCompiler(std::ref(compile));
    return kernel;
}

constexpr KernelForm KzForm{Addressing::BindingTable, ArgumentLayout::Fixed, true};

std::vector<u8> Precompile(const std::string& text, const std::string& options, BinaryForm form) {
    const Addressing ofViews = form.isForMetaCommand ? Addressing::BindingTable : Addressing::Bindless;
    const KernelBinary binary =
        MakeBinary(text, options,
                   {form.takesAddresses ? Addressing::Stateless : ofViews,
                    form.argumentsComeFirst ? ArgumentLayout::First : ArgumentLayout::Fixed},
                   control.clangRuns);
    const u8* bytes = reinterpret_cast<const u8*>(&binary);
    return {bytes, bytes + sizeof binary};
}

// Later calls get only the handle, so it contains the number of the GPU's threads.
template <class Holder>
u32 Initialize(const ddi::PlatformDescription* platform, const CompilerPlatformArgs* arguments,
               Holder* holder) {
    ++control.initializations;
    Enter(Call::Initialize);
    const std::lock_guard lock(control.mutex);
    control.last.initializedFor = *platform;
    holder->handle = CompilerHandle{u64{0xC0DE} << 48 | base::Load<u16>(arguments->hardware, 4)};
    return control.refusesToInitialize;
}

u32 InitializeOcl(const ddi::PlatformDescription* platform, const CompilerPlatformArgs* arguments,
                  const CompilerInitOptions*, OclCompilerHolder* holder) {
    return Initialize(platform, arguments, holder);
}

u32 CompileOcl(CompilerHandle handle, const OclCompileRequest* request, SignatureProgram* signature,
               KernelBinaryRecord* record, CompileStatistics*) {
    const std::string_view code(reinterpret_cast<const char*>(request->code.data), request->code.count);
    const std::string_view options(request->options.data, request->options.count);
    const auto kernel = Compile(code, options, [&] {
        {
            const std::lock_guard lock(control.mutex);
            control.last.commandLine.assign(request->commandLine.data, request->commandLine.count);
            control.last.takesViews = request->takesViews != 0;
        }
        if (options.find(" -clbin ") != options.npos) return ReadBinary(code);
        if (options.find(" -kzc ") != options.npos)
            return MakeBinary(code, options, KzForm, control.clangRuns);
        const Addressing addressing = request->takesViews ? Addressing::Bindless : Addressing::Stateless;
        return MakeBinary(code, options, {addressing, ArgumentLayout::Packed}, control.clangRuns);
    });
    if (kernel == nullptr) return 1;
    Register(kernel.get(), kernel);
    kernel->Describe(*record, *signature, static_cast<u16>(handle));
    if (control.onKernel) control.onKernel(*record, *signature);
    return 0;
}

void ReleaseOcl(KernelBinaryRecord* record, OclCompilerHolder*, SignatureProgram*, u8*) {
    Unregister(reinterpret_cast<const void*>(record->program.head.moduleProgram));
}

// Even a failed compile returns a result that must be released.
void CompileKz(CompilerHandle, const u8* source, u32 sourceBytes, const char* optionText, u64 optionBytes,
               u64, u64, const KzCompileResult** result) {
    const std::string_view code(reinterpret_cast<const char*>(source), sourceBytes),
        options(optionText, optionBytes);
    const auto kernel =
        Compile(code, options, [&] { return MakeBinary(code, options, KzForm, control.clangRuns); });
    if (kernel == nullptr) {
        const auto failure = std::make_shared<KzCompileResult>();
        Register(failure.get(), failure);
        *result = failure.get();
        return;
    }
    KzKernelDescription& description = kernel->DescribeKz();
    if (control.onKzKernel) control.onKzKernel(description);
    Register(&kernel->kzResult, kernel);
    *result = &kernel->kzResult;
}

void ReleaseKz(const KzCompileResult** result, SprvCompilerHolder*) {
    Unregister(*result);
}

template <class Holder>
void CloseInterface(Holder*) {
    ++control.closings;
}

void NoteOpening(const ddi::PlatformDescription& platform) {
    const std::lock_guard lock(control.mutex);
    control.last.openedFor = platform;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] void OpenCompilerDX_OCL(const OclOpenArgs* arguments) {
    NoteOpening(arguments->platform);
    *arguments->entries = {.Initialize = InitializeOcl,
                           .Compile = CompileOcl,
                           .Release = ReleaseOcl,
                           .Close = CloseInterface<OclCompilerHolder>};
}

extern "C" [[gnu::visibility("default")]] void OpenCompilerSPRV(const SprvOpenArgs* arguments) {
    NoteOpening(arguments->platform);
    *arguments->entries = {.Initialize = Initialize<SprvCompilerHolder>,
                           .Compile = CompileKz,
                           .Release = ReleaseKz,
                           .Close = CloseInterface<SprvCompilerHolder>};
}

extern "C" [[gnu::visibility("default")]] KernelCompilerControl* GetKernelCompilerControl() {
    return &control;
}

}  // namespace sim::opencl
