#include "base/hash_text.h"

#include <iomanip>
#include <ostream>

void WriteHash128Hex(std::ostream& text, const ShaderHash128& hash) {
    constexpr int DigitsOfWord = 16;
    text << std::hex << std::setfill('0');
    for (const u64 word : {hash.low, hash.high}) text << std::setw(DigitsOfWord) << word;
}
