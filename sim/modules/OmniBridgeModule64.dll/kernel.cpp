#include "sim/modules/OmniBridgeModule64.dll/kernel.h"

#include <algorithm>

#include "base/bytes.h"
#include "sim/modules/OmniBridgeModule64.dll/clang.h"

namespace sim::opencl {

using namespace siblings;

namespace {

constexpr u32 MaxThreads = 64;
// The driver passes the size of a group, then that of the dispatch.
constexpr u32 LocalSizeOffset = 0, GlobalSizeOffset = 12, DriverValueBytes = 24;

void LayOutArguments(KernelBinary& binary, ArgumentLayout layout) {
    binary.argumentsComeFirst = layout == ArgumentLayout::First;
    u32 end = layout == ArgumentLayout::First ? 0 : layout == ArgumentLayout::Fixed ? DriverValueBytes : 40;
    for (KernelArgument& argument : std::span(binary.arguments, binary.argumentCount)) {
        const u32 room = layout == ArgumentLayout::Packed ? argument.size : 8;
        argument.offset = static_cast<u16>(base::AlignUp(end, room));
        end = argument.offset + room;
    }
}

void CheckLimits(const KernelBinary& binary) {
    const auto isSize = [](u32 size) { return size >= 1 && size <= MaxWorkItems; };
    const u32 lanes = binary.itemsPerThread;
    if (lanes != 1 && lanes != 8 && lanes != 16 && lanes != 32)
        throw CompileError("The GPU does not have sub-groups of this size.");
    if (!std::ranges::all_of(binary.localSize, isSize) ||
        binary.ItemCount() > std::min(MaxThreads * lanes, MaxWorkItems)) {
        throw CompileError("The GPU cannot run groups of this size.");
    }
    if (binary.argumentCount > MaxArguments) throw CompileError("A kernel has too many parameters.");
}

u32 LocalMemoryOf(const KernelBinary& binary) {
    constexpr u64 Max = 64 * 1024;
    u64 bytes;
    try {
        bytes = FindInLibrary<LocalMemoryBytesEntry>(binary.library, "LocalMemoryBytes")();
    } catch (const std::runtime_error& error) {
        throw CompileError(error.what());
    }
    if (bytes > Max) throw CompileError("The kernel needs more local memory than the GPU has.");
    return static_cast<u32>(bytes);
}

// 1 for 1 KiB, 2 for 2 KiB, 3 for 4 KiB
u32 LocalMemoryCode(u32 bytes) {
    u32 code = 0;
    for (u32 held = 0; held < bytes; ++code) held = std::max(held * 2, 1024u);
    return code;
}

template <class Token>
void Append(std::vector<u8>& tokens, const Token& token) {
    tokens.resize(tokens.size() + sizeof token);
    base::Store<Token>(tokens.data(), tokens.size() - sizeof token, token);
}

}  // namespace

KernelBinary MakeBinary(std::string_view text, std::string_view options, KernelForm form,
                        std::atomic<unsigned>& clangRuns) {
    KernelBinary binary = CompileForHost(text, options, clangRuns);
    if (binary.localSize[0] == 0) {
        constexpr const char* Macros[] = {"LWS_SIZE_X", "LWS_SIZE_Y", "LWS_SIZE_Z"};
        for (u32 i = 0; i < 3; ++i) binary.localSize[i] = std::max(DefinedValue(options, Macros[i], 1), 1u);
    }
    binary.itemsPerThread = form.isKz ? 1 : DefinedValue(options, "SUB_GROUP_SIZE", 16);
    binary.addressing = form.addressing;
    LayOutArguments(binary, form.layout);
    CheckLimits(binary);
    return binary;
}

KernelBinary ReadBinary(std::string_view bytes) {
    if (bytes.size() < sizeof(KernelBinary) ||
        base::Load<u64>(bytes.data(), offsetof(KernelBinary, magic)) != KernelBinary::Magic)
        throw CompileError("This is not a precompiled kernel.");
    const auto binary = base::Load<KernelBinary>(bytes.data());
    CheckLimits(binary);
    return binary;
}

CompiledKernel::CompiledKernel(const KernelBinary& binary)
    : binary_(binary), localMemoryBytes_(LocalMemoryOf(binary)) {
    for (u32 i = 0; i < binary.argumentCount; ++i) argumentOffsets_.push_back(binary.arguments[i].offset);
    MakePayload();
    MakePatchTokens();
}

// Clears the memory, so that a driver that still reads it gets wrong data.
CompiledKernel::~CompiledKernel() {
    explicit_bzero(&binary_, sizeof binary_);
    explicit_bzero(payload_.data(), payload_.size());
}

u32 CompiledKernel::SimdWidth() const {
    return binary_.itemsPerThread == 1 ? 16 : binary_.itemsPerThread;
}

u32 CompiledKernel::ThreadCount() const {
    return (binary_.ItemCount() + binary_.itemsPerThread - 1) / binary_.itemsPerThread;
}

u32 CompiledKernel::ArgumentBytes() const {
    u32 end = binary_.argumentsComeFirst ? 0 : DriverValueBytes;
    for (const KernelArgument& argument : std::span(binary_.arguments, binary_.argumentCount))
        end = std::max<u32>(end, argument.offset + argument.size);
    return base::AlignUp(end, RegisterBytes);
}

void CompiledKernel::MakePayload() {
    const u32 lanes = binary_.itemsPerThread;
    const u32 rowBytes = std::max(lanes * 2, RegisterBytes);
    const u32 threadBytes = lanes == 1 ? RegisterBytes : 3 * rowBytes;
    payload_.resize(ThreadCount() * threadBytes);
    for (u32 item = 0; item < binary_.ItemCount(); ++item) {
        u8* thread = &payload_[item / lanes * threadBytes];
        u32 rest = item;
        for (u32 dimension = 0; dimension < 3; ++dimension) {
            const u32 offset = lanes == 1 ? dimension * 4 : dimension * rowBytes + item % lanes * 2;
            base::Store<u16>(thread, offset, static_cast<u16>(rest % binary_.localSize[dimension]));
            rest /= binary_.localSize[dimension];
        }
    }
}

void CompiledKernel::MakePatchTokens() {
    using Data = DataParameterToken;
    const auto addData = [this](Data::Parameter parameter, u32 argument, u32 offset) {
        Append(patchTokens_, Data{{PatchToken::DataParameter, sizeof(Data)}, parameter, argument, offset});
    };
    Append(patchTokens_,
           ThreadPayloadToken{
               {PatchToken::ThreadPayload, sizeof(ThreadPayloadToken)}, {}, binary_.argumentsComeFirst});
    for (u32 dimension = 0; dimension < 3; ++dimension) {
        addData(Data::LocalSize, 0, LocalSizeOffset + 4 * dimension);
        addData(Data::GlobalSize, 0, GlobalSizeOffset + 4 * dimension);
    }
    for (u32 i = 0; i < binary_.argumentCount; ++i) {
        if (binary_.arguments[i].kind != KernelArgument::Buffer) continue;
        if (binary_.addressing != Addressing::BindingTable)
            Append(patchTokens_, PatchToken{PatchToken::StatelessBuffer, sizeof(PatchToken)});
        if (binary_.addressing != Addressing::Stateless)
            addData(Data::StatefulBuffer, i, binary_.arguments[i].offset);
    }
}

void CompiledKernel::Describe(KernelBinaryRecord& record, SignatureProgram& signature,
                              u32 maximumThreads) const {
    const u32 payloadBytes = static_cast<u32>(payload_.size());
    const u32 lanesOfLast =
        binary_.itemsPerThread == 1 ? SimdWidth() : (binary_.ItemCount() - 1) % binary_.itemsPerThread + 1;
    CompiledCsProgram& program = record.program;
    program.head.moduleProgram = reinterpret_cast<u64>(this);
    program.interfaceDescriptor[5] = payloadBytes / ThreadCount() / RegisterBytes << 16;
    program.interfaceDescriptor[6] =
        ThreadCount() | LocalMemoryCode(localMemoryBytes_) << 16 | binary_.usesBarrier << 21;
    program.interfaceDescriptor[7] = ArgumentBytes() / RegisterBytes;
    program.frontEnd[0] = 0x70000007;
    program.frontEnd[3] = (maximumThreads - 1) << 16;
    program.walker[0] = 0x7105000D;
    program.walker[4] = SimdWidth() / 16 << 30 | (ThreadCount() - 1) << 8;
    program.walker[13] = ~0u;
    program.walker[14] = ~0u >> (32 - lanesOfLast);
    program.kernels[0] = {reinterpret_cast<const u8*>(&binary_), sizeof binary_};
    program.defaultConstants = {payload_.data(), payloadBytes};
    program.constantBytes = ArgumentBytes() + payloadBytes;
    record.patchTokens = {patchTokens_.data(), static_cast<u32>(patchTokens_.size())};

    signature.parameterOffsets = reinterpret_cast<const u8*>(argumentOffsets_.data());
    signature.parameterOffsetBytes = argumentOffsets_.size() * sizeof(u64);
    signature.argumentBytes = ArgumentBytes();
}

KzKernelDescription& CompiledKernel::DescribeKz() {
    for (const KernelArgument& argument : std::span(binary_.arguments, binary_.argumentCount)) {
        const bool isBuffer = argument.kind == KernelArgument::Buffer;
        kzArguments_.push_back({.kind = isBuffer ? KzArgument::ByBindingTable : KzArgument::Kind{}});
    }
    KzKernelDescription& description = kzDescription_;
    description.arguments = {kzArguments_.data(), binary_.argumentCount};
    description.kernel = {reinterpret_cast<const u8*>(&binary_), sizeof binary_};
    description.simdCode = SimdWidth() / 16;
    description.usesBarrier = binary_.usesBarrier != 0;
    description.localMemoryBytes = localMemoryBytes_;
    description.lanes = ThreadCount() * SimdWidth();
    description.payload = payload_.data();
    description.hasPayload = 1;
    description.payloadBytes = static_cast<u32>(payload_.size());
    description.localIdChannels = 1;
    for (u32 dimension = 0; dimension < 3; ++dimension) {
        description.payloadRanges[dimension] = {1, LocalSizeOffset + 4 * dimension, 4};
        description.payloadValues[dimension] = binary_.localSize[dimension];
    }
    kzResult.description = &description;
    kzResult.hasProgram = 1;
    return description;
}

}  // namespace sim::opencl
