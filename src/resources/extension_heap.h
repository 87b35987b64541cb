#pragma once

#include <memory>

#include "base/types.h"

namespace BRIVO {

// Process memory in whole pages, initially zero. Shared by everything that may still read it.
class ExtensionPages {
  public:
    explicit ExtensionPages(u64 size);
    ~ExtensionPages();
    ExtensionPages(const ExtensionPages&) = delete;
    ExtensionPages& operator=(const ExtensionPages&) = delete;

    u8* Data() const { return data_; }
    u64 Size() const { return size_; }

  private:
    u8* data_;
    u64 size_;
};

// Takes the place of GPU memory in a buffer through which an application sends requests to the driver. Shared
// by the heap and the buffer.
class ExtensionHeap {
  public:
    explicit ExtensionHeap(u64 size) : pages_(std::make_shared<ExtensionPages>(size)) {}
    // Also drops the request that is pending on this thread, if there is one.
    ~ExtensionHeap();
    ExtensionHeap(const ExtensionHeap&) = delete;
    ExtensionHeap& operator=(const ExtensionHeap&) = delete;

    const std::shared_ptr<ExtensionPages>& Pages() const { return pages_; }

  private:
    std::shared_ptr<ExtensionPages> pages_;
};

}  // namespace BRIVO
