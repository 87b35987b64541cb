#include "gpu/chunk_chain.h"

#include <algorithm>

#include "base/room.h"

namespace BRIVO {

u64 ChunkGrowth::NextSize(u64 needed, u64 before) const {
    if (needed > limit) throw Exception(E_OUTOFMEMORY);
    return std::min(std::max(factor * needed, std::min(std::max(factor * before, min), max)), limit);
}

void ChunkChain::Release() noexcept {
    for (const Chunk& chunk : chunks_) pool_->Return(chunk.block);
    chunks_.clear();
    current_ = 0;
}

const InternalBuffer& ChunkChain::Advance(u64 needed, const ChunkGrowth& growth) {
    assert(pool_ != nullptr && "the chain is initialized");
    if (current_ == Count()) {
        base::MakeRoomForOne(chunks_);
        const u64 before = current_ != 0 ? chunks_.back().block->size : 0;
        chunks_.push_back({pool_->AllocateBlock(growth.NextSize(needed, before)), 0});
    } else if (Chunk& next = chunks_[current_]; next.block->size < needed) {
        const InternalBuffer* larger = pool_->AllocateBlock(growth.NextSize(needed, next.block->size));
        pool_->FreeBlock(std::exchange(next.block, larger));
    }
    const InternalBuffer& block = *chunks_[current_++].block;
    if (residency_ != nullptr) residency_->Include(block);
    return block;
}

void ChunkChain::Prepare(u64 size, u32 count, const ChunkGrowth& growth) {
    for (u32 i = 0; i < count; ++i) Advance(i == 0 ? size : 0, growth);
    isPrepared_ = count != 0;
}

void ChunkChain::FreeFirst() {
    assert(!chunks_.empty());
    pool_->FreeBlock(chunks_.front().block);
    chunks_.erase(chunks_.begin());
    current_ = std::min(current_, Count());
}

}  // namespace BRIVO
