#pragma once

#include <unordered_map>

#include "base/hash.h"

namespace BRIVO {

// The values that a profile sets for single shaders. Empty for most applications. Filled while the adapter
// opens, then only read, from all threads and without a lock.
template <class Value>
class ShaderOverrides {
  public:
    void MakeRoomFor(std::size_t more) { values_.reserve(values_.size() + more); }
    // Does nothing if the shader already has a value.
    void AddReplacementEntry(const ShaderHash128& shader, Value value) { values_.try_emplace(shader, value); }
    // Replaces the shader's value if it already has one.
    void Replace(const ShaderHash128& shader, Value value) { values_.insert_or_assign(shader, value); }
    void Remove(const ShaderHash128& shader) { values_.erase(shader); }

    // Returns null if the profile sets nothing for the shader.
    const Value* Find(const ShaderHash128& shader) const {
        if (values_.empty()) return nullptr;
        const auto found = values_.find(shader);
        return found != values_.end() ? &found->second : nullptr;
    }

  private:
    std::unordered_map<ShaderHash128, Value> values_;
};

}  // namespace BRIVO
