#include "entry/device/state_objects.h"

#include "core/device.h"
#include "pipeline/state_object.h"

namespace BRIVO {

void CreateStateObject(Device& device, const ddi::StateObjectDescription* description, HandleRecord* handle,
                       u64) {
    Require(description);
    *Require(handle) = {};
    CreateThroughRecord<StateObjectRecord>(handle, description->type,
                                           HashStateObjectDesc(*description, device.version));
}

void AddToStateObject(Device& device, const ddi::AddToStateObjectArguments* arguments, HandleRecord* handle,
                      u64) {
    Require(Require(arguments)->grownFrom);
    *Require(handle) = {};
    CreateThroughRecord<StateObjectRecord>(handle, arguments->addition.type,
                                           HashAddToStateObjectDesc(*arguments, device.version));
}

}  // namespace BRIVO
