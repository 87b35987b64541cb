#pragma once

#include "cmdlist/dirty_flags.h"
#include "gpu/arena.h"
#include "pipeline/root_signature.h"

namespace BRIVO {

// What shaders get with a draw or dispatch: constants, addresses and tables of descriptors, as the root
// signature lays them out. They are kept in memory of the processor; the GPU gets copies.
class RootArguments {
  public:
    // Every change raises `flag`.
    explicit RootArguments(Dirty flag) : flag_(flag) {}

    // Arguments of another signature start as zeros.
    void Bind(const RootSignature& signature, ChunkArena& memory, DirtyFlags& dirty) {
        if (&signature != signature_) StartWith(signature, memory, dirty);
    }
    void Clear(ChunkArena& memory, DirtyFlags& dirty) {
        if (signature_ != nullptr) StartWith(*signature_, memory, dirty);
    }

    const RootSignature* Signature() const { return signature_; }
    std::span<const u8> Values() const { return values_; }

    // The place of a parameter's argument. Without a signature there is none.
    u8* Change(u32 parameter, DirtyFlags& dirty) {
        dirty.Set(flag_);
        return signature_ != nullptr ? values_.data() + signature_->ArgumentOf(parameter).offset : nullptr;
    }

  private:
    void StartWith(const RootSignature& signature, ChunkArena& memory, DirtyFlags& dirty);

    const RootSignature* signature_ = nullptr;
    std::span<u8> values_;
    Dirty flag_;
};

}  // namespace BRIVO
