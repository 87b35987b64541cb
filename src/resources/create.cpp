#include "resources/create.h"

#include <algorithm>

#include "core/device.h"
#include "gpu/surface_formats.h"
#include "passes/resource_objects.h"
#include "resources/allocation_info.h"
#include "resources/extension_request.h"
#include "resources/heap.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

using ddi::ResourceDescription;
using ddi::ResourceFlags;
using ddi::TextureLayout;

// Destroys a new resource again if the creation of its heap fails.
class UnfinishedResource {
  public:
    explicit UnfinishedResource(HandleRecord* handle) : handle_(handle) {}
    ~UnfinishedResource() {
        if (handle_ != nullptr) DestroyThroughRecord<Resource>(handle_);
    }
    UnfinishedResource(const UnfinishedResource&) = delete;
    UnfinishedResource& operator=(const UnfinishedResource&) = delete;

    void Keep() { handle_ = nullptr; }

  private:
    HandleRecord* handle_;
};

// Empties both handles, so that the runtime finds them empty after any failure. A handle has memory only if
// its object is described.
void ClearRecords(const HeapAndResource& wanted) {
    if (wanted.heapDescription != nullptr && wanted.heap != nullptr) *wanted.heap = {};
    if (wanted.description != nullptr && wanted.resource != nullptr) *wanted.resource = {};
}

bool TakeExtensionMark(ResourceDescription& description) {
    const bool isMarked = (description.width & ResourceDescription::ExtensionHeapWidth) != 0;
    description.width &= ~ResourceDescription::ExtensionHeapWidth;
    return isMarked;
}

void TakeAllocationInfoOverride(ResourceDescription& description) {
    OverrideMipCount(description);
    const auto& request = PendingExtensionRequest();
    if (request && request->Function() == ExtensionFunction::MipCount) DropExtensionRequest();
}

void MakeSingleSampled(ResourceDescription& description) {
    description.sampleCount = 1;
    description.sampleQuality = 0;
}

// The passes work on single-sampled images. When an application creates a multisampled resource,
// anti-aliasing either replaces its multisampling or is switched off for good. Sharpening is always switched
// off.
void AdjustMultisampling(PassSwitches& passes, ResourceDescription& description) {
    if (description.sampleCount <= 1) return;
    passes.sharpens = false;
    if (!passes.antiAliases) return;
    if (passes.replacesMultisampling) return MakeSingleSampled(description);
    passes.antiAliases = false;
}

// Returns the requested description with the driver's changes.
ResourceDescription Adjust(Device& device, ResourceDescription description, bool isPresentable) {
    AdjustMultisampling(device.passes, description);
    if (isPresentable && (device.passes.antiAliases || device.passes.sharpens))
        description.flags |= ResourceFlags::ShaderResource | ResourceFlags::UnorderedAccess;
    const u32 forced = ForcedSampleCount(device, description.sampleCount);
    if (forced == 1) {
        MakeSingleSampled(description);
    } else if (forced != 0) {
        description.sampleCount = forced;
    }
    return description;
}

// Whether the resource may have views that would misread its lossless compression, which depends on the
// channels of the format.
bool HasIncompatibleViews(const HeapAndResource& wanted) {
    const ddi::Format family = SurfaceFormatOf(wanted.description->format).family;
    return std::ranges::any_of(wanted.castableFormats, [&](ddi::Format format) {
        return SurfaceFormatOf(format).family != family || !SuitsLosslessCompression(format);
    });
}

bool IsCpuVisible(const ddi::HeapDescription* heap, const HandleRecord* placementBuffer) {
    if (heap != nullptr) return heap->cpuPageProperty != ddi::HeapDescription::NoCpuAccess;
    return placementBuffer != nullptr && ObjectFromHandle<Resource>(placementBuffer).IsCpuVisible();
}

}  // namespace

ddi::HeapAndResourceSizes CalcHeapAndResourceSize(const Device& device, const ddi::HeapDescription* heap,
                                                  const ResourceDescription* resource) {
    ddi::HeapAndResourceSizes sizes{};
    if (heap != nullptr) sizes.heap = sizeof(HandleRecord);
    if (resource != nullptr) {
        const PassObjects objects = NeedsAuxPassObjects(device.passes, device.hasD3D9On12, heap, *resource);
        sizes.resource = sizeof(HandleRecord) + objects.GetResourceObjectSize();
    }
    return sizes;
}

bool CreateHeapAndResourceWorker(Device& device, const HeapAndResource& wanted) {
    ClearRecords(wanted);
    const ddi::HeapDescription* heap = wanted.heapDescription;
    if (wanted.description == nullptr) {
        if (heap != nullptr) {
            const Heap::Options options{.runtimeResource = wanted.runtimeResource};
            CreateThroughRecord<Heap>(wanted.heap, device, *heap, options, nullptr);
        }
        return false;
    }

    ResourceDescription& description = *wanted.description;
    const bool isReserved = heap == nullptr && description.placementBuffer == nullptr;
    const bool isExtension = !isReserved && TakeExtensionMark(description);
    if (isReserved && description.layout == TextureLayout::Standard64K)
        description.layout = TextureLayout::Undefined64K;

    ResourceDescription asked = description;
    TakeAllocationInfoOverride(asked);
    const bool isPresentable = heap != nullptr && (heap->flags & ddi::HeapDescription::Primary) != 0;
    const AllocationQuestion question(device, asked, heap != nullptr ? heap->alignment : 0);
    Resource& resource = CreateThroughRecord<Resource>(
        wanted.resource, device, Adjust(device, asked, isPresentable),
        Resource::Options{.handle = wanted.resource,
                          .protectedSession = wanted.protectedSession,
                          .isReserved = isReserved,
                          .isPresentable = isPresentable,
                          .isCpuVisible = IsCpuVisible(heap, description.placementBuffer),
                          .hasIncompatibleViews = HasIncompatibleViews(wanted),
                          .clearValue = wanted.clearValue,
                          .question = &question});
    if (heap == nullptr) return isExtension;

    UnfinishedResource unfinished(wanted.resource);
    const Heap::Options options{.runtimeResource = wanted.runtimeResource, .isExtension = isExtension};
    CreateThroughRecord<Heap>(wanted.heap, device, *heap, options, &resource);
    unfinished.Keep();
    // The private memory has room for these objects: since its size was reported, passes can only have been
    // turned off.
    const PassObjects objects = NeedsAuxPassObjects(device.passes, device.hasD3D9On12, heap, description);
    resource.CreatePasses(objects, asked);
    return isExtension;
}

void CreateOpened(Device& device, const ddi::OpenedAllocation& opened, HandleRecord* heap,
                  u64 runtimeResource, u64 protectedSession, HandleRecord* handle) {
    *Require(heap) = *Require(handle) = {};
    Resource& resource = CreateThroughRecord<Resource>(handle, device, opened, handle, protectedSession);
    UnfinishedResource unfinished(handle);
    CreateThroughRecord<Heap>(heap, device, resource, runtimeResource);
    unfinished.Keep();
}

}  // namespace BRIVO
