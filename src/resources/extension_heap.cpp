#include "resources/extension_heap.h"

#include "base/bytes.h"
#include "base/failure.h"
#include "platform/memory.h"
#include "resources/extension_request.h"

namespace BRIVO {

ExtensionPages::ExtensionPages(u64 size) : data_(nullptr), size_(base::AlignUp(size, platform::PageSize)) {
    constexpr u64 Largest = 0xFFFFFFFF;
    if (size > Largest) throw Exception(E_INVALIDARG);
    data_ = static_cast<u8*>(platform::ReserveMemory(size_));
    if (data_ == nullptr) throw Exception(E_OUTOFMEMORY);
    if (!platform::CommitMemory(data_, size_)) {
        platform::ReleaseMemory(data_, size_);
        throw Exception(E_OUTOFMEMORY);
    }
}

ExtensionPages::~ExtensionPages() {
    platform::ReleaseMemory(data_, size_);
}

ExtensionHeap::~ExtensionHeap() {
    DropExtensionRequest();
}

}  // namespace BRIVO
