#include "ml/meta_command.h"

namespace BRIVO {

namespace {

using enum ddi::MetaCommandStage;

MetaCommandResources CheckResources(const void* parameters, std::size_t size, std::size_t neededSize) {
    if (IsTooSmall(size, neededSize)) throw Exception(E_INVALIDARG);
    return {Require(parameters), size != 0};
}

}  // namespace

void InitializeMetaCommand(CommandList& list, const MetaCommand& command, const void* parameters,
                           std::size_t size) {
    if (size == 0) return;
    command.Initialize(list, CheckResources(parameters, size, command.ParameterBytes(Initialization)));
}

void ExecuteMetaCommand(CommandList& list, const MetaCommand& command, const void* parameters,
                        std::size_t size) {
    command.Execute(list, CheckResources(parameters, size, command.ParameterBytes(Execution)));
}

std::size_t KeptParameterBytes(const HandleRecord* command, const void*, std::size_t size) {
    return size != 0 ? size : ObjectFromHandle<MetaCommand>(command).ParameterBytes(Execution);
}

}  // namespace BRIVO
