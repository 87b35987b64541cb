#pragma once

#include "passes/own_objects.h"

namespace BRIVO::passes {

// A descriptor heap of equal tables, for example one for each slice of an image.
class ViewTables {
  public:
    ViewTables(const Client& client, OwnObjects& objects, u32 tables, u32 viewsOfTable);

    struct Place {
        u32 table;
        u32 view;
    };
    void SetTextureToRead(Place place, Handle texture, ddi::Format format, u32 slice = 0) const;
    void SetTextureToWrite(Place place, Handle texture, ddi::Format format, u32 slice = 0) const;
    // Without a stride, creates a raw view.
    void SetBufferToWrite(Place place, Handle buffer, ddi::Format format, u32 elements, u32 stride = 0) const;

    Handle Heap() const { return heap_; }
    ddi::TypedHandle Memory() const { return {heap_, ddi::HandleType::DescriptorHeap}; }
    u64 GpuHandle(u32 table) const { return gpuStart_ + OffsetOf({table, 0}); }

  private:
    u64 OffsetOf(Place place) const { return u64{place.table * viewsOfTable_ + place.view} * increment_; }
    u64 CpuHandle(Place place) const { return cpuStart_ + OffsetOf(place); }

    const Client& client_;
    const Handle heap_;
    const u64 cpuStart_;
    const u64 gpuStart_;
    const u32 increment_;
    const u32 viewsOfTable_;
};

}  // namespace BRIVO::passes
