#pragma once

#include "gpu/field.h"

// The commands that the command streamer carries out itself, whichever pipeline is selected. They consist of
// whole dwords and are built in place. Headers and fixed bits are defaults: set only the rest.

namespace BRIVO {

// A GPU address in two dwords. Commands differ in what they expect above bit 47.
struct JumpAddress {  // zeros above bit 47
    constexpr JumpAddress(u64 address = 0)
        : low(static_cast<u32>(address) & ~3u), high(static_cast<u32>(address >> 32) & 0xFFFF) {}
    u32 low;
    u32 high;
};
struct DataAddress {  // copies of bit 47 above it
    constexpr DataAddress(u64 address = 0)
        : low(static_cast<u32>(address) & ~3u),
          high(static_cast<u32>(base::CanonicalAddress(address) >> 32)) {}
    u32 low;
    u32 high;
};

struct SplitQword {
    constexpr SplitQword(u64 value = 0) : low(static_cast<u32>(value)), high(static_cast<u32>(value >> 32)) {}
    u32 low;
    u32 high;
};

// Registers. The high dword of a 64-bit register is 4 bytes further on.
namespace Register {
inline constexpr u32 QueueStart = 0x20EC;
inline constexpr u32 CloseMarker = 0x2248;
inline constexpr u32 Timestamp = 0x2358;
inline constexpr u32 PredicateSource0 = 0x2400;
inline constexpr u32 PredicateSource1 = 0x2408;
inline constexpr u32 PredicateResult = 0x2418;
inline constexpr u32 PredicateResult1 = 0x241C;
// What indirect draws and walkers read.
inline constexpr u32 StartVertex = 0x2430, VertexCount = 0x2434, InstanceCount = 0x2438;
inline constexpr u32 StartInstance = 0x243C, BaseVertex = 0x2440;
inline constexpr u32 GroupsX = 0x2500, GroupsY = 0x2504, GroupsZ = 0x2508;
inline constexpr u32 StencilCacheMode = 0x7000;
inline constexpr u32 QueueMode = 0x7004;
inline constexpr u32 PreambleMode = 0x7008;
inline constexpr u32 BindingTableMode = 0x7014;
inline constexpr u32 BindingTableMode2 = 0x20D8;
inline constexpr u32 OnChipMemoryDivision = 0x7034;
// General registers, for any use. The driver keeps nothing in them between two calls of the runtime.
constexpr u32 General(u32 number) {
    return 0x2600 + 8 * number;
}
// The counters of pipeline statistics, and those of each stream of stream output.
inline constexpr u32 NoCounter = 0;  // for stages that this GPU does not have
inline constexpr u32 ComputeInvocations = 0x2290, HullInvocations = 0x2300, DomainInvocations = 0x2308;
inline constexpr u32 FetchedVertices = 0x2310, FetchedPrimitives = 0x2318, VertexInvocations = 0x2320;
inline constexpr u32 GeometryInvocations = 0x2328, GeometryPrimitives = 0x2330;
inline constexpr u32 ClipperInvocations = 0x2338, ClipperPrimitives = 0x2340, PixelInvocations = 0x2348;
constexpr u32 PrimitivesWritten(u32 stream) {
    return 0x5200 + 8 * stream;
}
constexpr u32 StorageNeeded(u32 stream) {
    return 0x5240 + 8 * stream;
}
}  // namespace Register

// --- Jumps, registers and memory ---

struct CmdBatchEnd {
    u32 header = 0x05000000;
};
static_assert(sizeof(CmdBatchEnd) == 4);

struct CmdBatchJump {
    static constexpr u32 Call = 0x18C00101;  // runs up to the target's batch end, then comes back
    u32 header = 0x18800101;
    JumpAddress target;
};
static_assert(sizeof(CmdBatchJump) == 12);

struct CmdRegisterWrite {
    u32 header = 0x11000001;
    u32 offset;
    u32 value;
};
static_assert(sizeof(CmdRegisterWrite) == 12);

struct CmdRegisterStore {
    u32 header = 0x12000002;
    u32 offset;
    DataAddress destination;
};
static_assert(sizeof(CmdRegisterStore) == 16);

struct CmdRegisterLoad {
    static constexpr u32 Asynchronous = 0x14A00002;
    u32 header = 0x14800002;
    u32 offset;
    DataAddress source;
};
static_assert(sizeof(CmdRegisterLoad) == 16);

struct CmdRegisterCopy {
    u32 header = 0x15000001;
    u32 source;
    u32 destination;
};
static_assert(sizeof(CmdRegisterCopy) == 12);

// Writes one dword. A no-op pads it to the size of CmdMemoryWriteQword.
struct CmdMemoryWrite {
    u32 header = 0x10000002;
    JumpAddress destination;
    u32 value;
    u32 noOperation = 0;
};
static_assert(sizeof(CmdMemoryWrite) == 20);

struct CmdMemoryWriteQword {
    u32 header = 0x10200003;
    JumpAddress destination;
    SplitQword value;
};
static_assert(sizeof(CmdMemoryWriteQword) == 20);

struct CmdMemoryCopy {  // one dword
    u32 header = 0x17000003;
    DataAddress destination;
    DataAddress source;
};
static_assert(sizeof(CmdMemoryCopy) == 20);

// Four instructions on the general registers.
struct CmdAluProgram {
    static constexpr u32 Load = 0x080, Subtract = 0x101, Or = 0x103, Store = 0x180, StoreInverted = 0x580;
    static constexpr u32 SourceA = 0x20, SourceB = 0x21, Accumulator = 0x31, Carry = 0x33;
    static constexpr u32 Instruction(u32 operation, u32 first = 0, u32 second = 0) {
        constexpr Field Operation{0, 20, 12}, First{0, 10, 10}, Second{0, 0, 10};
        return Operation.Encode(operation) | First.Encode(first) | Second.Encode(second);
    }
    u32 header = 0x0D000003;
    u32 instructions[4];
};
static_assert(sizeof(CmdAluProgram) == 20);

struct CmdMemoryAtomic {
    static constexpr u32 Increment = 0x17870509;  // a dword, with a stall
    static constexpr u32 ReadDword = 0x17870709;  // this and the next: into general register 4
    static constexpr u32 ReadQword = 0x178F2709;
    static constexpr u32 WriteQword = 0x178A2409;         // from general register 0
    static constexpr u32 WriteWhenFinished = 0x17A40409;  // writes the first operand after all earlier work
    u32 header = Increment;
    JumpAddress destination;
    u32 operands[8]{};
};
static_assert(sizeof(CmdMemoryAtomic) == 44);

// Sets the predicate by comparing the two predicate sources.
struct CmdPredicate {
    static constexpr u32 WhenEqual = 0x06000082;
    static constexpr u32 WhenDifferent = 0x060000C2;
    u32 header = WhenEqual;
};
static_assert(sizeof(CmdPredicate) == 4);

// With On, the commands that follow run only if the predicate is true.
struct CmdSetPredicate {
    static constexpr u32 On = 0x00800003;
    static constexpr u32 Off = 0x00800000;
    u32 header;
};
static_assert(sizeof(CmdSetPredicate) == 4);

struct CmdApplicationId {  // of protected content
    static constexpr Field Id{0, 0, 7};
    static constexpr u32 Header(u32 id) { return 0x07000000 | Id.Encode(id); }
    u32 header;
};
static_assert(sizeof(CmdApplicationId) == 4);

// --- Flushing and selecting a pipeline ---

struct CmdPipeFlush {
    enum Flags : u32 {
        DepthFlush = 1u << 0,
        StateInvalidate = 1u << 2,
        ConstantInvalidate = 1u << 3,
        VertexFetchInvalidate = 1u << 4,
        DataFlush = 1u << 5,
        PipelineFlush = 1u << 7,
        TextureInvalidate = 1u << 10,
        InstructionInvalidate = 1u << 11,
        RenderTargetFlush = 1u << 12,
        DepthStall = 1u << 13,
        WriteData = 1u << 14,        // `data` to `address`
        WriteDepthCount = 2u << 14,  // how many samples have passed the depth test, to `address`
        WriteTimestamp = 3u << 14,   // the GPU's time to `address`
        GenericStateClear = 1u << 16,
        TranslationInvalidate = 1u << 18,
        Stall = 1u << 20,
        ProtectedMemoryOn = 1u << 22,
        GlobalAddress = 1u << 24,  // of the write
        ProtectedMemoryOff = 1u << 27,

        WriteFlush = Stall | RenderTargetFlush | DataFlush | DepthFlush,
        ReadInvalidate = StateInvalidate | ConstantInvalidate | TextureInvalidate | InstructionInvalidate,
    };
    u32 header = 0x7A000004;
    u32 flags = 0;
    DataAddress address;
    SplitQword data;
};
static_assert(sizeof(CmdPipeFlush) == 24);

struct CmdPipelineSelect {
    static constexpr Field Pipeline{0, 0, 2};  // 0: 3D, 2: compute
    static constexpr u32 Graphics = 0x69041310;
    static constexpr u32 Compute = 0x69041312;
    static constexpr u32 EnterProtected = 0x69042030;
    static constexpr u32 StayProtected = 0x69042010;
    static constexpr u32 ForMachineLearning = 1u << 15;
    u32 header = Graphics;
};
static_assert(sizeof(CmdPipelineSelect) == 4);

}  // namespace BRIVO
