#pragma once

#include <set>

#include "tokens/operand.h"

namespace tokens {

// A register that is bound to memory, and how the shader sees that memory.
struct Binding {
    Opcode declaration;
    RegisterFile file;
    u32 number;
    u32 stride = 0;  // of structures, in bytes
    u32 count = 0;   // structures in group-shared memory, or 16-byte registers in a constant buffer
    ReturnType returnType = ReturnType::Float;  // of a texture

    bool operator==(const Binding&) const = default;
};

// Collects the tokens of one compute shader. While it exists, values, resources and statements on its thread
// write into it.
class Writer {
  public:
    explicit Writer(ShaderModel model);
    ~Writer();
    Writer(const Writer&) = delete;
    Writer& operator=(const Writer&) = delete;

    static Writer& Current();

    void SetGroupSize(u32 x, u32 y, u32 z) { groupSize_ = {x, y, z}; }
    // Returns the lowest temporary register that no operand uses.
    Operand NewTemporary(u32 count);
    // Returns the operand for a binding, and declares the binding on first use.
    Operand Use(const Binding& binding);
    Operand UseInput(RegisterFile file);

    void Emit(Opcode opcode, const std::vector<Operand>& operands = {}, u32 controls = 0);
    // Writes an instruction. Returns the new temporary register for the `count` components of its result.
    Operand Compute(Opcode opcode, u32 count, const std::vector<Operand>& sources, u32 controls = 0);

    std::vector<u32> Finish();

  private:
    bool HasRanges(const Binding& binding) const;
    u32 RangeOf(const Binding& binding) const;
    void Declare(std::vector<u32>& tokens, const Binding& binding) const;

    const ShaderModel model_;
    std::array<u32, 3> groupSize_{1, 1, 1};
    std::vector<std::weak_ptr<const void>> temporaries_;
    std::vector<Binding> bindings_;
    std::set<RegisterFile> inputs_;
    std::vector<u32> body_;
};

}  // namespace tokens
