#pragma once

#include "cmdlist/dirty_flags.h"
#include "gpu/arena.h"
#include "pipeline/root_signature.h"

namespace BRIVO {

// The root arguments of draws or dispatches: constants, addresses and descriptor tables, as the root
// signature lays them out. They are kept in CPU memory; the GPU gets copies.
class RootArguments {
  public:
    // Every change raises `flag`.
    explicit RootArguments(Dirty flag) : flag_(flag) {}

    // Binding another signature than before sets all arguments to 0.
    void Bind(const RootSignature& signature, ChunkArena& memory, DirtyFlags& dirty) {
        if (&signature != signature_) StartWith(signature, memory, dirty);
    }
    void Unbind(DirtyFlags& dirty) {
        signature_ = nullptr;
        values_ = {};
        dirty.Set(flag_);
    }
    void Clear(ChunkArena& memory, DirtyFlags& dirty) {
        if (signature_ != nullptr) StartWith(*signature_, memory, dirty);
    }

    const RootSignature* Signature() const { return signature_; }
    std::span<const u8> Values() const { return values_; }

    // Returns where to write a parameter's argument. Null if no signature is bound.
    u8* Change(u32 parameter, DirtyFlags& dirty) {
        dirty.Set(flag_);
        return signature_ != nullptr ? values_.data() + signature_->ArgumentOf(parameter).offset : nullptr;
    }

    // The descriptor table that the application has set at this offset. `Values` has it in an encoding that
    // only the compiler module knows. 0 if none is set.
    u32 TableAt(u32 offset) const {
        return offset + sizeof(u32) <= values_.size() ? base::Load<u32>(tables_, offset) : 0;
    }
    void SetTable(u32 parameter, u32 table, u32 encoded, DirtyFlags& dirty) {
        const u32 offset = signature_->ArgumentOf(parameter).offset;
        base::Store<u32>(values_.data(), offset, encoded);
        base::Store<u32>(tables_, offset, table);
        dirty.Set(flag_);
    }

  private:
    void StartWith(const RootSignature& signature, ChunkArena& memory, DirtyFlags& dirty);

    const RootSignature* signature_ = nullptr;
    std::span<u8> values_;
    u8* tables_ = nullptr;  // laid out as the values
    Dirty flag_;
};

// Copies dword by dword: a wide load right after the narrow store of a single constant would stall.
inline void CopyArguments(std::span<const u8> from, u8* to) {
    for (std::size_t i = 0; i < from.size(); i += sizeof(u32))
        base::Store<u32>(to, i, base::Load<u32>(from.data(), i));
}

}  // namespace BRIVO
