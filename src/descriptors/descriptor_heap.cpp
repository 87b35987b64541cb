#include "descriptors/descriptor_heap.h"

#include <algorithm>

#include "gpu/surface_state.h"

namespace BRIVO {

namespace {

using ddi::DescriptorHeapDescription;
using ddi::DescriptorHeapType;

u64 FirstDescriptor(u32 type) {
    return type == DescriptorHeapType::Views ? sizeof NullSurfaceStates : 0;
}

MemoryKind StorageKind(const DescriptorHeapDescription& description) {
    if ((description.flags & DescriptorHeapDescription::GpuVisible) == 0) return MemoryKind::Cpu;
    switch (description.type) {
        case DescriptorHeapType::Views:
            return MemoryKind::Views;
        case DescriptorHeapType::Samplers:
            return MemoryKind::Samplers;
        default:  // target views: the driver copies them when they are bound
            return MemoryKind::Cpu;
    }
}

u64 StorageSize(const DescriptorHeapDescription& description) {
    constexpr u32 MaxViewsOfShaders = 0x100000;
    const u64 size = u64{description.count} * DescriptorSizeForHeapType(description.type);
    if (description.count == 0) throw Exception(E_INVALIDARG);
    if (StorageKind(description) == MemoryKind::Views && description.count > MaxViewsOfShaders)
        throw Exception(E_OUTOFMEMORY);
    return FirstDescriptor(description.type) + size;
}

void WriteNullViews(const InternalBuffer& storage, u32 count, bool everywhere) {
    std::ranges::copy(NullSurfaceStates, reinterpret_cast<SurfaceStateDescriptor*>(storage.cpuAddress));
    if (!everywhere) return;
    constexpr u8 NullType = SurfaceStateDescriptor::SurfaceType::Null << 5;
    u8* view = storage.cpuAddress + sizeof NullSurfaceStates;
    for (u32 i = 0; i < count; ++i, view += sizeof(SurfaceStateDescriptor)) view[3] = NullType;
}

}  // namespace

DescriptorHeap::DescriptorHeap(const RuntimeMemory& memory, const DescriptorHeapDescription& description,
                               bool startsWithNullViews)
    : description_(description),
      storage_(AllocateInternalBuffer(memory, StorageKind(description), MemoryUsage::Unspecified,
                                      StorageSize(description))) {
    if (Type() == DescriptorHeapType::Views)
        WriteNullViews(*storage_, description.count, startsWithNullViews);
}

u64 DescriptorHeap::CpuStart() const {
    if ((description_.flags & DescriptorHeapDescription::CpuVisible) == 0) return 0;
    return reinterpret_cast<u64>(storage_->cpuAddress) + FirstDescriptor(Type());
}

u64 DescriptorHeap::GpuStart() const {
    const bool holdsGpuViews = IsGpuVisible() && Type() == DescriptorHeapType::Views;
    return (holdsGpuViews ? storage_->gpuAddress << 20 : storage_->gpuAddress) + FirstDescriptor(Type());
}

}  // namespace BRIVO
