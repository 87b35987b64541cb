#pragma once

#include <kz/kz.h>

// Loads, stores and the matrix engine. Offsets are in bytes and need no alignment.

namespace kz {

template <class Value>
Value Load(Buffer buffer, unsigned long offset) {
    Value value;
    __builtin_memcpy(&value, buffer.bytes + offset, sizeof value);
    return value;
}

template <class Value>
void Store(Buffer buffer, unsigned long offset, const Value& value) {
    __builtin_memcpy(buffer.bytes + offset, &value, sizeof value);
}

// Reads `Count` values of the type `Stored` in one access.
template <class Stored, uint Count>
Vector<float, Count> LoadFloats(Buffer buffer, unsigned long offset) {
    Vector<Stored, Count> stored;
    __builtin_memcpy(&stored, buffer.bytes + offset, sizeof stored);
    return __builtin_convertvector(stored, Vector<float, Count>);
}

// Rounds to the nearest values of the type `Stored`.
template <class Stored, uint Count>
void StoreFloats(Buffer buffer, unsigned long offset, Vector<float, Count> values) {
    Store(buffer, offset, __builtin_convertvector(values, Vector<Stored, Count>));
}

// NaNs stay NaNs.
template <class Floats>
Floats ZeroIfNegative(Floats values) {
    return values < 0.0f ? Floats{} : values;
}

// One step of the matrix engine makes 8 sums of 16 inputs, which it takes in pairs.
constexpr uint StepInputs = 16, StepOutputs = 8, StepPairs = StepInputs / 2;
using Inputs = Vector<float, StepInputs>;
using Sums = Vector<float, StepOutputs>;

// For each pair of inputs, the two weights of every output.
struct WeightTile {
    Vector<float, 2 * StepOutputs> ofPair[StepPairs];
};

inline Sums DotProducts(Inputs inputs, const WeightTile& tile) {
    Sums sums{};
    for (uint pair = 0; pair < StepPairs; ++pair) {
        const auto both = tile.ofPair[pair];
        const Sums ofFirst = __builtin_shufflevector(both, both, 0, 2, 4, 6, 8, 10, 12, 14);
        const Sums ofSecond = __builtin_shufflevector(both, both, 1, 3, 5, 7, 9, 11, 13, 15);
        sums += inputs[2 * pair] * ofFirst + inputs[2 * pair + 1] * ofSecond;
    }
    return sums;
}

}  // namespace kz
