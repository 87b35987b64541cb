#pragma once

#include "base/bytes.h"

// The commands of the GPU. Each is built in place with its header and its fixed bits: name only what differs.
// The length in a header counts the dwords behind the first two.

namespace BRIVO {

// A GPU address in two dwords. Commands differ in what they want above bit 47.
struct JumpAddress {  // nothing
    constexpr JumpAddress(u64 address = 0)
        : low(static_cast<u32>(address) & ~3u), high(static_cast<u32>(address >> 32) & 0xFFFF) {}
    u32 low;
    u32 high;
};
struct DataAddress {  // copies of bit 47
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

// Registers. A 64-bit one has its high dword 4 bytes on.
namespace Register {
inline constexpr u32 QueueStart = 0x20EC;
inline constexpr u32 CloseMarker = 0x2248;
inline constexpr u32 ComputeInvocations = 0x2290;
inline constexpr u32 Timestamp = 0x2358;
inline constexpr u32 PredicateSource0 = 0x2400;
inline constexpr u32 PredicateSource1 = 0x2408;
inline constexpr u32 PredicateResult = 0x2418;
inline constexpr u32 PredicateResult1 = 0x241C;
inline constexpr u32 QueueMode = 0x7004;
inline constexpr u32 PreambleMode = 0x7008;
inline constexpr u32 BindingTableMode = 0x7014;
inline constexpr u32 BindingTableMode2 = 0x20D8;
inline constexpr u32 PipelineMode = 0x7034;
constexpr u32 General(u32 number) {
    return 0x2600 + 8 * number;
}
}  // namespace Register

// --- Command streamer ---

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

// One dword; a command that does nothing fills its place up to the size of the next.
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
    static constexpr u32 Load = 0x080, Subtract = 0x101, Or = 0x103, Store = 0x180;
    static constexpr u32 SourceA = 0x20, SourceB = 0x21, Accumulator = 0x31;
    static constexpr u32 Instruction(u32 operation, u32 first = 0, u32 second = 0) {
        return operation << 20 | first << 10 | second;
    }
    u32 header = 0x0D000003;
    u32 instructions[4];
};
static_assert(sizeof(CmdAluProgram) == 20);

struct CmdMemoryAtomic {
    static constexpr u32 Increment = 0x17870509;          // a dword, with a stall
    static constexpr u32 ReadDword = 0x17870709;          // into general register 4
    static constexpr u32 ReadQword = 0x178F2709;          //
    static constexpr u32 WriteQword = 0x178A2409;         // from general register 0
    static constexpr u32 WriteWhenFinished = 0x17A40409;  // the first operand, behind all earlier work
    u32 header = Increment;
    JumpAddress destination;
    u32 operands[8]{};
};
static_assert(sizeof(CmdMemoryAtomic) == 44);

// What follows runs only where the two predicate sources are equal.
struct CmdPredicate {
    static constexpr u32 WhenEqual = 0x06000082;
    static constexpr u32 WhenDifferent = 0x060000C2;
    u32 header = WhenEqual;
};
static_assert(sizeof(CmdPredicate) == 4);

// Whether the result of CmdPredicate counts for what follows.
struct CmdSetPredicate {
    static constexpr u32 On = 0x00800003;
    static constexpr u32 Off = 0x00800000;
    u32 header;
};
static_assert(sizeof(CmdSetPredicate) == 4);

struct CmdApplicationId {  // of protected content, 7 bits
    static constexpr u32 Header(u32 id) { return 0x07000000 | (id & 0x7F); }
    u32 header;
};
static_assert(sizeof(CmdApplicationId) == 4);

// --- Both pipelines ---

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
        WriteData = 1u << 14,       // `data` to `address`
        WriteTimestamp = 3u << 14,  // the GPU's time to `address`
        GenericStateClear = 1u << 16,
        TranslationInvalidate = 1u << 18,
        Stall = 1u << 20,
        ProtectedMemoryOn = 1u << 22,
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
    static constexpr u32 Graphics = 0x69041310;
    static constexpr u32 Compute = 0x69041312;
    static constexpr u32 EnterProtected = 0x69042030;
    static constexpr u32 StayProtected = 0x69042010;
    u32 header = Graphics;
};
static_assert(sizeof(CmdPipelineSelect) == 4);

// A command whose body other files describe, or copy as a whole.
template <u32 Header, u32 Dwords>
struct OpaqueCommand {
    u32 header = Header;
    u32 body[Dwords - 1]{};
};

// The addresses that offsets in other commands count from. Bit 0 of a base or size tells that it changes.
struct CmdStateBases {
    static constexpr u32 Changes = 1;
    static constexpr u32 Short = 0x6101000E;  // ends before the bindless surface states
    u32 header = 0x61010011;
    u32 generalState[2]{};
    u32 statelessAccess = 0;
    u32 surfaceStates[2]{};
    u32 dynamicState[2]{};
    u32 indirectObjects[2]{};
    u32 instructions[2]{};
    u32 generalStateSize = 0;
    u32 dynamicStateSize = 0;
    u32 indirectObjectsSize = 0;
    u32 instructionsSize = 0;
    u32 bindlessSurfaceStates[2]{};
    u32 bindlessSurfaceStatesSize = 0;
};
static_assert(sizeof(CmdStateBases) == 76 && offsetof(CmdStateBases, bindlessSurfaceStates) == 64);

using CmdSystemRoutine = OpaqueCommand<0x61020001, 3>;
using CmdContextSaveBase = OpaqueCommand<0x61040001, 3>;

// --- Compute ---

// What the kernels that follow may use at most.
struct CmdComputeFrontEnd {
    static constexpr u32 OneEntry = 1 << 8;  // the least that `limits` may hold
    u32 header = 0x70000007;
    u32 scratch = 0;      // its address from bit 10 on; in bits 0 to 3 how much a thread has
    u32 scratchHigh = 0;  //
    u32 limits = 0;       // threads less 1 from bit 16 on, entries of stage data in bits 8 to 15
    u32 body4 = 0;        //
    u32 stageData = 0;    // size of an entry from bit 16 on
    u32 body6[3]{};
};
static_assert(sizeof(CmdComputeFrontEnd) == 36 && offsetof(CmdComputeFrontEnd, stageData) == 20);

using CmdComputeStateFlush = OpaqueCommand<0x70040000, 2>;

// A kernel as walkers start it. They name it by its place in an array in memory.
struct KernelDescriptor {
    u32 code;  // from bit 6 on, counted from the instruction base
    u32 body1[3];
    u32 bindingTable;
    u32 constants;
    u32 localMemory;  // its size in bits 16 to 20; bit 21: threads wait for each other
    u32 sharedConstants;

    bool SharesBetweenThreads() const { return (localMemory & 0x3F0000) != 0; }
};
static_assert(sizeof(KernelDescriptor) == 32);

struct CmdKernelDescriptorLoad {
    u32 header = 0x70020002;
    u32 reserved = 0;
    u32 length;  // of the array, in bytes
    u32 start;
};
static_assert(sizeof(CmdKernelDescriptorLoad) == 16);

struct CmdComputeWalker {
    static constexpr u32 Predicated = 0x100;
    static constexpr u32 Indirect = 0x400;  // the numbers of groups come from registers
    u32 header = 0x7105000D;
    u32 kernel = 0;            // its number in the array of descriptors
    u32 indirectDataSize = 0;  //
    u32 indirectData;          // 64-byte aligned
    u32 threads = 0;           // bits 30 and 31: how many run in step
    u32 body5[2]{};
    u32 groupsX;
    u32 body8[2]{};
    u32 groupsY;
    u32 body11 = 0;
    u32 groupsZ = 0;
    u32 body13[2]{};

    // 0 for a code that means nothing.
    u32 SimdWidth() const {
        const u32 code = threads >> 30;
        return code < 3 ? 8u << code : 0;
    }
};
static_assert(sizeof(CmdComputeWalker) == 60 && offsetof(CmdComputeWalker, indirectData) == 12 &&
              offsetof(CmdComputeWalker, groupsX) == 28 && offsetof(CmdComputeWalker, groupsY) == 40 &&
              offsetof(CmdComputeWalker, groupsZ) == 48);

// --- 3D ---

using CmdDepthBuffer = OpaqueCommand<0x78050006, 8>;
using CmdStencilBuffer = OpaqueCommand<0x78060003, 5>;
using CmdHierDepthBuffer = OpaqueCommand<0x78070003, 5>;
using CmdDrawingRectangle = OpaqueCommand<0x79000002, 4>;
using CmdLineParameters = OpaqueCommand<0x790A0001, 3>;
using CmdScissorStatePointer = OpaqueCommand<0x780F0000, 2>;
using CmdClipViewportPointer = OpaqueCommand<0x78210000, 2>;
using CmdDepthRangePointer = OpaqueCommand<0x78230000, 2>;
using CmdBlendStatePointer = OpaqueCommand<0x78240000, 2>;

// Where the samples of a pixel lie, for every count of samples.
struct CmdSamplePattern {
    u32 header = 0x791C0007;
    u32 positions[8] = {0xC75A7599, 0xB3DBAD36, 0x2C42816E, 0x10EFF408,  // the standard pattern
                        0xF1BF173D, 0x53D97B95, 0xAE2AE662, 0x008844CC};
};
static_assert(sizeof(CmdSamplePattern) == 36);

struct CmdVertexBuffers {  // followed by 4 dwords for each buffer
    static constexpr u32 Header(u32 buffers) { return 0x78080000 | (4 * buffers - 1); }
    u32 header;
};

struct CmdDrawPrimitive {
    static constexpr u32 Predicated = 0x7B000105;
    static constexpr u32 PredicatedIndirect = 0x7B000505;  // the numbers come from registers
    static constexpr u32 Indexed = 0x100;
    u32 header = 0x7B000005;
    u32 access = 0;
    u32 vertexCount = 0;
    u32 startVertex = 0;
    u32 instanceCount = 0;
    u32 startInstance = 0;
    i32 baseVertex = 0;
};
static_assert(sizeof(CmdDrawPrimitive) == 28);

// The stages in the order in which commands name them.
enum class Stage : u32 { Vertex, Hull, Domain, Geometry, Pixel };
inline constexpr Stage Stages[] = {Stage::Vertex, Stage::Hull, Stage::Domain, Stage::Geometry, Stage::Pixel};

// Commands that exist once for each stage.
struct CmdStageConstants {
    static constexpr u32 Header(Stage stage) {
        constexpr u32 Headers[] = {0x78150009, 0x78190009, 0x781A0009, 0x78160009, 0x78170009};
        return Headers[static_cast<u32>(stage)];
    }
    u32 header;
    u32 body[10]{};
};
static_assert(sizeof(CmdStageConstants) == 44);

template <u32 First>
struct StageCommand {
    static constexpr u32 Header(Stage stage) { return First + (static_cast<u32>(stage) << 16); }
    u32 header;
    u32 value;
};
using CmdBindingTable = StageCommand<0x78260000>;  // its offset
using CmdStageData = StageCommand<0x78300000>;     // not for the pixel shader
using CmdPushConstantSpace = StageCommand<0x79120000>;

}  // namespace BRIVO
