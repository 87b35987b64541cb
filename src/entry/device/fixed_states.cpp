#include "entry/device/fixed_states.h"

#include "resources/extension_request.h"

namespace BRIVO {

void CreateElementLayout(Device&, const ddi::CreateElementLayoutArguments* arguments, HandleRecord* handle) {
    *Require(handle) = {};
    std::span<const ddi::InputElement> elements{Require(arguments)->elements, arguments->count};
    std::vector<ddi::InputElement> requested;
    if (const ExtensionRequest* request = TakeExtensionRequestForLayout())
        requested = ReadExtensionElements(*request);
    if (!requested.empty()) elements = requested;
    CreateThroughRecord<ElementLayout>(handle, elements);
}

}  // namespace BRIVO
