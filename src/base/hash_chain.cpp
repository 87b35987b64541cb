#include "base/bytes.h"
#include "base/hash.h"

void HashChain::HashBytes(const void* data, std::size_t length) {
    const u8* bytes = static_cast<const u8*>(data);
    for (; length >= 4; bytes += 4, length -= 4) Mix(base::Load<u32>(bytes));
    if (length == 0) return;
    u32 tail = 0;
    std::memcpy(&tail, bytes, length);
    Mix(tail);
}

u64 HashWords(const u32* words, std::size_t count, u64 seed) {
    HashChain chain(seed != 0 ? seed : HashChain::Empty);
    for (std::size_t i = 0; i < count; ++i) chain.Mix(words[i]);
    return chain.Value();
}
