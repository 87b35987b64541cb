#include "entry/device/meta_commands.h"

#include "ml/operators.h"

namespace BRIVO {

namespace {

using ddi::MetaCommandStage;
using enum MetaCommandKind;

HRESULT DescribeMetaCommandParameters(const Operator& op, MetaCommandStage stage, u32* count,
                                      ddi::MetaCommandParameterDesc* descriptions) {
    if (stage > MetaCommandStage::Execution) return DXGI_ERROR_UNSUPPORTED;
    const std::span<const ddi::MetaCommandParameterDesc> parameters = ParametersOf(op, stage);
    if (parameters.empty()) return S_OK;
    if (count == nullptr || (descriptions != nullptr && *count != parameters.size()))
        return op.kind == DStorageCustom ? S_OK : DXGI_ERROR_UNSUPPORTED;
    *count = static_cast<u32>(parameters.size());
    if (descriptions != nullptr) std::ranges::copy(parameters, descriptions);
    return S_OK;
}

// If the creation fails, calls the video module's entry for the destruction, with an empty record.
void CreateOwnMetaCommand(Device& device, const Operator& op, const void* parameters, std::size_t size,
                          HandleRecord* record) {
    try {
        op.create(record, *op.parameters, device,
                  {parameters, size, op.IsLegacy(), MlHardwareOf(device.adapter)});
    } catch (...) {
        constexpr int DestroySlot = 103;
        VideoSlot(device, DestroySlot).Tell<void>(record);
        throw;
    }
}

}  // namespace

HRESULT EnumerateMetaCommands(Device& device, VideoSlot video, u32* count,
                              ddi::MetaCommandDescription* descriptions) {
    constexpr u32 Dirty =
        ddi::MetaCommandDescription::ComputeRootSignature | ddi::MetaCommandDescription::PipelineState;
    if (!device.switches.metaCommands) {
        if (count == nullptr) return DXGI_ERROR_UNSUPPORTED;
        *count = 0;
        return S_OK;
    }
    Require(count);
    const auto isOffered = [&](const Operator& op) {
        return device.version.Interface() >= op.firstInterface;
    };
    if (descriptions == nullptr) {
        *count = static_cast<u32>(std::ranges::count_if(
            Operators(), [&](const Operator& op) { return isOffered(op) && op.kind != Video; }));
    } else {
        // `Operators` includes the video module's operator, whose description the module completes below. The
        // count above leaves that operator out, because the module adds it there.
        u32 written = 0;
        for (const Operator& op : Operators()) {
            if (written < *count && isOffered(op))
                descriptions[written++] = {op.id, op.displayName, Dirty, Dirty};
        }
    }
    video.Tell<HRESULT>(count, descriptions);
    return S_OK;
}

HRESULT EnumerateMetaCommandParameters(Device& device, VideoSlot video, ddi::Guid id, MetaCommandStage stage,
                                       u32* count, ddi::MetaCommandParameterDesc* descriptions) {
    if (!device.switches.metaCommands) return DXGI_ERROR_UNSUPPORTED;
    const Operator* op = IdentifyMetaCommandGuid(id);
    if (op == nullptr || op->kind == Video) {
        video.Ask<HRESULT>(id, stage, count, descriptions);
        return S_OK;
    }
    const HRESULT result = DescribeMetaCommandParameters(*op, stage, count, descriptions);
    video.Tell<HRESULT>(id, stage, count, descriptions);
    return result;
}

std::size_t CalcPrivateMetaCommandSize(Device& device, VideoSlot video, ddi::Guid id, u32 nodeMask,
                                       const void* parameters, std::size_t size) {
    Require(parameters);
    const Operator* op = IdentifyMetaCommandGuid(id);
    if (!device.switches.metaCommands || op == nullptr || op->kind == DStorageCustom) return 0;
    return op->privateSize + video.Ask<std::size_t>(id, nodeMask, parameters, size);
}

HRESULT CreateMetaCommand(Device& device, VideoSlot video, ddi::Guid id, u32 nodeMask, const void* parameters,
                          std::size_t size, HandleRecord* record, u64 runtimeHandle) {
    const Operator* op = IdentifyMetaCommandGuid(id);
    if (!device.switches.metaCommands || (op != nullptr && op->kind == DStorageCustom))
        return DXGI_ERROR_UNSUPPORTED;
    const bool isOwn = op != nullptr && op->create != nullptr;
    if (isOwn) CreateOwnMetaCommand(device, *op, parameters, size, Require(record));
    video.Tell<HRESULT>(id, nodeMask, parameters, size, record, runtimeHandle);
    return SupportedIf(isOwn);
}

void DestroyMetaCommand(Device&, HandleRecord* record) {
    auto* command = ObjectIfCreated<MetaCommand>(Require(record));
    const HRESULT released = command != nullptr ? command->ReleaseKernels() : S_OK;
    DestroyThroughRecord<MetaCommand>(record);
    ThrowIfFailed(released);
}

void GetMetaCommandRequiredParameterInfo(HandleRecord* handle, MetaCommandStage stage, u32 index,
                                         u64* size) noexcept {
    static_cast<void>(Guard([&] {
        const MetaCommand& command = ObjectFromHandle<MetaCommand>(handle);
        RefuseUnless(stage == MetaCommandStage::Initialization || stage == MetaCommandStage::Execution);
        RefuseUnless(index < command.SizeCount(stage));
        // Rounded up, because views of buffers count 32-bit words.
        *Require(size) = base::AlignUp(command.GetRequiredParameterInfo(stage)[index], sizeof(u32));
    }));
}

}  // namespace BRIVO
