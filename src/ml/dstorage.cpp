#include "ml/dstorage.h"

#include <limits>

namespace BRIVO {

namespace {

using namespace parameter;

constexpr ParameterField CreationFields[] = {Integer("MaxStreams")};
constexpr ParameterField ExecutionFields[] = {
    In("InputBuffer"),           Integer("InputBufferSize"),   Out("OutputBuffer"),
    Integer("OutputBufferSize"), InOut("ControlBuffer"),       Integer("ControlBufferSize"),
    InOut("ScratchBuffer"),      Integer("ScratchBufferSize"), Integer("StreamCount")};

struct Limits {
    u64 streams;
    u64 scratchBytes;
};

}  // namespace

constinit const OperatorParameters DStorageParameters{CreationFields, {}, ExecutionFields};

HRESULT QueryDStorageLimits(const ddi::MetaCommandQueryData& data, const MlHardware&) {
    if (IsTooSmall(data.QueryInputSize, sizeof(u64)) || IsTooSmall(data.QueryOutputSize, sizeof(Limits)))
        return E_INVALIDARG;
    const u64 streams = std::min<u64>(base::Load<u64>(data.QueryInput), std::numeric_limits<u32>::max());
    base::Store<Limits>(data.QueryOutput, 0, {streams, streams * sizeof(u32)});
    return S_OK;
}

RequiredSizes DStorageMetaCommand::GetRequiredParameterInfo(ddi::MetaCommandStage) const {
    constexpr u64 InputBytes = 128 << 20, OutputBytes = 256 << 20;
    const u64 controlBytes = sizeof(u32) + streams_ * 2 * sizeof(u32), scratchBytes = streams_ * sizeof(u32);
    return {InputBytes, OutputBytes, controlBytes, scratchBytes};
}

std::size_t DStorageMetaCommand::SizeCount(ddi::MetaCommandStage stage) const {
    return std::ranges::count(Parameters().Of(stage), ddi::MetaCommandParameterType::GpuDescriptorHandle,
                              &ParameterField::type);
}

void DStorageMetaCommand::Execute(CommandList&, MetaCommandResources) const {
    throw Exception(DXGI_ERROR_UNSUPPORTED);
}

}  // namespace BRIVO
