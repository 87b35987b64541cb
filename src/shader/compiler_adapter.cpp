#include "shader/compiler_adapter.h"

#include "shader/compile_platform.h"
#include "shader/kernel_layout.h"
#include "shader/kernel_options.h"
#include "siblings/load.h"

namespace BRIVO {

using namespace siblings;

namespace {

constexpr std::string_view FrontEndCommandLine =
    "clang.exe -cc1 -x cl -fblocks -fno-unroll-loops -triple=spir64 -w -emit-llvm-bc -include opencl-c.h "
    "-include opencl_cth.h -cl-std=CL2.0";

template <class Entries>
void Prepare(CompilerHolder<Entries>& holder, const ddi::FrontEndAdapterBlock& block, u8* status) {
    holder = {.status = status,
              .interfaceVersion = CompilerOpenArgs::Version,
              .platform = block.platform,
              .isInDriverStore = AreInDriverFolder(block)};
    std::memcpy(holder.features, block.features, sizeof holder.features);
    std::memcpy(holder.hardware, block.hardware, sizeof holder.hardware);
}

// Has the module fill the holder's table, then calls `initialize`.
template <class Holder, class OpenArgs, class Initialize>
bool Open(Holder& holder, const ddi::FrontEndAdapterBlock& block, const char* exportName,
          const OpenArgs& arguments, Initialize&& initialize) {
    if (holder.isInitialized != 0) return true;
    platform::Module module = LoadDriverStoreLibrary(block, "OmniBridgeModule64.dll");
    const auto open = module.Entry<void(const OpenArgs*)>(exportName);
    if (open == nullptr) return false;
    module.KeepLoaded();
    const u32 result = CallOutside([&] {
        open(&arguments);
        Require(holder.entries.Initialize);
        return initialize(PlatformArgsOf(block, 0));
    });
    if (result != 0) throw Exception(E_FAIL);
    holder.isInitialized = 1;
    return true;
}

// Calls the module's `Release`, if there is one, for something that the module has made. The module gets a
// copy of `value`, which it may change.
template <class Holder, class Value, class... More>
void InvokeOptionalCallback(Holder& holder, Value value, More... more) {
    if (holder.entries.Release != nullptr)
        CallOutside([&] { holder.entries.Release(&value, &holder, more...); });
}

template <class Holder>
void Close(Holder& holder) {
    if (holder.entries.Close != nullptr) static_cast<void>(Guard([&] { holder.entries.Close(&holder); }));
}

// Deletes a kernel program. Before that, the module releases its own memory for the program.
struct OclRelease {
    void operator()(KernelProgram* held) const {
        const std::unique_ptr<KernelProgram> program(held);
        if (program->kernel.program.head.moduleProgram == 0) return;
        u8 empty[24]{};
        const HRESULT released =
            Guard([&] { InvokeOptionalCallback(holder, program->kernel, &program->signature, empty); });
        if (result != nullptr) *result = released;
    }

    OclCompilerHolder& holder;
    HRESULT* result = nullptr;  // if not null, receives the result of the release
};

struct KzResult {
    explicit KzResult(SprvCompilerHolder& ofHolder) : holder(ofHolder) {}
    KzResult(const KzResult&) = delete;
    ~KzResult() {
        if (result != nullptr) static_cast<void>(Guard([&] { InvokeOptionalCallback(holder, result); }));
    }

    SprvCompilerHolder& holder;
    const KzCompileResult* result = nullptr;
};

}  // namespace

CompilerAdapter::CompilerAdapter(const ddi::FrontEndAdapterBlock& block, u8* status, bool isInstrumented)
    : block_(block), isInstrumented_(isInstrumented) {
    Prepare(openCl_, block, status);
    Prepare(spirV_, block, status);
}

CompilerAdapter::~CompilerAdapter() {
    Close(spirV_);
    Close(openCl_);
}

bool CompilerAdapter::OpenCompilerOclModule() {
    const std::lock_guard lock(mutex_);
    const OclOpenArgs arguments{.interfaceVersion = openCl_.interfaceVersion,
                                .platform = PlatformToCompileFor(openCl_.platform),
                                .entries = &openCl_.entries};
    return Open(openCl_, block_, "OpenCompilerDX_OCL", arguments, [this](const CompilerPlatformArgs& gpu) {
        const CompilerInitOptions options{0, isInstrumented_};
        return openCl_.entries.Initialize(&openCl_.platform, &gpu, &options, &openCl_);
    });
}

bool CompilerAdapter::OpenCompilerSprvModule() {
    const std::lock_guard lock(mutex_);
    const ddi::PlatformDescription platform = PlatformToCompileFor(spirV_.platform);
    const SprvOpenArgs arguments{spirV_.platform.platformCode == UnnamedPlatform ? platform : spirV_.platform,
                                 &spirV_.entries};
    return Open(spirV_, block_, "OpenCompilerSPRV", arguments, [&](const CompilerPlatformArgs& gpu) {
        return spirV_.entries.Initialize(&platform, &gpu, &spirV_);
    });
}

std::optional<Program<KernelProgram>> CompilerAdapter::CompileOpenClKernelSource(std::span<const u8> code,
                                                                                 const std::string& options,
                                                                                 bool takesViews) {
    if (code.empty() || !OpenCompilerOclModule() || openCl_.entries.Compile == nullptr) return std::nullopt;
    // KZ source is passed without its terminating zero.
    const OclCompileRequest request{{code.data(), code.size() - (HasCrossCompileOptions(options) ? 1 : 0)},
                                    {options.c_str(), options.size()},
                                    {FrontEndCommandLine.data(), FrontEndCommandLine.size()},
                                    takesViews};
    std::shared_ptr<KernelProgram> result(new KernelProgram{}, OclRelease{openCl_});
    KernelProgram& program = *result;
    CallOutside([&] {
        openCl_.entries.Compile(openCl_.handle, &request, &program.signature, &program.kernel,
                                &program.statistics);
    });
    if (!CanBeDispatched(program)) return std::nullopt;
    return Program<KernelProgram>{program, std::move(result)};
}

HRESULT ReleaseKernelProgram(std::shared_ptr<const void> memory) {
    HRESULT result = S_OK;
    if (auto* release = std::get_deleter<OclRelease>(memory); release != nullptr && memory.use_count() == 1)
        release->result = &result;
    memory.reset();
    return result;
}

std::shared_ptr<const KzKernelDescription> CompilerAdapter::CompileKzSource(std::span<const u8> source,
                                                                            const std::string& options) {
    if (!OpenCompilerSprvModule()) throw Exception(E_FAIL);
    const auto held = std::make_shared<KzResult>(spirV_);
    CallOutside([&] {
        Require(spirV_.entries.Compile)(spirV_.handle, source.data(), static_cast<u32>(source.size()),
                                        options.c_str(), options.size(), 0, 0, &held->result);
    });
    if (held->result == nullptr || held->result->hasProgram == 0) return nullptr;
    return {held, held->result->description};
}

}  // namespace BRIVO
