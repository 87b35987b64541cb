#include "tokens/writer.h"

#include <algorithm>
#include <cassert>

namespace tokens {

namespace {

thread_local Writer* current = nullptr;

void Append(std::vector<u32>& tokens, Opcode opcode, u32 controls, const std::vector<Operand>& operands,
            const std::vector<u32>& words = {}) {
    const std::size_t start = tokens.size();
    tokens.push_back(static_cast<u32>(opcode) | controls);
    for (const Operand& operand : operands) operand.AppendTo(tokens);
    tokens.insert(tokens.end(), words.begin(), words.end());
    tokens[start] |= static_cast<u32>(tokens.size() - start) << InstructionLengthShift;
}

bool IsTexture(const Binding& binding) {
    return binding.declaration == Opcode::DeclareTexture || binding.declaration == Opcode::DeclareTypedUav;
}

}  // namespace

Writer::Writer(ShaderModel model) : model_(model) {
    assert(current == nullptr);
    current = this;
}

Writer::~Writer() {
    current = nullptr;
}

Writer& Writer::Current() {
    assert(current != nullptr);
    return *current;
}

Operand Writer::NewTemporary(u32 count) {
    auto free = std::ranges::find_if(temporaries_, [](const auto& lease) { return lease.expired(); });
    if (free == temporaries_.end()) free = temporaries_.emplace(free);
    const auto number = std::make_shared<u32>(static_cast<u32>(free - temporaries_.begin()));
    *free = number;
    return Operand{.file = RegisterFile::Temporary, .indices = {*number}, .lease = number}.Slice(0, count);
}

// From model 5.1 on, an operand names a view by the range that declares it and by its register. Here, each
// view has a range of its own.
bool Writer::HasRanges(const Binding& binding) const {
    return model_ == ShaderModel::V5_1 && binding.file != RegisterFile::GroupShared;
}

u32 Writer::RangeOf(const Binding& binding) const {
    const auto place = std::ranges::find(bindings_, binding);
    return static_cast<u32>(std::ranges::count(bindings_.begin(), place, binding.file, &Binding::file));
}

Operand Writer::Use(const Binding& binding) {
    const auto known = std::ranges::find_if(bindings_, [&](const Binding& other) {
        return other.file == binding.file && other.number == binding.number;
    });
    assert(known == bindings_.end() || *known == binding);
    if (known == bindings_.end()) bindings_.push_back(binding);
    if (HasRanges(binding)) return {.file = binding.file, .indices = {RangeOf(binding), binding.number}};
    return {.file = binding.file, .indices = {binding.number}};
}

Operand Writer::UseInput(RegisterFile file) {
    inputs_.insert(file);
    return Operand{.file = file}.Slice(0, 3);
}

void Writer::Emit(Opcode opcode, const std::vector<Operand>& operands, u32 controls) {
    Append(body_, opcode, controls, operands);
}

Operand Writer::Compute(Opcode opcode, u32 count, const std::vector<Operand>& sources, u32 controls) {
    const Operand result = NewTemporary(count);
    std::vector<Operand> operands;
    // An integer product has two halves. The high one comes first, and is dropped.
    if (opcode == Opcode::IntMultiply)
        operands.push_back({.file = RegisterFile::Null, .form = Operand::Form::Whole});
    operands.push_back(result.AsDestination());
    operands.insert(operands.end(), sources.begin(), sources.end());
    Append(body_, opcode, controls, operands);
    return result;
}

void Writer::Declare(std::vector<u32>& tokens, const Binding& binding) const {
    constexpr u32 InEachChannel = 0x1111, RegisterSpace = 0;
    const bool isConstants = binding.file == RegisterFile::ConstantBuffer;
    Operand operand{.file = binding.file, .indices = {binding.number}};
    std::vector<u32> words;
    if (IsTexture(binding)) words.push_back(static_cast<u32>(binding.returnType) * InEachChannel);
    if (binding.stride != 0) words.push_back(binding.stride);
    if (binding.count != 0) words.push_back(binding.count);

    if (HasRanges(binding)) {
        operand.indices = {RangeOf(binding), binding.number, binding.number};
        words.push_back(RegisterSpace);
    } else if (isConstants) {
        operand.indices = {binding.number, binding.count};
        words.clear();
    } else {
        operand.form = Operand::Form::Whole;
    }
    Append(tokens, binding.declaration, IsTexture(binding) ? Control::Texture2D : 0, {operand}, words);
}

std::vector<u32> Writer::Finish() {
    constexpr std::size_t Length = 1;
    Emit(Opcode::Return);
    std::vector<u32> tokens{static_cast<u32>(model_), 0};
    Append(tokens, Opcode::DeclareGlobalFlags, Control::RefactoringAllowed, {});
    for (const Binding& binding : bindings_) Declare(tokens, binding);
    for (const RegisterFile file : inputs_)
        Append(tokens, Opcode::DeclareInput, 0, {Operand{.file = file, .count = 3}.AsDestination()});
    if (!temporaries_.empty())
        Append(tokens, Opcode::DeclareTemporaries, 0, {}, {static_cast<u32>(temporaries_.size())});
    Append(tokens, Opcode::DeclareGroupSize, 0, {}, {groupSize_.begin(), groupSize_.end()});
    tokens.insert(tokens.end(), body_.begin(), body_.end());
    tokens[Length] = static_cast<u32>(tokens.size());
    return tokens;
}

}  // namespace tokens
