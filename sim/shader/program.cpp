#include "sim/shader/program.h"

#include <algorithm>
#include <optional>

#include "sim/gpu/memory.h"

namespace sim::shader {

namespace {

using Layout = Declaration::Layout;

constexpr u32 MaxThreads = 1024, MaxTemporaries = 4096;

// What an instruction's operands are, a letter for each:
//     d  a destination      r  raw memory           t  a texture
//     s  a source           u  structured memory    a  memory of integers
//     0  a destination that must be null
// A capital letter means that the memory must be writable.
std::optional<std::string_view> OperandsOf(Op opcode) {
    constexpr std::pair<Op, std::string_view> Forms[] = {
        {Op::If, "s"},
        {Op::Else, ""},
        {Op::Endif, ""},
        {Op::Loop, ""},
        {Op::Breakc, "s"},
        {Op::Endloop, ""},
        {Op::Ret, ""},
        {Op::Sync, ""},
        {Op::Dp3, "dss"},
        {Op::Imul, "0dss"},
        {Op::Ld, "dst"},
        {Op::LdUavTyped, "dsT"},
        {Op::StoreUavTyped, "Tss"},
        {Op::LdRaw, "dsr"},
        {Op::StoreRaw, "Rss"},
        {Op::LdStructured, "dssu"},
        {Op::StoreStructured, "Usss"},
        {Op::Resinfo, "dst"},
        {Op::Bufinfo, "du"},
        {Op::ImmAtomicIadd, "dAss"},
        {Op::ImmAtomicExch, "dAss"},
    };
    for (const auto& [known, form] : Forms) {
        if (known == opcode) return form;
    }
    const Arithmetic* arithmetic = Arithmetic::Find(opcode);
    if (arithmetic == nullptr) return std::nullopt;
    return std::string_view("dsss").substr(0, 1 + arithmetic->sourceCount);
}

std::optional<RegisterClass> ClassOf(OperandToken token) {
    switch (token.OperandType()) {
        case OperandToken::Resource:
            return RegisterClass::ShaderResource;
        case OperandToken::UnorderedAccessView:
            return RegisterClass::UnorderedAccess;
        case OperandToken::ConstantBuffer:
            return RegisterClass::ConstantBuffer;
        case OperandToken::ThreadGroupSharedMemory:
            return RegisterClass::GroupShared;
        default:
            return std::nullopt;
    }
}

bool MemoryFits(char letter, const Declaration& memory) {
    const bool isWritable = memory.registers != RegisterClass::ShaderResource;
    if (std::isupper(letter) != 0 && !isWritable) return false;
    switch (std::tolower(letter)) {
        case 'r':
            return memory.layout == Layout::Raw;
        case 'u':
            return memory.layout == Layout::Structured;
        case 't':
            return memory.layout == Layout::FloatTexture || memory.layout == Layout::IntegerTexture;
        case 'a':
            return memory.layout != Layout::FloatTexture;
        default:
            return false;
    }
}

class Decoder {
  public:
    explicit Decoder(std::span<const u32> tokens) : tokens_(tokens), end_(tokens.size()) {}

    Program Run() {
        const u32 version = Take();
        Check(version == ComputeShader50 || version == ComputeShader51, "is not a compute shader of model 5");
        hasRanges_ = version == ComputeShader51;
        Check(Take() == tokens_.size(), "has another length than its header states");
        while (next_ < tokens_.size()) ReadInstruction();

        const auto [x, y, z] = program_.groupSize;
        const u64 threads = std::max({x, y, z}) <= MaxThreads ? u64{x} * y * z : 0;
        Check(threads != 0 && threads <= MaxThreads, "has groups of an impossible size");
        Check(open_.empty(), "leaves a block open");
        Check(!program_.instructions.empty() && program_.instructions.back().token.Opcode() == Op::Ret,
              "does not return");
        return std::move(program_);
    }

  private:
    // An `if`, `else` or `loop` whose end has not come yet.
    struct Block {
        u32 start;
        std::vector<u32> breaks;
    };

    void Check(bool holds, std::string_view problem) const {
        if (holds) return;
        throw GpuFault("A kernel " + std::string(problem) + " (token " + std::to_string(start_) + ").");
    }

    u32 Take() {
        Check(next_ < end_, "has an instruction that is cut short");
        return tokens_[next_++];
    }

    void ReadInstruction() {
        start_ = next_;
        const OpcodeToken token{tokens_[next_++]};
        end_ = std::min(start_ + token.Length(), tokens_.size());
        if (!ReadDeclaration(token)) {
            const auto form = OperandsOf(token.Opcode());
            Check(form && !token.IsExtended(),
                  "has the unknown instruction " + Hex(static_cast<u32>(token.Opcode())));
            Instruction instruction{token, Arithmetic::Find(token.Opcode())};
            for (const char letter : *form) {
                const Operand operand = ReadOperand();
                Check(Fits(letter, operand), "has an operand that does not fit its instruction");
                if (operand.kind != Operand::Kind::Null) instruction.operands.push_back(operand);
            }
            program_.instructions.push_back(std::move(instruction));
            LinkBlocks();
        }
        Check(next_ == start_ + token.Length(), "has an instruction of a wrong length");
    }

    bool ReadDeclaration(OpcodeToken token) {
        switch (token.Opcode()) {
            case Op::DclGlobalFlags:
                return true;
            case Op::DclInput:
                inputs_.push_back(OperandToken{Take()}.OperandType());
                return true;
            case Op::DclTemps:
                program_.registerCount = Program::FirstTemporary + std::min(Take(), MaxTemporaries);
                return true;
            case Op::DclThreadGroup:
                for (u32& size : program_.groupSize) size = Take();
                return true;
            case Op::DclConstantBuffer:
                return Declare(Layout::Constants);
            case Op::DclResource:
            case Op::DclUavTyped:
                Check(token.Dimension() == Texture2DDimension,
                      "declares a texture that is not two-dimensional");
                return Declare(Layout::FloatTexture);
            case Op::DclResourceRaw:
            case Op::DclUavRaw:
                return Declare(Layout::Raw);
            case Op::DclResourceStructured:
            case Op::DclUavStructured:
            case Op::DclTgsmStructured:
                return Declare(Layout::Structured);
            default:
                return false;
        }
    }

    bool Declare(Layout layout) {
        const auto registers = ClassOf(OperandToken{Take()});
        Check(registers.has_value(), "declares an operand that is not memory");
        const bool isShared = registers == RegisterClass::GroupShared, isRange = hasRanges_ && !isShared;
        Declaration declaration{*registers, layout, Take()};
        declaration.number = isRange ? Take() : declaration.name;
        if (isRange) Check(Take() == declaration.number, "declares an array of views");
        if (layout == Layout::Constants) declaration.size = Take() * u32{sizeof(Vector)};
        if (layout == Layout::Structured) declaration.stride = Take();
        if (layout == Layout::Structured) Check(declaration.stride != 0, "declares empty structures");
        if (layout == Layout::FloatTexture) {
            const u32 type = FieldAt(Take(), 0, 4);
            if (type == SintReturn || type == UintReturn) declaration.layout = Layout::IntegerTexture;
        }
        if (isShared) declaration.size = Take() * declaration.stride;
        if (isRange) declaration.space = Take();
        program_.declarations.push_back(declaration);
        return true;
    }

    Operand ReadOperand() {
        const OperandToken token{Take()};
        const ModifierToken modifier{token.IsExtended() ? Take() : 0};
        Check(!token.HasComputedIndex(), "uses a computed register number");
        std::array<u32, 3> indices{};
        for (u32 i = 0; i < token.IndexCount(); ++i) indices[i] = Take();

        Operand operand = Locate(token, indices);
        operand.isNegated = modifier.Negates();
        operand.isAbsolute = modifier.TakesAbsolute();
        if (operand.kind == Operand::Kind::Literal) {
            operand.components.fill(Take());
            for (u32 i = 1; i < token.ComponentCount(); ++i) operand.components[i] = Take();
        } else if (token.SelectionMode() == OperandToken::Mask) {
            operand.mask = token.WriteMask();
        } else {
            const bool isSwizzled = token.SelectionMode() == OperandToken::Swizzle;
            for (u32 i = 0; i < 4; ++i) operand.components[i] = token.Selected(isSwizzled ? i : 0);
        }
        return operand;
    }

    Operand Locate(OperandToken token, const std::array<u32, 3>& indices) const {
        const u32 type = token.OperandType();
        if (type == OperandToken::Null) return {Operand::Kind::Null};
        if (type == OperandToken::Immediate32) return {Operand::Kind::Literal};
        if (type == OperandToken::Temp) {
            Check(indices[0] < program_.registerCount - Program::FirstTemporary,
                  "uses an undeclared register");
            return {Operand::Kind::Register, Program::FirstTemporary + indices[0]};
        }
        if (type >= OperandToken::ThreadId && type <= OperandToken::ThreadIdInGroup) {
            Check(std::ranges::count(inputs_, type) != 0, "uses an undeclared input");
            return {Operand::Kind::Register, Program::ThreadId + type - OperandToken::ThreadId};
        }
        const auto& declarations = program_.declarations;
        const auto found = std::ranges::find_if(declarations, [&](const Declaration& declaration) {
            return declaration.registers == ClassOf(token) && declaration.name == indices[0];
        });
        Check(found != declarations.end(), "uses an undeclared resource");
        if (hasRanges_ && found->registers != RegisterClass::GroupShared)
            Check(indices[1] == found->number, "uses a register outside its range");
        const u32 index = static_cast<u32>(found - declarations.begin());
        if (found->layout != Layout::Constants) return {Operand::Kind::Memory, index};
        const u32 vector = indices[hasRanges_ ? 2 : 1];
        Check(vector < found->size / sizeof(Vector), "uses an undeclared constant");
        return {Operand::Kind::Constants, index, vector * u32{sizeof(Vector)}};
    }

    bool Fits(char letter, const Operand& operand) const {
        switch (operand.kind) {
            case Operand::Kind::Null:
                return letter == '0';
            case Operand::Kind::Memory:
                return MemoryFits(letter, program_.declarations[operand.index]);
            case Operand::Kind::Register:
                if (letter == 'd') return operand.index >= Program::FirstTemporary && operand.mask != 0;
                [[fallthrough]];
            default:
                return letter == 's';
        }
    }

    // Sets the jump targets that become known with the newest instruction.
    void LinkBlocks() {
        std::vector<Instruction>& code = program_.instructions;
        const u32 here = static_cast<u32>(code.size()) - 1;
        const auto isLoop = [&](const Block& block) { return code[block.start].token.Opcode() == Op::Loop; };
        const Op opcode = code[here].token.Opcode();
        if (opcode == Op::Breakc) {
            const auto loop = std::find_if(open_.rbegin(), open_.rend(), isLoop);
            Check(loop != open_.rend(), "has a break outside a loop");
            loop->breaks.push_back(here);
        }
        if (opcode == Op::Else || opcode == Op::Endif || opcode == Op::Endloop) {
            Check(!open_.empty() && isLoop(open_.back()) == (opcode == Op::Endloop),
                  "ends a block that is not open");
            const Block& block = open_.back();
            code[block.start].target = here + 1;
            code[here].target = block.start;
            for (const u32 exit : block.breaks) code[exit].target = here + 1;
            open_.pop_back();
        }
        if (opcode == Op::If || opcode == Op::Else || opcode == Op::Loop) open_.push_back({here, {}});
    }

    const std::span<const u32> tokens_;
    std::size_t start_ = 0;  // of the instruction being read
    std::size_t next_ = 0;
    std::size_t end_;
    bool hasRanges_ = false;
    std::vector<u32> inputs_;
    std::vector<Block> open_;
    Program program_;
};

}  // namespace

Program Program::Decode(std::span<const u32> tokens) {
    return Decoder(tokens).Run();
}

}  // namespace sim::shader
