#pragma once

#include <array>
#include <concepts>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <unordered_map>

#include "sim/gpu/caches.h"
#include "sim/gpu/on_chip_memory.h"
#include "sim/gpu/scratch_check.h"
#include "sim/gpu/stream.h"

namespace sim {

struct DrawInputs;
using KeptCommand = std::shared_ptr<const Command>;

// State commands in force at one moment.
struct GpuState {
    std::array<KeptCommand, MaximumCommandKinds> commands;
    std::map<u32, std::array<u32, 4>> vertexBuffers;               // by slot
    std::map<u32, KeptCommand> streamOutputBuffers;                // by slot
    std::array<std::optional<std::array<u32, 2>>, 64> instancing;  // by vertex element

    // The last command of that name; null if there was none.
    const Command* Find(std::string_view name) const { return commands[IndexOf(name)].get(); }
};

// An address that offsets in commands count from. An offset that is not below `size` is a GpuFault.
struct GpuBase {
    u64 address = 0;
    u64 size = ~u64{0};

    template <std::integral Offset>
    u64 operator+(Offset offset) const {
        if (offset >= size)
            throw GpuFault("An offset is outside the " + Hex(size) + " bytes from " + Hex(address) + " on.");
        return address + offset;
    }
};
struct GpuBases {
    GpuBase surfaceState, dynamicState, indirectData, instructions, bindlessSurfaceState;
};

// What one hardware context keeps between its batches.
struct GpuContext {
    std::unordered_map<u32, u32> registers;
    std::map<u32, u64> lateCounts;               // what work has counted since the last stall, by register
    std::vector<std::pair<u32, u32>> lateLoads;  // register and value, until the next synchronous load
    std::shared_ptr<GpuState> state = std::make_shared<GpuState>();
    GpuBases bases;
    bool isCompute = false;        // the selected pipeline
    bool obeysPredicate = false;   // predication is on
    bool skips = false;            // predication is on and the predicate was false: commands do nothing
    bool countsStatistics = true;  // of draws
};

struct Draw {
    KeptCommand command;
    bool isIndexed;
    u32 vertexCount;
    u32 startVertex;
    u32 instanceCount;
    u32 startInstance;
    i32 baseVertex;
    std::shared_ptr<const GpuState> state;
    GpuBases bases;
    // See draw_inputs.h. Null for the driver's own rectangles, and while `Gpu` does not check draws.
    std::shared_ptr<const DrawInputs> inputs;
};

struct Dispatch {
    KeptCommand command;
    u32 groups[3];
    std::array<u32, 8> descriptor;  // of the kernel, as it was in memory
    u64 indirectData;               // the address of the kernel's constants
    u32 indirectDataSize;
    std::shared_ptr<const GpuState> state;
    GpuBases bases;

    // A field of the descriptor, for tests.
    u32 OfKernel(BRIVO::Field field) const { return field.Decode(descriptor.at(field.dword)); }
};

// Runs command streams on real memory. Register, memory, arithmetic, predicate and atomic commands are
// carried out. Draws and dispatches that the predicate allows are collected with the state in force, and
// every primitive counts as one pixel. Kernels run in `onDraw` and `onDispatch`.
class Gpu {
  public:
    explicit Gpu(GpuMemory& uncachedMemory) : memory(uncachedMemory) {}

    // Throws GpuFault at the first command that fails. Those before it have run.
    void Run(GpuContext& context, u64 address, u64 length);

    // What ran since the last ClearLog. The commands include those that a predicate has skipped.
    std::vector<KeptCommand> commands;
    std::vector<Draw> draws;
    std::vector<Dispatch> dispatches;
    void ClearLog();
    bool keepsCommands = true;  // off for long runs: then nothing is collected, and fewer rules are checked
    bool checksDraws = true;    // off in tests that write a draw without its state
    OnChipMemory onChip;

    GpuCaches memory;
    std::function<void(const Draw&)> onDraw;
    std::function<void(const Dispatch&)> onDispatch;

    // The handlers of the command table
    void SetPredicate(GpuContext& context, const Command& command);
    void ComputePredicate(GpuContext& context, const Command& command);
    void RunAluProgram(GpuContext& context, const Command& command);
    void WriteMemory(GpuContext& context, const Command& command);
    void WriteRegisters(GpuContext& context, const Command& command);
    void StoreRegister(GpuContext& context, const Command& command);
    void LoadRegister(GpuContext& context, const Command& command);
    void CopyRegister(GpuContext& context, const Command& command);
    void CopyMemory(GpuContext& context, const Command& command);
    void RunAtomic(GpuContext& context, const Command& command);
    void SetBases(GpuContext& context, const Command& command);
    void SelectPipeline(GpuContext& context, const Command& command);
    void SwitchStatistics(GpuContext& context, const Command& command);
    void Flush(GpuContext& context, const Command& command);
    void KeepState(GpuContext& context, const Command& command);
    void KeepFrontEnd(GpuContext& context, const Command& command);
    void KeepVertexBuffers(GpuContext& context, const Command& command);
    void KeepInstancing(GpuContext& context, const Command& command);
    void KeepStreamOutBuffer(GpuContext& context, const Command& command);
    void DrawPrimitive(GpuContext& context, const Command& command);
    void RunDepthOperation(GpuContext& context, const Command& command);
    void RunWalker(GpuContext& context, const Command& command);

  private:
    GpuState& ChangeState(GpuContext& context);
    bool PassesPredicate(GpuContext& context, const Command& command);
    u32 ReadRegister(GpuContext& context, u32 offset);
    u64 ReadWideRegister(GpuContext& context, u32 offset);
    void WriteWideRegister(GpuContext& context, u32 offset, u64 value);
    void CountDraw(GpuContext& context, const Draw& draw);
    void SettleCounts(GpuContext& context);
    void CheckPlaces(const Draw& draw);
    void CheckPlaces(const Dispatch& dispatch);

    ScratchCheck scratchCheck_{memory};
    KeptCommand current_;  // the running command, if `keepsCommands` is on
    u64 time_ = 0;
    u64 pixelCount_ = 0;
};

}  // namespace sim
