#pragma once

#include "resources/layout_request.h"
#include "siblings/skm_allocation.h"

namespace BRIVO {

// The surfaces of one resource, laid out, and what the runtime is told of them.
struct ResourceLayouts {
    ResourceLayouts() {}  // with a defaulted constructor, g++ would clear the whole object first

    siblings::OwnedLayout main;  // null when the module cannot lay the resource out: then the rest is empty
    std::array<siblings::OwnedLayout, 2> planes;
    // Only auxiliary surfaces with memory of their own. Offsets count from the start of the main surface.
    std::array<siblings::OwnedLayout, AuxSurface::Count> auxiliaries;
    std::array<u64, AuxSurface::Count> auxOffsets{};
    ddi::ResourceAllocationInfo info{};
};

ResourceLayouts LayOut(siblings::SkmClient& client, const LayoutRequest& request);

// What the runtime is told of a resource that another device has laid out.
ddi::ResourceAllocationInfo DescribeOpened(const siblings::SkmResourceInfo& main);

}  // namespace BRIVO
