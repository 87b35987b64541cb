#include "tokens/resources.h"

namespace tokens {

Operand Resource::Read(Opcode opcode, u32 count, std::initializer_list<Operand> address, u32 controls) const {
    std::vector<Operand> sources = address;
    sources.push_back(Use().Slice(0, count).Slice(0, 4));
    return Writer::Current().Compute(opcode, count, sources, controls);
}

void Resource::Write(Opcode opcode, std::initializer_list<Operand> address, const Operand& value) const {
    std::vector<Operand> operands{Use().Slice(0, value.count).AsDestination()};
    operands.insert(operands.end(), address);
    operands.push_back(value);
    Writer::Current().Emit(opcode, operands);
}

Uint Resource::Atomic(Opcode opcode, const Operand& address, const Uint& value) const {
    return Uint(
        Writer::Current().Compute(opcode, 1, {Use().In(Operand::Form::Whole), address, value.Source()}));
}

}  // namespace tokens
