#pragma once

#include "core/device.h"
#include "ddi/resources.h"

namespace BRIVO {

class Resource;

// The runtime's queries about the memory of resources: of existing ones, and of those that it may create.

void CheckResourceAllocationInfo(Device& device, const ddi::ResourceDescription* description,
                                 u32 optimization, u32 alignmentRestriction, u32 visibleNodes,
                                 ddi::ResourceAllocationInfo* info);
void CheckResourceAllocationInfo_v4(Device& device, const ddi::ResourceDescription* description,
                                    u32 optimization, u32 alignmentRestriction, u32 visibleNodes,
                                    ddi::ResourceAllocationInfoV1* info);

void CheckExistingResourceAllocationInfo(Device& device, const Resource& resource,
                                         ddi::ResourceAllocationInfo* info);
void CheckExistingResourceAllocationInfo_v2(Device& device, const Resource& resource,
                                            ddi::ResourceAllocationInfoV1* info, u32* allocation);
void CheckSubresourceInfo(Device& device, const Resource& resource, u32 subresource,
                          ddi::SubresourceInfo* info);
u64 CheckResourceVirtualAddress(Device& device, const Resource& resource);
u32 CheckResourceAllocationHandle(Device& device, const Resource& resource);

}  // namespace BRIVO
