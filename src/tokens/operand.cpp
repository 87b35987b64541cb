#include "tokens/operand.h"

#include <algorithm>

namespace tokens {

namespace {

// The parts of an operand's first token.
constexpr u32 NoComponents = 0, OneComponent = 1, FourComponents = 2;
constexpr u32 ByMask = 0 << 2, BySwizzle = 1 << 2, BySelection = 2 << 2;
constexpr u32 ComponentShift = 4, FileShift = 12, IndexCountShift = 20;
constexpr u32 HasExtension = 1u << 31;

// The parts of the extension token, which holds the modifier.
constexpr u32 ModifierExtension = 1, ModifierShift = 6;

u32 ComponentBits(const Operand& operand) {
    if (operand.form == Operand::Form::Whole) return NoComponents;
    if (operand.file == RegisterFile::Literal) return operand.count == 1 ? OneComponent : FourComponents;
    u32 bits = 0;
    if (operand.form == Operand::Form::Destination) {
        for (u32 i = 0; i < operand.count; ++i) bits |= 1u << operand.components[i];
        return FourComponents | ByMask | bits << ComponentShift;
    }
    if (operand.count == 1) return FourComponents | BySelection | operand.components[0] << ComponentShift;
    for (u32 i = 0; i < 4; ++i) bits |= operand.components[i] << 2 * i;
    return FourComponents | BySwizzle | bits << ComponentShift;
}

}  // namespace

Operand Operand::Slice(u32 first, u32 length) const {
    Operand slice = *this;
    slice.count = length;
    for (u32 i = 0; i < 4; ++i)
        slice.components[i] = components[std::min(first + std::min(i, length - 1), count - 1)];
    return slice;
}

Operand Operand::MovedTo(u32 first) const {
    if (count == 1) return *this;
    Operand moved = *this;
    moved.count = first + count;
    std::shift_right(moved.components.begin(), moved.components.end(), first);
    return moved;
}

Operand Operand::In(Form newForm) const {
    Operand changed = *this;
    changed.form = newForm;
    return changed;
}

Operand Operand::With(Modifier newModifier) const {
    Operand changed = *this;
    changed.modifier = newModifier;
    return changed;
}

void Operand::AppendTo(std::vector<u32>& tokens) const {
    const bool isModified = modifier != Modifier::None;
    tokens.push_back(ComponentBits(*this) | static_cast<u32>(file) << FileShift |
                     static_cast<u32>(indices.size()) << IndexCountShift | (isModified ? HasExtension : 0));
    if (isModified) tokens.push_back(ModifierExtension | static_cast<u32>(modifier) << ModifierShift);
    tokens.insert(tokens.end(), indices.begin(), indices.end());
    if (file == RegisterFile::Literal)
        tokens.insert(tokens.end(), components.begin(), components.begin() + (count == 1 ? 1 : 4));
}

}  // namespace tokens
