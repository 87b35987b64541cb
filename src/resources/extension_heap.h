#pragma once

#include <memory>

#include "base/types.h"

namespace BRIVO {

// Memory of the process in whole pages, zero at first. Whoever may still read it shares it.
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

// What stands in for GPU memory behind a buffer through which an application sends requests to the driver.
// Shared by the heap and the buffer.
class ExtensionHeap {
  public:
    explicit ExtensionHeap(u64 size) : pages_(std::make_shared<ExtensionPages>(size)) {}
    // A request of this thread that still waits to be taken goes with its heap.
    ~ExtensionHeap();
    ExtensionHeap(const ExtensionHeap&) = delete;
    ExtensionHeap& operator=(const ExtensionHeap&) = delete;

    const std::shared_ptr<ExtensionPages>& Pages() const { return pages_; }

  private:
    std::shared_ptr<ExtensionPages> pages_;
};

}  // namespace BRIVO
