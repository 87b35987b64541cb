#pragma once

#include "siblings/skm.h"

// GPU addresses that a resource holds beside those of its heap. They go with the object that holds them;
// Release gives them back before, and answers how that went.

namespace BRIVO {

struct Device;

// A range of its own: textures in the standard swizzle need their pages in the order that the module wants.
class SwizzledRange {
  public:
    SwizzledRange(Device& device, const siblings::SkmResourceInfo& layout);
    ~SwizzledRange() { Release(); }
    SwizzledRange(const SwizzledRange&) = delete;
    SwizzledRange& operator=(const SwizzledRange&) = delete;

    u64 Address() const { return address_; }
    // The surface lies `offset` bytes behind the start of the allocation, whose own address is `heapAddress`.
    void Map(const siblings::SkmResourceInfo& layout, u32 allocation, u64 offset, u64 heapAddress);
    HRESULT Release() noexcept;

  private:
    Device& device_;
    const u64 size_;
    u64 pagingFenceValue_ = 0;
    u64 address_;
};

// A surface of a reserved resource: the module gives it addresses, and pages when a queue maps tiles.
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

// What the module asks for while it maps a surface: a SkmMappingCallback that needs no queue. It reserves and
// releases addresses; pages change only in the batches of a queue. Where the kernel-mode driver carries out
// every operation itself, all of them go there.
HRESULT ChangeReservedRange(void* device, siblings::SkmMappingOperation* operation);

// An image for the screen, which the module maps itself.
class PresentableMapping {
  public:
    // Fills the request's addresses. The second layout is a separate stencil's, or null.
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
