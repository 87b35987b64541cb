#pragma once

#include <cstring>
#include <vector>

#include "base/hash.h"

namespace base {

// Words that are hashed together, in the order in which they were added.
class WordList {
  public:
    void Add(u32 word) { words_.push_back(word); }
    void Add64(u64 value) { Add(&value, 1); }
    template <class Record>
    void Add(const Record* records, std::size_t count) {
        static_assert(sizeof(Record) % sizeof(u32) == 0);
        const std::size_t end = words_.size();
        words_.resize(end + count * sizeof(Record) / sizeof(u32));
        if (count != 0) std::memcpy(&words_[end], records, count * sizeof(Record));
    }

    bool IsEmpty() const { return words_.empty(); }
    u64 Hash64() const { return CityHash64(words_.data(), words_.size() * sizeof(u32)); }
    u64 HashWords(u64 seed) const { return ::HashWords(words_.data(), words_.size(), seed); }
    u32 Hash32() const { return CityHash32(words_.data(), words_.size() * sizeof(u32)); }

  private:
    std::vector<u32> words_;
};

}  // namespace base
