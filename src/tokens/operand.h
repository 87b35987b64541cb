#pragma once

#include <array>
#include <memory>
#include <vector>

#include "tokens/opcodes.h"

namespace tokens {

// What an instruction reads or writes: components of a register, a literal, or a resource.
struct Operand {
    enum class Form { Whole, Source, Destination };

    RegisterFile file;
    Form form = Form::Source;
    u32 count = 4;                              // the number of components in use
    std::array<u32, 4> components{0, 1, 2, 3};  // their numbers, or the bits of a literal
    std::vector<u32> indices;
    Modifier modifier = Modifier::None;
    // Keeps a temporary register from being reused while an operand names it.
    std::shared_ptr<const void> lease;

    static Operand Literal(u32 bits) {
        return {.file = RegisterFile::Literal, .count = 1, .components = {bits, bits, bits, bits}};
    }

    // `length` components from `first` on. Beyond its end an operand repeats its last component.
    Operand Slice(u32 first, u32 length) const;
    // Returns the operand with its components shifted, as the source of an instruction that writes from
    // component `first` on.
    Operand MovedTo(u32 first) const;
    Operand In(Form newForm) const;
    Operand AsDestination() const { return In(Form::Destination); }
    Operand With(Modifier newModifier) const;

    void AppendTo(std::vector<u32>& tokens) const;
};

}  // namespace tokens
