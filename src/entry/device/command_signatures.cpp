#include "entry/device/command_signatures.h"

#include "pipeline/command_signature.h"

namespace BRIVO {

void CreateCommandSignature(Device& device, const ddi::CommandSignatureDescription* description,
                            HandleRecord* handle) {
    CreateThroughRecord<CommandSignature>(handle, device, *Require(description));
}

}  // namespace BRIVO
