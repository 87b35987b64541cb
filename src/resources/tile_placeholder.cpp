#include "resources/tile_placeholder.h"

#include "base/bytes.h"
#include "ddi/tiles.h"

namespace BRIVO {

namespace {

u64 SizeFor(siblings::SkmClient& client, const siblings::SkmResourceInfo& resource) {
    constexpr u32 OfPlaceholder = 0x4000000;
    const u64 size =
        CallOutside([&] { return client.operations->GetMappingSize(&client, &resource, OfPlaceholder); });
    return base::AlignUp(size, ddi::TileBytes);
}

}  // namespace

// Holds the lock while the runtime allocates: another queue that gets here needs the same memory and must
// wait anyway.
const InternalBuffer& TilePlaceholder::Get(const RuntimeMemory& memory,
                                           const siblings::SkmResourceInfo& resource) {
    std::lock_guard lock(mutex_);
    if (!buffer_) {
        buffer_ = AllocateInternalBuffer(memory, MemoryKind::GpuBuffer, MemoryUsage::Unspecified,
                                         SizeFor(memory.Layouts(), resource));
    }
    return *buffer_;
}

HRESULT TilePlaceholder::Release(const RuntimeMemory& memory) noexcept {
    const InternalBufferOwner buffer = std::move(buffer_);
    return buffer ? memory.Evict(buffer->allocation) : S_OK;
}

}  // namespace BRIVO
