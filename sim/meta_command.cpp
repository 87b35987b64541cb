#include "sim/meta_command.h"

#include "sim/slots.h"

namespace sim {

std::vector<ddi::MetaCommandParameterDesc> ParametersOf(const Device& device, const ddi::Guid& id,
                                                        ddi::MetaCommandStage stage) {
    u32 count = 0;
    device.Call(slot::EnumerateMetaCommandParameters, id, stage, &count, nullptr);
    std::vector<ddi::MetaCommandParameterDesc> parameters(count);
    if (Failed(device.Call(slot::EnumerateMetaCommandParameters, id, stage, &count, parameters.data())))
        return {};
    return parameters;
}

MetaCommand::MetaCommand(const Device& device, const ddi::Guid& id, const void* parameters, std::size_t size)
    : device_(device),
      memory_(std::max(device.Call(slot::CalcPrivateMetaCommandSize, id, FirstNode, parameters, size),
                       sizeof(BRIVO::HandleRecord))),
      result_(device.Call(slot::CreateMetaCommand, id, FirstNode, parameters, size, Handle(),
                          device.GetRuntime().NewHandle())) {}

MetaCommand::~MetaCommand() {
    if (result_ == S_OK) device_.Call(slot::DestroyMetaCommand, Handle());
}

u64 MetaCommand::RequiredSize(ddi::MetaCommandStage stage, u32 index) const {
    u64 size = NoAnswer;
    device_.Entry(slot::GetMetaCommandRequiredParameterInfo)(Handle(), stage, index, &size);
    return size;
}

}  // namespace sim
