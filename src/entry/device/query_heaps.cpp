#include "entry/device/query_heaps.h"

#include "cmdlist/query/query_heap.h"

namespace BRIVO {

void CreateQueryHeap(Device& device, const ddi::QueryHeapDescription* description, HandleRecord* handle) {
    CreateThroughRecord<QueryHeap>(handle, device.memory, *Require(description));
}

}  // namespace BRIVO
