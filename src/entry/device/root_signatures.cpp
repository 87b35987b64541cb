#include "entry/device/root_signatures.h"

namespace BRIVO {

void DestroyRootSignature(Device&, HandleRecord* handle) {
    DestroyThroughRecord<RootSignature>(handle);
}

}  // namespace BRIVO
