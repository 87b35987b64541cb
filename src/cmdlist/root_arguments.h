#pragma once

#include "gpu/arena.h"
#include "pipeline/root_signature.h"

namespace BRIVO {

// What shaders get with a draw or dispatch: constants, addresses and tables of descriptors, as the root
// signature lays them out. They are kept in memory of the processor; the GPU gets copies.
class RootArguments {
  public:
    // Arguments of another signature start as zeros.
    void Bind(const RootSignature& signature, ChunkArena& memory) {
        if (&signature != signature_) StartWith(signature, memory);
    }
    void Clear(ChunkArena& memory) {
        if (signature_ != nullptr) StartWith(*signature_, memory);
    }

    const RootSignature* Signature() const { return signature_; }
    std::span<const u8> Values() const { return values_; }

    // The place of a parameter's argument. Without a signature there is none.
    u8* Change(u32 parameter) {
        haveChanged = true;
        return signature_ != nullptr ? values_.data() + signature_->ArgumentOf(parameter).offset : nullptr;
    }

    bool haveChanged = false;  // since the GPU got its copy

  private:
    void StartWith(const RootSignature& signature, ChunkArena& memory);

    const RootSignature* signature_ = nullptr;
    std::span<u8> values_;
};

}  // namespace BRIVO
