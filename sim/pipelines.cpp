#include "sim/pipelines.h"

#include <atomic>
#include <bit>

#include "sim/slots.h"

namespace sim {

namespace {

std::vector<u32> WithHead(std::vector<u32> body) {
    body.insert(body.begin(), {0x00050051, static_cast<u32>(body.size()) + 2});
    return body;
}

bool IsOldest(const Device& device) {
    return device.Version().Interface() == ddi::Interface2;
}

// Version 1.0 of root signatures has ranges without flags.
HRESULT CreateOldestRootSignature(const Device& device, const ddi::RootSignatureDescription& description,
                                  BRIVO::HandleRecord* handle) {
    std::vector<std::vector<ddi::DescriptorRangeV1>> tables;
    std::vector<ddi::RootParameterV1> parameters;
    for (const ddi::RootParameter& given : std::span(description.parameters, description.parameterCount)) {
        auto& parameter = parameters.emplace_back(std::bit_cast<ddi::RootParameterV1>(given));
        if (given.type != ddi::RootParameter::DescriptorTable) continue;
        std::vector<ddi::DescriptorRangeV1>& ranges = tables.emplace_back();
        for (const ddi::DescriptorRange& range : std::span(given.table.ranges, given.table.rangeCount))
            ranges.push_back(
                {range.type, range.count, range.firstRegister, range.registerSpace, range.tableOffset});
        parameter.table.ranges = ranges.data();
    }
    const ddi::RootSignatureDescriptionV1 older{description.parameterCount, parameters.data(),
                                                description.samplerCount, description.samplers,
                                                description.flags};
    const ddi::OlderCreateRootSignatureArguments arguments{&older, FirstNode};
    return device.Call(slot::OlderCreateRootSignature, &arguments, handle);
}

std::size_t PipelineDescriptionBytes(u32 interface) {
    if (interface >= ddi::Interface70) return sizeof(ddi::PipelineStateDescription);
    if (interface >= ddi::Interface30) return 200;
    return interface >= ddi::Interface10 ? 176 : 160;
}

HRESULT CreatePipelineStateAt(const Device& device, ddi::PipelineStateDescription description,
                              BRIVO::HandleRecord* handle) {
    description.nodeMask = FirstNode;
    description = EndingAt(PipelineDescriptionBytes(device.Version().Interface()), description);
    if (device.Version().Interface() > ddi::Interface10)
        return device.Call(slot::CreatePipelineState, &description, handle, device.GetRuntime().NewHandle());
    if (!IsOldest(device)) return device.Call(slot::OlderCreatePipelineState, &description, handle);
    const ddi::OlderCreatePipelineStateArguments arguments{handle, description};
    return device.Call(slot::OldestCreatePipelineState, &arguments);
}

std::size_t RootSignatureSize(const Device& device, const ddi::CreateRootSignatureArguments& arguments) {
    return device.Call(slot::CalcPrivateRootSignatureSize, &arguments);
}

}  // namespace

RootSignature::RootSignature(const Device& device, const ddi::RootSignatureDescription& description)
    : DeviceObject(device, RootSignatureSize(device, {2, &description}), slot::DestroyRootSignature,
                   [&](BRIVO::HandleRecord* handle) {
                       if (IsOldest(device)) return CreateOldestRootSignature(device, description, handle);
                       const ddi::CreateRootSignatureArguments arguments{2, &description, FirstNode};
                       return device.Call(slot::CreateRootSignature, &arguments, handle);
                   }) {}

PipelineState::PipelineState(const Device& device, const ddi::PipelineStateDescription& description)
    : DeviceObject(
          device, device.Call(slot::CalcPrivatePipelineStateSize, &description), slot::DestroyPipelineState,
          [&](BRIVO::HandleRecord* handle) { return CreatePipelineStateAt(device, description, handle); }) {}

CommandSignature::CommandSignature(const Device& device, u32 byteStride,
                                   const std::vector<ddi::IndirectArgument>& arguments,
                                   const RootSignature* signature)
    : DeviceObject(
          device, slot::CalcPrivateCommandSignatureSize, slot::CreateCommandSignature,
          slot::DestroyCommandSignature,
          ddi::CommandSignatureDescription{byteStride, static_cast<u32>(arguments.size()), arguments.data(),
                                           signature != nullptr ? signature->Handle() : nullptr, FirstNode}) {
}

DescriptorHeap::DescriptorHeap(const Device& device, u32 type, u32 count)
    : DeviceObject(device, slot::CalcPrivateDescriptorHeapSize, slot::CreateDescriptorHeap,
                   slot::DestroyDescriptorHeap, ddi::DescriptorHeapDescription{type, count, 3, FirstNode}) {}

u64 DescriptorHeap::CpuStart() const {
    return device_.Call(slot::GetCpuDescriptorHandleForHeapStart, Handle());
}

u64 DescriptorHeap::GpuStart() const {
    return device_.Call(slot::GetGpuDescriptorHandleForHeapStart, Handle());
}

std::size_t ShaderSize(const Device& device, slot::CreateShaderSlot create, const u32* code) {
    const bool isTessellation =
        create.number == slot::CreateHullShader.number || create.number == slot::CreateDomainShader.number;
    const bool isMesh = create.number >= slot::CreateAmplificationShader.number;
    const slot::PrivateSizeSlot size{isTessellation ? slot::CalcPrivateTessellationShaderSize.number
                                     : isMesh       ? slot::CalcPrivateMeshShaderSize.number
                                                    : slot::CalcPrivateShaderSize.number};
    const ddi::CreateShaderArguments arguments{{.code = code}, {}};
    return IsOldest(device) ? device.Call(size, code) : device.Call(size, &arguments);
}

const void* NewSignatures() {
    struct Element {
        u32 systemValue, outputRegister;
        u8 components;
        u32 componentType, minPrecision;
    };
    struct Signature {
        const Element* elements;
        u32 count;
    };
    struct Signatures {
        Signature inputs, outputs, patchConstants;
    };
    static constexpr Element Position{1, 0, 0xF, 3, 0};
    static constexpr Signature OnlyPosition{&Position, 1};
    static const std::vector<Signatures> places(1024, {OnlyPosition, OnlyPosition, OnlyPosition});
    static std::atomic<u32> next = 0;
    return &places[next++ % places.size()];
}

void CreateShader(const Device& device, slot::CreateShaderSlot create, ddi::CreateShaderArguments arguments,
                  BRIVO::HandleRecord* shader) {
    if (create.number != slot::CreateComputeShader.number) arguments.signatures = NewSignatures();
    if (!IsOldest(device)) return device.Call(create, &arguments, shader);
    auto* signature = const_cast<BRIVO::HandleRecord*>(arguments.rootSignature);
    if (create.number == slot::CreateComputeShader.number) {
        device.Call(slot::OldestCreateComputeShader, arguments.code, signature, shader,
                    arguments.creationFlags);
    } else {
        auto oldest = slot::OldestCreateVertexShader;  // all other stages have this form
        oldest.number = create.number;
        device.Call(oldest, arguments.code, signature, shader, arguments.signatures, arguments.creationFlags);
    }
}

void ProvideShaderCache(const Device& device) {
    constexpr u32 ShaderCacheOption = 10;
    const ddi::ShaderCacheCallbacks& callbacks = device.GetRuntime().shaderCacheCallbacks;
    if (Failed(device.Call(slot::SetDeviceOptionData, ShaderCacheOption, &callbacks, sizeof callbacks)))
        throw std::runtime_error("The device does not accept the shader cache.");
}

Shader::Shader(const Device& device, const RootSignature& signature, std::vector<u32> body,
               slot::CreateShaderSlot create, ShaderHash128 hash)
    : device_(device), code_(WithHead(std::move(body))), memory_(ShaderSize(device, create, code_.data())) {
    Create(signature, create, hash);
}

Shader::Shader(const Device& device, const RootSignature& signature, std::vector<u32> body,
               ddi::LibraryReference entry)
    : device_(device),
      code_(WithHead(std::move(body))),
      memory_(ShaderSize(device, slot::CreateComputeShader, code_.data())) {
    Create(signature, slot::CreateComputeShader, {}, entry);
}

Shader::Shader(const Device& device, const RootSignature& signature, Tokens tokens)
    : device_(device),
      code_(tokens.stream.begin(), tokens.stream.end()),
      memory_(ShaderSize(device, slot::CreateComputeShader, code_.data())) {
    Create(signature, slot::CreateComputeShader, {});
}

void Shader::Create(const RootSignature& signature, slot::CreateShaderSlot create, ShaderHash128 hash,
                    ddi::LibraryReference entry) {
    const ddi::CreateShaderArguments arguments{
        {.rootSignature = signature.Handle(), .code = code_.data(), .library = entry}, hash};
    CreateShader(device_, create, arguments, Handle());
}

Shader::~Shader() {
    device_.Call(slot::DestroyShader, Handle());
}

PipelineLibrary::PipelineLibrary(const Device& device, std::span<const u8> serialized)
    : DeviceObject(device, slot::CalcPrivatePipelineLibrarySize, slot::CreatePipelineLibrary,
                   slot::DestroyPipelineLibrary,
                   ddi::CreatePipelineLibraryArguments{serialized.size(), serialized.data()}) {}

HRESULT PipelineLibrary::Add(const PipelineState& pipeline, u32 index) const {
    return device_.Call(slot::AddPipelineStateToLibrary, Handle(), pipeline.Handle(), index);
}

std::vector<u8> PipelineLibrary::Serialize() const {
    constexpr std::size_t GuardBytes = 64;
    constexpr u8 Garbage = 0xCD;
    const u64 size = device_.Call(slot::CalcSerializedLibrarySize, Handle());
    std::vector<u8> bytes(size + GuardBytes, Garbage);
    if (device_.Call(slot::SerializeLibrary, Handle(), bytes.data()) != S_OK) return {};
    if (std::count(bytes.end() - GuardBytes, bytes.end(), Garbage) != GuardBytes)
        throw std::runtime_error("The library is larger than the driver has reported.");
    bytes.resize(size);
    return bytes;
}

}  // namespace sim
