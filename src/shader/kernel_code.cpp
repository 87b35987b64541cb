#include "shader/kernel_code.h"

namespace BRIVO {

u64 HashWords64(std::span<const u8> code) {
    HashChain chain;
    chain.HashBytes(code.data(), code.size() / sizeof(u32) * sizeof(u32));
    return chain.Value();
}

}  // namespace BRIVO
