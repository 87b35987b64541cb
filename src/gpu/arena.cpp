#include "gpu/arena.h"

#include <algorithm>
#include <cstring>

#include "gpu/surface_state.h"

namespace BRIVO {

void ChunkArena::Initialize(GpuPool& pool, ResidencyValue* residency) {
    Release();
    chain_.Initialize(pool, residency);
}

void ChunkArena::Release() noexcept {
    chain_.Release();
    base_ = nullptr;
    used_ = capacity_ = gpuBase_ = 0;
}

u64 ChunkArena::Grow(u64 size, u32 alignment) {
    const u64 offset = base::AlignUp(u64{policy_.header}, alignment);
    const InternalBuffer& block = chain_.Advance(offset + size, policy_.growth);
    base_ = block.cpuAddress;
    gpuBase_ = block.gpuAddress;
    capacity_ = std::min(block.size, policy_.growth.limit);
    used_ = offset;
    std::memset(base_, 0, policy_.header);
    return offset;
}

namespace {

constexpr ChunkGrowth StateHeapGrowth{.factor = 2, .min = 0x11000, .max = 0x110000, .limit = 0x110000};
constexpr u64 MaxBindingTables = 0x10000;
constexpr u64 MaxSurfaceStates = 0x100000;

}  // namespace

void StateHeap::Initialize(GpuPool& pool, ResidencyValue* residency) {
    Release();
    chain_.Initialize(pool, residency);
}

void StateHeap::Release() noexcept {
    chain_.Release();
    base_ = nullptr;
    gpuBase_ = 0;
    bindingTables_.used = bindingTables_.end = 0;
    surfaceStates_.used = surfaceStates_.end = 0;
}

// The binding tables get half of the chunk, up to their maximum, and the surface states the rest. Both
// requests fit, because `StateHeapGrowth` doubles the larger one.
void StateHeap::Grow(u64 bindingTableBytes, u64 surfaceStateBytes) {
    if (bindingTableBytes > MaxBindingTables - sizeof NullSurfaceStates - Tail ||
        surfaceStateBytes > MaxSurfaceStates - Tail) {
        throw Exception(E_OUTOFMEMORY);
    }
    const u64 needed = std::max(bindingTableBytes, surfaceStateBytes) + sizeof NullSurfaceStates + Tail;
    PrepareChunk(chain_.Advance(needed, StateHeapGrowth));
}

void StateHeap::PrepareChunk(const InternalBuffer& block) {
    base_ = block.cpuAddress;
    gpuBase_ = block.gpuAddress;
    bindingTables_.end = std::min(block.size / 2, MaxBindingTables);
    surfaceStates_.used = bindingTables_.end;
    surfaceStates_.end = std::min(block.size, bindingTables_.end + MaxSurfaceStates);
    std::memcpy(base_, NullSurfaceStates.data(), sizeof NullSurfaceStates);
    bindingTables_.used = sizeof NullSurfaceStates;
}

CommandSpace PooledLinearBuffer::Reserve(u64 size, u32 alignment) {
    const u64 offset = base::AlignUp(used_, alignment);
    if (offset + size > block_->size) throw Exception(E_OUTOFMEMORY);
    used_ = offset + size;
    return {block_->cpuAddress + offset, block_->gpuAddress + offset, static_cast<u32>(offset), 0};
}

}  // namespace BRIVO
