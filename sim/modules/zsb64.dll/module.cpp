#include <algorithm>
#include <cstring>
#include <deque>
#include <memory>
#include <stdexcept>
#include <vector>

#include "base/bytes.h"
#include "sim/modules/compiler_control.h"
#include "sim/modules/zsb64.dll/commands.h"
#include "sim/modules/zsb64.dll/compile_record.h"
#include "sim/modules/zsb64.dll/graphics_stages.h"
#include "sim/modules/zsb64.dll/token_kernels.h"

// The stand-in for the shader-compiler module. Its kernels contain hashes of what they were made from, and it
// keeps track of what the driver has not released.

namespace sim {

namespace {

CompilerControl control;

// What one call has made. The driver's records identify it by `name`.
struct Product {
    u64 name = reinterpret_cast<u64>(this);
    u64 code = 0;
    ShaderTraits traits;
    std::deque<std::vector<u8>> buffers;
    CompilerDeviceContext context{};
    RegisterRanges ranges;  // of a signature

    // Clears the memory, so that a driver that reads it after the release gets wrong data.
    ~Product() {
        for (std::vector<u8>& buffer : buffers) {
            if (!buffer.empty()) explicit_bzero(buffer.data(), buffer.size());
        }
    }

    const u8* Keep(const void* data, std::size_t size) {
        const u8* bytes = static_cast<const u8*>(data);
        return buffers.emplace_back(bytes, bytes + size).data();
    }
};

struct Unreleased {
    std::unique_ptr<Product> product;
    unsigned releaseSlot;
};
std::map<u64, Unreleased> unreleased;  // guarded by the control's mutex

void Enter(unsigned slot) {
    ++control.calls[slot];
    if (control.onCall) control.onCall(slot);
}

void Register(std::unique_ptr<Product> product, unsigned releaseSlot) {
    const std::lock_guard lock(control.mutex);
    int& live = control.live[releaseSlot];
    const u64 name = product->name;
    unreleased.emplace(name, Unreleased{std::move(product), releaseSlot});
    ++live;
}

void Unregister(u64 name, unsigned slot) {
    const std::lock_guard lock(control.mutex);
    const auto found = unreleased.find(name);
    if (found == unreleased.end() || found->second.releaseSlot != slot) {
        control.misuse += "slot " + std::to_string(slot) + " released an object that is not its own; ";
        return;
    }
    --control.live[slot];
    unreleased.erase(found);
}

struct KnownShader {
    u64 code = 0;
    ShaderTraits traits;
};
KnownShader FindShader(u64 name) {
    if (name == 0) return {};
    const std::lock_guard lock(control.mutex);
    const auto found = unreleased.find(name);
    if (found != unreleased.end()) return {found->second.product->code, found->second.product->traits};
    control.misuse += "a shader was compiled after its release; ";
    return {};
}

RegisterRanges RangesOfSignature(u64 name) {
    const std::lock_guard lock(control.mutex);
    const auto found = unreleased.find(name);
    return found != unreleased.end() ? found->second.product->ranges : RegisterRanges();
}

// The inputs of a graphics program that differ between the stages.
struct StageInputs {
    u32 shaderKind;
    u64 shader;
    u64 key;
};
StageInputs Of(const GraphicsCompileInputs& inputs, const CompiledPsProgram&) {
    return {0, inputs.shaders.pixel, inputs.pixelHashes.stageStateKey};
}
StageInputs Of(const GraphicsCompileInputs& inputs, const CompiledVsProgram&) {
    return {1, inputs.shaders.vertex, inputs.vertexHashes.stageStateKey};
}
StageInputs Of(const GraphicsCompileInputs& inputs, const CompiledGsProgram&) {
    return {2, inputs.shaders.geometry, inputs.geometryHashes.stageStateKey};
}
StageInputs Of(const GraphicsCompileInputs& inputs, const CompiledHsProgram&) {
    return {3, inputs.shaders.hull, inputs.hullHashes.stageStateKey};
}
StageInputs Of(const GraphicsCompileInputs& inputs, const CompiledDsProgram&) {
    return {4, inputs.shaders.domain, inputs.domainHashes.stageStateKey};
}
StageInputs Of(const GraphicsCompileInputs& inputs, const CompiledMsProgram&) {
    return {13, inputs.meshShader, 0};
}
StageInputs Of(const GraphicsCompileInputs& inputs, const CompiledAsProgram&) {
    return {14, inputs.amplificationShader, 0};
}

// One compile call: reads its arguments one by one, then fills the one that is an output.
class Compilation {
  public:
    void Read(CompilerHandle) {}
    void Read(u32 value) { hash_.Mix(value); }
    void Read(u64 value) { hash_.Mix64(value); }
    void Read(const void* code) {  // the first pointer of this type is the code
        if (std::exchange(hasReadCode_, true) || code == nullptr) return;
        product_->traits = TraitsOf(code);
        product_->code = CityHash64(code, base::Load<u32>(code, 4) * sizeof(u32));
        tokens_ = TokensOf(code);
    }
    void Read(const ShaderHash128* shader) { hash_.HashBytes(shader, sizeof *shader); }
    void Read(const SignatureProgram* signature) {
        if (signature == nullptr) return;
        hash_.HashBytes(signature->parameterOffsets, signature->parameterOffsetBytes);
        hash_.HashBytes(signature->stageKeys, sizeof signature->stageKeys);
        argumentBytes_ = signature->argumentBytes;
        ranges_ = RangesOfSignature(signature->gap0);
    }
    void Read(const CsCompileOptions* options) {
        if (options == nullptr) return;
        Remember(control.last.compute, *options);
        RememberValues(options->entries);
        compileMode_ = options->compileMode;
        simdWidth_ = options->simdWidth;
        hash_.HashBytes(options->entries.data, options->entries.count * sizeof(OptionEntry));
        CsCompileOptions values = *options;
        values.entries = {};
        hash_.HashBytes(&values, sizeof values);
    }
    void Read(const GraphicsCompileInputs* inputs) {
        Remember(control.last.graphics, *inputs);
        hash_.Mix64(HashOf(*inputs));
        RememberValues(inputs->arrays.pixel.options);
        graphics_ = inputs;
        compileMode_ = inputs->compileMode;
    }
    void Read(const LinkedCompileInput* input) {
        Remember(control.last.linked, *input);
        graphics_ = &input->common;
    }
    void Read(const PipelineDescription* description) { Remember(control.last.pipeline, *description); }
    void Read(InternalKernelScratch* scratch) { Read(&std::as_const(*scratch).signature); }
    // The patches become constants of the program, after its root arguments.
    void Read(const InternalKernelPatches* patches) {
        const u32 start = static_cast<u32>(base::AlignUp(argumentBytes_, 32));
        builtIn_ = BuildIn(*patches, start, ranges_);
        hash_.HashBytes(builtIn_.data(), builtIn_.size());
    }
    void Read(const CompiledCsProgram* program) { computeProgram_ = program; }
    void Read(const SignatureRequest* request) { signature_ = request; }
    template <class Output>
    void Read(Output*) {}

    template <class Input>
    void Fill(const Input&) {}
    template <class Record>
    void Fill(ModulePart<Record>* part) {
        base::Store<u64>(part, 0, product_->name);
    }
    void Fill(ModulePart<CompiledCsProgram>* part) {
        constexpr std::size_t offset =
            offsetof(CompiledCsProgram, head) + offsetof(ProgramHead, moduleProgram);
        FillCompute(*reinterpret_cast<CompiledCsProgram*>(reinterpret_cast<u8*>(part) - offset));
    }
    void Fill(CompiledVsProgram* program) { FillStage(*program); }
    void Fill(CompiledHsProgram* program) { FillStage(*program); }
    void Fill(CompiledDsProgram* program) { FillStage(*program); }
    void Fill(CompiledGsProgram* program) { FillStage(*program); }
    void Fill(CompiledPsProgram* program) { FillStage(*program); }
    void Fill(CompiledPreGsLinkProgram* program) {
        program->isValidA = 1;
        base::Store<u64>(program->areaA, 0, FindShader(graphics_->shaders.geometry).code);
    }
    void Fill(PipelineStageDescs* stages) {
        base::Store<u64>(stages->gap0, 0, product_->name);
        const auto fillPresent = [this](auto& program) {
            if (Of(*graphics_, program).shader != 0) FillStage(program);
        };
        fillPresent(stages->vertex);
        fillPresent(stages->hull);
        fillPresent(stages->domain);
        fillPresent(stages->geometry);
        fillPresent(stages->pixel);
        fillPresent(stages->amplification);
        fillPresent(stages->mesh);
    }
    void Fill(KernelBinaryRecord* kernel) {
        if (computeProgram_ == nullptr) return FillCompute(kernel->program);
        record_ = kernel;
        kernel->program = *computeProgram_;  // the copy points into the memory of the original
        kernel->program.head.moduleProgram = product_->name;
    }
    void Fill(SignatureProgram* signature);
    void Fill(CompilerDeviceContext** context) {
        product_->context = {product_->Keep("the module's own routine", 24), 24};
        product_->name = reinterpret_cast<u64>(&product_->context);
        *context = &product_->context;
    }

    // The program that was filled; null if the output is something else.
    void* Record() const { return record_; }
    std::unique_ptr<Product> TakeProduct() { return std::move(product_); }

  private:
    template <class T>
    static void Remember(T& last, const T& value) {
        const std::lock_guard lock(control.mutex);
        last = value;
    }

    static void RememberValues(Array<const OptionEntry> values) {
        Remember(control.last.rootValues, {values.data, values.data + values.count});
    }

    void FillKernel(Kernel& kernel, u32 shaderKind, u64 code, u64 inputs, u32 width = 0,
                    const ShaderTraits& traits = {}) {
        const KernelMark mark{.shaderKind = static_cast<u8>(shaderKind),
                              .compileMode = static_cast<u8>(compileMode_),
                              .programFlags = ProgramFlags,
                              .scratchKilobytes = static_cast<u16>(traits.scratchBytes / 1024),
                              .textureTable = static_cast<u16>(traits.textureTable),
                              .code = code,
                              .inputs = inputs};
        std::vector<u8> bytes(64 + 64 * (inputs % 4), 0x90);
        std::memcpy(bytes.data(), &mark, sizeof mark);
        if (width != 0) base::Store<u32>(bytes.data(), sizeof mark, width);
        if (!tokens_.empty()) PutTokenKernel(bytes, tokens_, ranges_);
        kernel = {product_->Keep(bytes.data(), bytes.size()), static_cast<u32>(bytes.size())};
    }

    template <class Record>
    void FillStage(Record& program) {
        const StageInputs stage = Of(*graphics_, program);
        record_ = &program;
        program.head.moduleProgram = product_->name;
        const KnownShader shader = FindShader(stage.shader);
        const auto makeKernel = [&](u32 width) {
            Kernel kernel;
            FillKernel(kernel, stage.shaderKind, shader.code, stage.key ^ hash_.Value(), width,
                       shader.traits);
            return kernel;
        };
        Encode(program, StageJob{shader.traits, shader.code, graphics_->viewInstancing.count != 0, makeKernel,
                                 std::bind_front(&Product::Keep, product_.get())});
    }

    void FillCompute(CompiledCsProgram& program) {
        const u64 inputs = hash_.Value();
        record_ = &program;
        program.head.moduleProgram = product_->name;
        FillKernel(program.kernels[0], 5, product_->code, inputs);
        Encode(program, simdWidth_, base::Load<u16>(control.last.platformArgs.hardware, 4), argumentBytes_);
        AskForSharing(program, tokens_);
        std::vector<u8> defaults = builtIn_;
        defaults.resize(builtIn_.size() + 32, static_cast<u8>(inputs));
        program.constantBytes += static_cast<u32>(builtIn_.size());
        program.interfaceDescriptor[5] += static_cast<u32>(builtIn_.size() / 32) << 16;
        program.defaultConstants.data = product_->Keep(defaults.data(), defaults.size());
    }

    std::unique_ptr<Product> product_ = std::make_unique<Product>();
    void* record_ = nullptr;
    HashChain hash_;
    bool hasReadCode_ = false;
    u32 compileMode_ = 0;
    u32 simdWidth_ = 0;
    u64 argumentBytes_ = 0;
    std::span<const u32> tokens_;
    RegisterRanges ranges_;
    std::vector<u8> builtIn_;  // constants of an internal kernel
    const GraphicsCompileInputs* graphics_ = nullptr;
    const CompiledCsProgram* computeProgram_ = nullptr;
    const SignatureRequest* signature_ = nullptr;
};

// Lays out the root arguments in the order of the parameters. Constants take their own size, everything else
// that of an address.
void Compilation::Fill(SignatureProgram* signature) {
    constexpr u32 Constants = 1;
    const u32 count = base::Load<u32>(signature_->description);
    const u8* parameters = base::Load<const u8*>(signature_->description, 8);
    std::vector<u64> offsets(count);
    std::vector<u32> flags;
    HashChain layout;
    u64 end = 0;
    for (u32 i = 0; i < count; ++i) {
        const u8* parameter = parameters + i * 32;
        const u32 type = base::Load<u32>(parameter);
        const u32 size = type == Constants ? base::Load<u32>(parameter, 16) * 4 : 8;
        offsets[i] = type == Constants ? end : base::AlignUp(end, 8);
        end = offsets[i] + size;
        AddRanges(product_->ranges, base::Load<ddi::RootParameter>(parameter), static_cast<u32>(offsets[i]));
        AddFlags(flags, base::Load<ddi::RootParameter>(parameter));
        layout.Mix(type);
        layout.Mix(size);
    }
    if (control.addsRootArgument) {
        end = offsets.emplace_back(base::AlignUp(end, 8)) + 8;
        signature->hasExtraOffset = 1;
    }
    Remember(control.last.signatureFlags, flags);
    signature->gap0 = product_->name;
    signature->parameterOffsetBytes = offsets.size() * sizeof(u64);
    signature->parameterOffsets = product_->Keep(offsets.data(), signature->parameterOffsetBytes);
    for (u32 stage = 0; stage < 5; ++stage) signature->stageKeys[stage] = layout.Value();
    signature->argumentBytes = end;
}

template <auto Entry, auto ReleaseEntry = nullptr>
struct Compile;
template <class... Parameters, void (*ShaderCompilerEntryTable::*Entry)(Parameters...), auto ReleaseEntry>
struct Compile<Entry, ReleaseEntry> {
    static void Run(Parameters... arguments) {
        Enter(CompilerSlot<Entry>());
        Compilation compilation;
        (compilation.Read(arguments), ...);
        (compilation.Fill(arguments), ...);
        if (control.onProgram && compilation.Record() != nullptr) {
            control.onProgram(CompilerSlot<Entry>(), compilation.Record());
        }
        if constexpr (ReleaseEntry != nullptr)
            Register(compilation.TakeProduct(), CompilerSlot<ReleaseEntry>());
    }
};

u64 NameIn(const PipelineStageDescs* stages) {
    return base::Load<u64>(stages->gap0);
}
u64 NameIn(const SignatureProgram* signature) {
    return signature->gap0;
}
u64 NameIn(const KernelBinaryRecord* kernel) {
    return kernel->program.head.moduleProgram;
}
u64 NameIn(CompilerDeviceContext* const* context) {
    return reinterpret_cast<u64>(*context);
}
template <class Record>
u64 NameIn(const Record* program) {
    return program->head.moduleProgram;
}

template <auto Entry>
struct Release;
template <class... Parameters, void (*ShaderCompilerEntryTable::*Entry)(Parameters...)>
struct Release<Entry> {
    static void Run(Parameters... arguments) {
        Unregister(NameIn(std::get<sizeof...(Parameters) - 1>(std::tuple(arguments...))),
                   CompilerSlot<Entry>());
        Enter(CompilerSlot<Entry>());
    }
};

template <auto CompileEntry, auto ReleaseEntry = nullptr>
void Offer(ShaderCompilerEntryTable& entries) {
    entries.*CompileEntry = Compile<CompileEntry, ReleaseEntry>::Run;
    if constexpr (ReleaseEntry != nullptr) entries.*ReleaseEntry = Release<ReleaseEntry>::Run;
}

bool Initialize(const ddi::PlatformDescription* platform, const CompilerPlatformArgs* arguments,
                const CompilerInitOptions* options, CompilerObject* object) {
    control.last.platform = *platform;
    control.last.platformArgs = *arguments;
    control.last.initOptions = *options;
    if (object->status == nullptr) return false;
    *object->status = 1;
    object->handle = CompilerHandle{reinterpret_cast<u64>(object)};
    Enter(CompilerSlot<&ShaderCompilerEntryTable::Initialize>());
    return !control.refusesToInitialize;
}

void Close(CompilerObject*) {
    Enter(CompilerSlot<&ShaderCompilerEntryTable::Close>());
}

u32 QueryRootLayoutOffset(CompilerHandle, u32 value, const LayoutSelector* selector) {
    Enter(CompilerSlot<&ShaderCompilerEntryTable::QueryRootLayoutOffset>());
    const bool isOfViews = std::ranges::equal(selector->words, LayoutSelector::Views().words);
    return isOfViews ? value << shader::ViewNameShift : value;
}

void FillTable(ShaderCompilerEntryTable& entries) {
    using E = ShaderCompilerEntryTable;
    entries.Initialize = Initialize;
    entries.Close = Close;
    entries.QueryRootLayoutOffset = QueryRootLayoutOffset;
    Offer<&E::CompileVsShader, &E::ReleaseVsProgram>(entries);
    Offer<&E::CompileHsShader, &E::ReleaseHsProgram>(entries);
    Offer<&E::CompileDsShader, &E::ReleaseDsProgram>(entries);
    Offer<&E::CompileGsShader, &E::ReleaseGsProgram>(entries);
    Offer<&E::CompileGsShaderWithStreamOutput, &E::ReleaseGsProgram>(entries);
    Offer<&E::CompilePsShader, &E::ReleasePsProgram>(entries);
    Offer<&E::CompileAsShader, &E::ReleaseCachedAsProgram>(entries);
    Offer<&E::CompileMsShader, &E::ReleaseCachedMsProgram>(entries);
    Offer<&E::CompileVsStage, &E::ReleaseCachedVsProgram>(entries);
    Offer<&E::CompileHsStage, &E::ReleaseCachedHsProgram>(entries);
    Offer<&E::CompileDsStage, &E::ReleaseCachedDsProgram>(entries);
    Offer<&E::CompileGsStage, &E::ReleaseCachedGsProgram>(entries);
    Offer<&E::CompilePsStage, &E::ReleaseCachedPsProgram>(entries);
    Offer<&E::CompilePreGsLinkStage>(entries);
    Offer<&E::CompileGraphicsPipeline, &E::ReleaseGraphicsPrograms>(entries);
    Offer<&E::CompileCsProgram, &E::ReleaseCsProgram>(entries);
    Offer<&E::CreateKernelFromCsProgram, &E::ReleaseKernelCsProgram>(entries);
    Offer<&E::CompileInternalKernel, &E::ReleaseInternalCsProgram>(entries);
    Offer<&E::CreateSignatureProgram, &E::ReleaseSignatureProgram>(entries);
    Offer<&E::CreateDeviceContext, &E::DestroyDeviceContext>(entries);
}

}  // namespace

}  // namespace sim

extern "C" [[gnu::visibility("default")]] void OpenCompiler12(const siblings::CompilerOpenArgs* arguments) {
    sim::control.last.open = *arguments;
    sim::FillTable(*arguments->entries);
}

extern "C" [[gnu::visibility("default")]] sim::CompilerControl* GetCompilerControl() {
    return &sim::control;
}
