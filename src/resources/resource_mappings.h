#pragma once

#include "siblings/skm.h"

// GPU addresses that a resource holds besides those of its heap. They are released with the object that holds
// them, or earlier by Release, which returns the result.

namespace BRIVO {

struct Device;

// A separate range of GPU addresses for a texture in the standard swizzle, whose pages must be mapped in the
// order that the memory-layout module gives.
class SwizzledRange {
  public:
    SwizzledRange(Device& device, const siblings::SkmResourceInfo& layout);
    ~SwizzledRange() { Release(); }
    SwizzledRange(const SwizzledRange&) = delete;
    SwizzledRange& operator=(const SwizzledRange&) = delete;

    u64 Address() const { return address_; }
    // The surface lies `offset` bytes after the start of the allocation, whose own address is `heapAddress`.
    void Map(const siblings::SkmResourceInfo& layout, u32 allocation, u64 offset, u64 heapAddress);
    HRESULT Release() noexcept;

  private:
    Device& device_;
    const u64 size_;
    u64 pagingFenceValue_ = 0;
    u64 address_;
};

// A surface of a reserved resource. The memory-layout module gives it addresses, and pages when a queue maps
// tiles.
class ReservedSurface {
  public:
    ReservedSurface(Device& device, siblings::SkmResourceInfo& layout);
    ~ReservedSurface() { Release(); }
    ReservedSurface(const ReservedSurface&) = delete;
    ReservedSurface& operator=(const ReservedSurface&) = delete;

    HRESULT Release() noexcept;

  private:
    Device& device_;
    siblings::SkmResourceInfo* layout_;
};

// The SkmMappingCallback for surfaces that are mapped without a queue. Reserves and releases addresses, but
// refuses to change pages: only queues do that. If the kernel-mode driver carries out all operations itself,
// passes them on to it.
HRESULT ChangeReservedRange(void* device, siblings::SkmMappingOperation* operation);

// An image for the screen, which the module maps itself.
class PresentableMapping {
  public:
    // Fills the request's addresses. `stencil` is the layout of a separate stencil, or null.
    PresentableMapping(Device& device, siblings::SkmMapRequest& request, siblings::SkmResourceInfo* layout,
                       siblings::SkmResourceInfo* stencil);
    ~PresentableMapping() { Release(); }
    PresentableMapping(const PresentableMapping&) = delete;
    PresentableMapping& operator=(const PresentableMapping&) = delete;

    HRESULT Release() noexcept;

  private:
    PresentableMapping(Device& device, siblings::SkmResourceInfo* layout, siblings::SkmResourceInfo* stencil)
        : device_(device), layouts_{layout, stencil}, layoutCount_(stencil != nullptr ? 2 : 1) {}

    Device& device_;
    siblings::SkmResourceInfo* const layouts_[2];
    const u32 layoutCount_;
    u64 address_ = 0;
};

}  // namespace BRIVO
