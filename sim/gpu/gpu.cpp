#include "sim/gpu/gpu.h"

#include <algorithm>
#include <cstdlib>
#include <iostream>

#include "sim/gpu/bits.h"
#include "sim/gpu/counters.h"
#include "sim/gpu/depth_buffers.h"
#include "sim/gpu/draw_inputs.h"
#include "sim/gpu/on_chip_memory.h"
#include "sim/gpu/primitives.h"
#include "sim/gpu/vertex_fetch.h"

namespace sim {

namespace {

// Registers. The high dword of a 64-bit register is 4 bytes further on.
constexpr u32 General = 0x2600;  // 16 registers of 64 bits
constexpr u32 AtomicResult = 0x2620;
constexpr u32 PredicateSource0 = 0x2400;
constexpr u32 PredicateSource1 = 0x2408;
constexpr u32 PredicateResult = 0x2418;
constexpr u32 Timestamp = 0x2358;
constexpr u32 DrawStartVertex = 0x2430, DrawVertexCount = 0x2434, DrawInstanceCount = 0x2438,
              DrawStartInstance = 0x243C, DrawBaseVertex = 0x2440;
constexpr u32 DispatchGroups = 0x2500;  // X, Y, Z
constexpr u32 ComputeInvocations = 0x2290;
constexpr u32 MemoryDivision = 0x7034;

constexpr u32 Predicated = 0x100;  // in the headers of draws and walkers
constexpr u32 Indirect = 0x400;

struct CommandWithWords : Command {
    explicit CommandWithWords(const Command& command)
        : Command(command), words(command.dwords.begin(), command.dwords.end()) {
        dwords = words;
    }
    std::vector<u32> words;
};

}  // namespace

void Gpu::Run(GpuContext& context, u64 address, u64 length) {
    static const bool printsCommands = std::getenv("PRINT_COMMANDS") != nullptr;
    StreamWalker stream(memory, address, length);
    memory.BeginSubmission();
    SettleCounts(context);
    for (Command command; stream.Next(command);) {
        if (printsCommands) std::cout << command << std::endl;  // at once, in case the program crashes
        memory.BeginCommand(command);
        time_ += 100;
        if (keepsCommands) {
            current_ = std::make_shared<CommandWithWords>(command);
            commands.push_back(current_);
        }
        // A false predicate would skip jumps and batch ends too, and the GPU would run past them.
        if (context.obeysPredicate && StreamWalker::Leaves(command)) {
            context.obeysPredicate = context.skips = false;
            throw GpuFault(Describe(command) + " must not be predicated.");
        }
        const CommandKind::Handler run = command.kind->run;
        if (run != nullptr && (!context.skips || run == &Gpu::SetPredicate)) (this->*run)(context, command);
    }
}

void Gpu::ClearLog() {
    commands.clear();
    draws.clear();
    dispatches.clear();
}

// Registers and memory

u32 Gpu::ReadRegister(GpuContext& context, u32 offset) {
    if (offset == Timestamp) return static_cast<u32>(time_);
    if (offset == Timestamp + 4) return static_cast<u32>(time_ >> 32);
    const auto entry = context.registers.find(offset);
    return entry != context.registers.end() ? entry->second : offset == PredicateResult;
}

u64 Gpu::ReadWideRegister(GpuContext& context, u32 offset) {
    return u64{ReadRegister(context, offset + 4)} << 32 | ReadRegister(context, offset);
}

void Gpu::WriteWideRegister(GpuContext& context, u32 offset, u64 value) {
    context.registers[offset] = static_cast<u32>(value);
    context.registers[offset + 4] = static_cast<u32>(value >> 32);
}

void Gpu::WriteRegisters(GpuContext& context, const Command& command) {
    for (std::size_t i = 1; i + 1 < command.dwords.size(); i += 2) {
        context.registers[command[i]] = command[i + 1];
        // A new division of the on-chip memory discards the front-end state.
        if (command[i] == MemoryDivision && keepsCommands)
            ChangeState(context).commands[IndexOf("CmdComputeFrontEnd")] = nullptr;
    }
}

void Gpu::StoreRegister(GpuContext& context, const Command& command) {
    memory.Store<u32>(command.Address(2), ReadRegister(context, command[1]));
}

void Gpu::LoadRegister(GpuContext& context, const Command& command) {
    constexpr u32 Asynchronous = 1u << 21;
    context.lateLoads.emplace_back(command[1], memory.Load<u32>(command.Address(2)));
    if ((command[0] & Asynchronous) != 0) return;
    for (const auto& [offset, value] : context.lateLoads) context.registers[offset] = value;
    context.lateLoads.clear();
}

void Gpu::CopyRegister(GpuContext& context, const Command& command) {
    context.registers[command[2]] = ReadRegister(context, command[1]);
}

void Gpu::WriteMemory(GpuContext&, const Command& command) {
    const std::span<const u32> data = command.dwords.subspan(3);
    memory.Write(command.Address(1), data.data(), data.size_bytes());
}

void Gpu::CopyMemory(GpuContext&, const Command& command) {
    memory.Store<u32>(command.Address(1), memory.Load<u32>(command.Address(3)));
}

void Gpu::RunAtomic(GpuContext& context, const Command& command) {
    enum Operation : u32 { Move = 4, Increment = 5, Add = 7 };
    const u32 operation = command[0] >> 8 & 0xFF;
    const bool isWide = (operation & 0x20) != 0;
    const bool isInline = (command[0] >> 18 & 1) != 0;
    const bool returnsValue = (command[0] >> 16 & 1) != 0;
    if (isWide != ((command[0] >> 19 & 3) == 1)) throw GpuFault("An atomic's size and operation disagree.");

    const u64 address = command.Address(1) & 0xFFFF'FFFF'FFFF;
    // Adding 0 reads the memory. The other operations are no reads: queues may do them in any order.
    u64 before = 0;
    const std::size_t size = isWide ? sizeof(u64) : sizeof(u32);
    if ((operation & ~0x20u) == Add) {
        memory.Read(address, &before, size);
    } else if (const u8* const bytes = memory.Reach(address).memory) {
        std::memcpy(&before, bytes, size);
    }
    const u64 operand = isInline ? u64{command[4]} << 32 | command[3] : ReadWideRegister(context, General);
    u64 after;
    switch (operation & ~0x20u) {
        case Move:
            after = operand;
            break;
        case Increment:
            after = before + 1;
            break;
        case Add:
            after = before + operand;
            break;
        default:
            throw GpuFault("Unknown atomic operation " + Hex(operation) + ".");
    }
    if (isWide) {
        memory.Store<u64>(address, after);
    } else {
        memory.Store<u32>(address, static_cast<u32>(after));
    }
    if (returnsValue) WriteWideRegister(context, AtomicResult, before);
}

void Gpu::RunAluProgram(GpuContext& context, const Command& command) {
    enum Operation : u32 { Load = 0x080, Subtract = 0x101, Or = 0x103, Store = 0x180, StoreInverted = 0x580 };
    enum Operand : u32 { SourceA = 0x20, SourceB = 0x21, Accumulator = 0x31, Carry = 0x33 };
    u64 sourceA = 0, sourceB = 0, accumulator = 0, carry = 0;
    for (const u32 instruction : command.dwords.subspan(1)) {
        const u32 operation = instruction >> 20;
        const u32 first = instruction >> 10 & 0x3FF;
        const u32 second = instruction & 0x3FF;
        if (operation == Load && second < 16 && (first == SourceA || first == SourceB)) {
            (first == SourceA ? sourceA : sourceB) = ReadWideRegister(context, General + 8 * second);
        } else if (operation == Subtract) {
            accumulator = sourceA - sourceB;
            carry = sourceA < sourceB ? ~u64{0} : 0;
        } else if (operation == Or) {
            accumulator = sourceA | sourceB;
        } else if ((operation == Store || operation == StoreInverted) && first < 16 &&
                   (second == Accumulator || second == Carry)) {
            const u64 value = second == Accumulator ? accumulator : carry;
            WriteWideRegister(context, General + 8 * first, operation == Store ? value : ~value);
        } else {
            throw GpuFault("Unknown arithmetic instruction " + Hex(instruction) + ".");
        }
    }
}

// Predicates

void Gpu::SetPredicate(GpuContext& context, const Command& command) {
    const u32 mode = command[0] & 3;
    if (mode != 0 && mode != 3) throw GpuFault("Unknown predicate mode " + Hex(mode) + ".");
    context.obeysPredicate = mode == 3;
    context.skips = mode == 3 && (ReadRegister(context, PredicateResult) & 1) == 0;
}

void Gpu::ComputePredicate(GpuContext& context, const Command& command) {
    const u32 load = command[0] >> 6 & 3;
    if (load < 2 || (command[0] & 0x1F) != 2)
        throw GpuFault("Unknown predicate operation " + Hex(command[0]) + ".");
    const bool isEqual =
        ReadWideRegister(context, PredicateSource0) == ReadWideRegister(context, PredicateSource1);
    context.registers[PredicateResult] = isEqual == (load == 2);
}

bool Gpu::PassesPredicate(GpuContext& context, const Command& command) {
    return (command[0] & Predicated) == 0 || (ReadRegister(context, PredicateResult) & 1) != 0;
}

// Flushes

void Gpu::Flush(GpuContext& context, const Command& command) {
    memory.Flush(command[1]);
    if ((command[1] & GpuCaches::StallBit) != 0) SettleCounts(context);
    enum PostSync : u32 { None, WriteData, WritePixelCount, WriteTimestamp };
    const auto store = [&, address = command.Address(2)](u64 value) {
        (command[1] & GpuCaches::StallBit) != 0 ? memory.Store<u64>(address, value)
                                                : memory.StoreLate(address, value);
    };
    switch (command[1] >> 14 & 3) {
        case None:
            break;
        case WriteData:
            return store(u64{command[5]} << 32 | command[4]);
        case WritePixelCount:
            return store(pixelCount_);
        case WriteTimestamp:
            return store(time_);
    }
}

// State

GpuState& Gpu::ChangeState(GpuContext& context) {
    // Earlier draws keep the state that they ran with.
    if (context.state.use_count() > 1) context.state = std::make_shared<GpuState>(*context.state);
    return *context.state;
}

void Gpu::KeepState(GpuContext& context, const Command& command) {
    if (keepsCommands) ChangeState(context).commands[IndexOf(*command.kind)] = current_;
}

// New front-end state discards the kernel descriptors that were loaded.
void Gpu::KeepFrontEnd(GpuContext& context, const Command& command) {
    memory.ExpectIdle();
    KeepState(context, command);
    if (keepsCommands) ChangeState(context).commands[IndexOf("CmdKernelDescriptorLoad")] = nullptr;
}

void Gpu::KeepVertexBuffers(GpuContext& context, const Command& command) {
    if (command.dwords.size() % 4 != 1) throw GpuFault("CmdVertexBuffers ends inside an entry.");
    for (std::size_t i = 1; i < command.dwords.size(); i += 4) {
        std::array<u32, 4>& entry = ChangeState(context).vertexBuffers[command[i] >> 26];
        std::copy_n(&command.dwords[i], 4, entry.begin());
    }
}

void Gpu::KeepInstancing(GpuContext& context, const Command& command) {
    ChangeState(context).instancing[command[1] & 0x3F] = {command[1], command[2]};
}

void Gpu::KeepStreamOutBuffer(GpuContext& context, const Command& command) {
    ChangeState(context).streamOutputBuffers[command[1] >> 29 & 3] = current_;
}

void Gpu::SetBases(GpuContext& context, const Command& command) {
    if (command.dwords.size() != 19 && command.dwords.size() != 16) {
        throw GpuFault("CmdStateBases has " + std::to_string(command.dwords.size()) + " dwords.");
    }
    const auto isGiven = [&](std::size_t dword) {
        return dword < command.dwords.size() && (command[dword] & 1) != 0;
    };
    const auto change = [&](GpuBase& base, std::size_t addressDword, std::size_t sizeDword = ~0) {
        if (isGiven(addressDword)) base.address = command.Address(addressDword) & 0xFFFF'FFFF'F000;
        if (isGiven(sizeDword)) base.size = command[sizeDword] & ~0xFFFu;
    };
    change(context.bases.surfaceState, 4);
    change(context.bases.dynamicState, 6, 13);
    change(context.bases.indirectData, 8, 14);
    change(context.bases.instructions, 10, 15);
    change(context.bases.bindlessSurfaceState, 16);
    if (isGiven(16)) context.bases.bindlessSurfaceState.size = (u64{command[18] >> 12} + 1) * 64;
    KeepState(context, command);
}

void Gpu::SelectPipeline(GpuContext& context, const Command& command) {
    const u32 written = command[0] >> 8 & 3;  // a mask for the pipeline's two bits
    if (written != 3) return;
    memory.ExpectIdle();
    context.isCompute = (command[0] & 3) == 2;
}

void Gpu::SwitchStatistics(GpuContext& context, const Command& command) {
    context.countsStatistics = (command[0] & 1) != 0;
}

// Work

void Gpu::CountDraw(GpuContext& context, const Draw& draw) {
    if (!context.countsStatistics) return;
    pixelCount_ += CountStatistics(draw, [&](u32 counter, u64 more) { context.lateCounts[counter] += more; });
}

// Draws and dispatches count while they run, so the registers have the full counts only after a stall.
void Gpu::SettleCounts(GpuContext& context) {
    for (const auto& [counter, more] : context.lateCounts)
        WriteWideRegister(context, counter, ReadWideRegister(context, counter) + more);
    context.lateCounts.clear();
}

void Gpu::CheckPlaces(const Draw& draw) {
    if (draw.inputs == nullptr) {  // the driver's own rectangle; those of fast clears have no kernel
        const Command* shader = draw.state->Find("CmdPixelShader");
        const u64 kernel = shader != nullptr ? shader->Address(1) & AddressMask & ~u64{63} : 0;
        if (kernel != 0) scratchCheck_.AddKernel(draw.bases.instructions + kernel);
        return;
    }
    for (const u64 kernel : draw.inputs->kernelAddresses) scratchCheck_.AddKernel(kernel);
    for (const auto& [start, size] : draw.inputs->scratch) scratchCheck_.CheckScratch(start, size);
}

void Gpu::CheckPlaces(const Dispatch& dispatch) {
    const Command* frontEnd = dispatch.state->Find("CmdComputeFrontEnd");
    if (frontEnd == nullptr || dispatch.state->Find("CmdKernelDescriptorLoad") == nullptr) return;
    scratchCheck_.AddKernel(dispatch.bases.instructions + (dispatch.descriptor[0] & ~63u));
    const u32 word = (*frontEnd)[1], start = word & ~1023u;
    const u64 threads = ((*frontEnd)[3] >> 16) + 1;
    if (start != 0)
        scratchCheck_.CheckScratch(dispatch.bases.instructions + start, threads * 1024 << (word & 15));
}

void Gpu::DrawPrimitive(GpuContext& context, const Command& command) {
    if (context.isCompute)
        throw GpuFault("A draw at " + Hex(command.address) + " runs in the compute pipeline.");
    if (!PassesPredicate(context, command)) return;
    memory.BeginWork();
    Draw draw{current_,   (command[1] & 0x100) != 0,    command[2],    command[3],   command[4],
              command[5], static_cast<i32>(command[6]), context.state, context.bases};
    if ((command[0] & Indirect) != 0) {
        draw.vertexCount = ReadRegister(context, DrawVertexCount);
        draw.startVertex = ReadRegister(context, DrawStartVertex);
        draw.instanceCount = ReadRegister(context, DrawInstanceCount);
        draw.startInstance = ReadRegister(context, DrawStartInstance);
        draw.baseVertex = draw.isIndexed ? static_cast<i32>(ReadRegister(context, DrawBaseVertex)) : 0;
    }
    if (keepsCommands && checksDraws && !IsRectangleList(draw)) {
        draw.inputs = std::make_shared<DrawInputs>(ReadDrawInputs(memory, draw));
        FetchVertices(memory, draw);
    }
    if (keepsCommands && checksDraws) CheckPlaces(draw);
    CountDraw(context, draw);
    if (onDraw) onDraw(draw);
    if (keepsCommands) draws.push_back(std::move(draw));
}

void Gpu::RunDepthOperation(GpuContext& context, const Command& command) {
    if (context.isCompute)
        throw GpuFault("A depth operation at " + Hex(command.address) + " runs in the compute pipeline.");
    memory.BeginWork();
    if (keepsCommands) RunHierDepthOperation(memory, *context.state, command);
}

void Gpu::RunWalker(GpuContext& context, const Command& command) {
    if (!context.isCompute) {
        throw GpuFault("A dispatch at " + Hex(command.address) + " runs in the 3D pipeline.");
    }
    if (!PassesPredicate(context, command)) return;
    memory.BeginWork();
    Dispatch dispatch{current_,     {command[7], command[10], command[12]}, {}, 0, 0, context.state,
                      context.bases};
    if ((command[0] & Indirect) != 0) {
        for (u32 i = 0; i < 3; ++i) dispatch.groups[i] = ReadRegister(context, DispatchGroups + 4 * i);
    }
    if (const Command* load = context.state->Find("CmdKernelDescriptorLoad")) {
        const u32 offset = (command[1] & 0x3F) * 32;
        if (offset + 32 > ((*load)[2] & 0x1FFFF)) {
            throw GpuFault("A dispatch at " + Hex(command.address) + " names a kernel that is not loaded.");
        }
        if (keepsCommands && context.state->Find("CmdComputeFrontEnd") == nullptr)
            throw GpuFault("A dispatch at " + Hex(command.address) + " has no front-end state.");
        memory.Through(Cache::State)
            .Read(context.bases.dynamicState + (*load)[3] + offset, dispatch.descriptor.data(), 32);
    } else if (keepsCommands) {
        throw GpuFault("A dispatch at " + Hex(command.address) + " has no loaded kernels.");
    }
    dispatch.indirectData = context.bases.indirectData + (command[3] & ~63u);
    dispatch.indirectDataSize = command[2] & 0x1FFFF;
    const u64 groups = u64{dispatch.groups[0]} * dispatch.groups[1] * dispatch.groups[2];
    context.lateCounts[ComputeInvocations] += groups;
    if (keepsCommands) CheckOnChipMemory(dispatch, onChip, ReadRegister(context, MemoryDivision));
    if (keepsCommands) CheckPlaces(dispatch);
    if (onDispatch) onDispatch(dispatch);
    if (keepsCommands) dispatches.push_back(std::move(dispatch));
}

}  // namespace sim
