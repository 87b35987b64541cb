#include "sim/shader/interpreter.h"

#include <algorithm>
#include <cmath>

#include "sim/shader/bound_memory.h"

namespace sim::shader {

namespace {

constexpr u32 UnsetRegister = 0xBAADF00D;
constexpr u32 FloatSign = 1u << 31;
constexpr u32 MaxLoopRounds = 1 << 20;  // of all threads of a group together
constexpr u32 Returned = ~0u;           // the next instruction of a thread that has ended

// The position of an index in a box, counted along x first.
Vector PositionOf(u64 index, const u32* size) {
    return {static_cast<u32>(index % size[0]), static_cast<u32>(index / size[0] % size[1]),
            static_cast<u32>(index / size[0] / size[1]), 0};
}

class Group {
  public:
    Group(const Program& program, BoundMemory& memory)
        : program_(program),
          memory_(memory),
          threadCount_(program.groupSize[0] * program.groupSize[1] * program.groupSize[2]),
          allRegisters_(std::size_t{threadCount_} * program.registerCount) {}

    void Run(const Vector& groupId) {
        Start(groupId);
        for (u32 next = 0; next != Returned;) {
            const u32 stop = RunThread(threadCount_ - 1, next);
            for (u32 thread = threadCount_ - 1; thread-- > 0;) {
                if (RunThread(thread, next) != stop)
                    throw GpuFault("A kernel has a barrier that not all threads of a group reach.");
            }
            next = stop;
        }
    }

  private:
    void Start(const Vector& groupId) {
        memory_.StartGroup();
        loopRounds_ = 0;
        std::ranges::fill(allRegisters_, Vector{UnsetRegister, UnsetRegister, UnsetRegister, UnsetRegister});
        for (u32 thread = 0; thread < threadCount_; ++thread) {
            Vector* registers = &allRegisters_[thread * program_.registerCount];
            const Vector inGroup = PositionOf(thread, program_.groupSize.data());
            registers[Program::GroupId] = groupId;
            registers[Program::ThreadIdInGroup] = inGroup;
            for (u32 i = 0; i < 3; ++i)
                registers[Program::ThreadId][i] = groupId[i] * program_.groupSize[i] + inGroup[i];
        }
    }

    // Runs a thread up to its next barrier or its end. Returns the instruction at which it continues.
    u32 RunThread(u32 thread, u32 next) {
        registers_ = &allRegisters_[thread * program_.registerCount];
        for (;;) {
            const Instruction& instruction = program_.instructions[next++];
            if (instruction.arithmetic != nullptr) {
                Compute(instruction);
                continue;
            }
            switch (instruction.token.Opcode()) {
                case Op::If:
                    if (!Holds(instruction)) next = instruction.target;
                    break;
                case Op::Breakc:
                    if (Holds(instruction)) next = instruction.target;
                    break;
                case Op::Endloop:
                    if (++loopRounds_ > MaxLoopRounds)
                        throw GpuFault("A kernel has a loop that does not end.");
                    [[fallthrough]];
                case Op::Else:
                    next = instruction.target;
                    break;
                case Op::Loop:
                case Op::Endif:
                    break;
                case Op::Sync:
                    if (instruction.token.WaitsForGroup()) return next;
                    break;
                case Op::Ret:
                    return Returned;
                case Op::Dp3:
                    ComputeDot(instruction);
                    break;
                default:
                    Access(instruction);
            }
        }
    }

    bool Holds(const Instruction& instruction) {
        return (Read(instruction.operands[0])[0] != 0) == instruction.token.TestsNonZero();
    }

    void Compute(const Instruction& instruction) {
        const Arithmetic& arithmetic = *instruction.arithmetic;
        std::array<Vector, 3> sources{};
        for (u32 i = 0; i < arithmetic.sourceCount; ++i)
            sources[i] = Read(instruction.operands[i + 1], arithmetic.sources);
        Vector result{};
        for (u32 i = 0; i < 4; ++i) {
            if (base::Bit(instruction.operands[0].mask, i))
                result[i] = arithmetic.compute(sources[0][i], sources[1][i], sources[2][i]);
        }
        SetResult(instruction, result);
    }

    void ComputeDot(const Instruction& instruction) {
        const auto a = std::bit_cast<std::array<f32, 4>>(Read(instruction.operands[1], Arithmetic::Floats));
        const auto b = std::bit_cast<std::array<f32, 4>>(Read(instruction.operands[2], Arithmetic::Floats));
        SetResult(instruction, Everywhere(std::bit_cast<u32>(a[0] * b[0] + a[1] * b[1] + a[2] * b[2])));
    }

    void Access(const Instruction& instruction) {
        const std::span<const Operand> operands = instruction.operands;
        const Operand &first = operands.front(), &last = operands.back();
        switch (instruction.token.Opcode()) {
            case Op::Bufinfo:
                return SetResult(instruction, Everywhere(memory_.ElementCount(last.index)));
            case Op::Resinfo:
                if (!instruction.token.ReturnsUint() || Read(operands[1])[0] != 0)
                    throw GpuFault(
                        "A kernel queries something other than the integer size of the first mip.");
                return SetResult(instruction, Swizzled(memory_.TextureSize(last.index), last));
            case Op::ImmAtomicIadd:
            case Op::ImmAtomicExch:
                return RunAtomic(instruction);
            case Op::StoreUavTyped:
            case Op::StoreRaw:
            case Op::StoreStructured:
                return memory_.Store(first.index, AddressIn(instruction), first.mask, Read(last));
            default:
                return Load(instruction);
        }
    }

    // Returns the address of a load or a store: the second operand, and for structured memory also the third.
    BoundMemory::Address AddressIn(const Instruction& instruction) {
        const Op opcode = instruction.token.Opcode();
        const Vector address = Read(instruction.operands[1]);
        if (opcode == Op::Ld && address[3] != 0)
            throw GpuFault("A kernel loads from another mip than the first.");
        const bool isStructured = opcode == Op::LdStructured || opcode == Op::StoreStructured;
        return {address[0], isStructured ? Read(instruction.operands[2])[0] : address[1]};
    }

    void Load(const Instruction& instruction) {
        const Operand& memory = instruction.operands.back();
        u32 wanted = 0;
        for (u32 i = 0; i < 4; ++i) {
            if (base::Bit(instruction.operands[0].mask, i)) wanted |= 1u << memory.components[i];
        }
        SetResult(instruction, Swizzled(memory_.Load(memory.index, AddressIn(instruction), wanted), memory));
    }

    void RunAtomic(const Instruction& instruction) {
        constexpr u32 FirstComponent = 1;
        const u32 memory = instruction.operands[1].index;
        const Vector address = Read(instruction.operands[2]);
        const u32 value = Read(instruction.operands[3])[0];
        const u32 before = memory_.Load(memory, {address[0], address[1]}, FirstComponent)[0];
        const u32 after = instruction.token.Opcode() == Op::ImmAtomicIadd ? before + value : value;
        memory_.Store(memory, {address[0], address[1]}, FirstComponent, {after});
        SetResult(instruction, Everywhere(before));
    }

    static Vector Everywhere(u32 value) { return {value, value, value, value}; }

    static Vector Swizzled(const Vector& value, const Operand& operand) {
        const Vector& from = operand.components;
        return {value[from[0]], value[from[1]], value[from[2]], value[from[3]]};
    }

    Vector Fetch(const Operand& operand) {
        if (operand.kind == Operand::Kind::Register) return Swizzled(registers_[operand.index], operand);
        if (operand.kind == Operand::Kind::Literal) return operand.components;
        u32 wanted = 0;
        for (const u32 component : operand.components) wanted |= 1u << component;
        return Swizzled(memory_.Load(operand.index, {operand.offset, 0}, wanted), operand);
    }

    Vector Read(const Operand& operand, Arithmetic::Sources type = Arithmetic::Integers) {
        Vector value = Fetch(operand);
        if (!operand.isAbsolute && !operand.isNegated) return value;
        for (u32& bits : value) {
            if (operand.isAbsolute) bits &= ~FloatSign;
            if (operand.isNegated) bits = type == Arithmetic::Floats ? bits ^ FloatSign : 0 - bits;
        }
        return value;
    }

    void SetResult(const Instruction& instruction, const Vector& result) {
        const Operand& destination = instruction.operands[0];
        for (u32 i = 0; i < 4; ++i) {
            if (!base::Bit(destination.mask, i)) continue;
            registers_[destination.index][i] =
                instruction.token.Saturates() ? Saturated(result[i]) : result[i];
        }
    }

    static u32 Saturated(u32 bits) {
        return std::bit_cast<u32>(std::fmin(std::fmax(std::bit_cast<f32>(bits), 0.0f), 1.0f));
    }

    const Program& program_;
    BoundMemory& memory_;
    const u32 threadCount_;
    std::vector<Vector> allRegisters_;
    Vector* registers_ = nullptr;  // of the thread that runs
    u32 loopRounds_ = 0;
};

template <class T>
std::vector<T> ReadArray(GpuMemory& memory, u64& address, u32 count) {
    std::vector<T> array(count);
    memory.Read(address, array.data(), count * sizeof(T));
    address += count * sizeof(T);
    return array;
}

}  // namespace

void RunTokenKernel(const DispatchMemory& dispatch) {
    GpuMemory& code = dispatch.memory.Through(Cache::Instructions);
    u64 address = dispatch.CodeAddress() + TokenKernel::Offset;
    const TokenKernel kernel = ReadArray<TokenKernel>(code, address, 1).front();
    auto ranges = ReadArray<RegisterRange>(code, address, kernel.rangeCount);
    const Program program = Program::Decode(ReadArray<u32>(code, address, kernel.tokenCount));

    BoundMemory memory(dispatch, program, std::move(ranges));
    Group group(program, memory);
    const u32* groups = dispatch.dispatch.groups;
    for (u64 index = u64{groups[0]} * groups[1] * groups[2]; index-- > 0;)
        group.Run(PositionOf(index, groups));
}

}  // namespace sim::shader
