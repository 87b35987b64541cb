#pragma once

#include "gpu/command_buffer.h"
#include "gpu/field.h"
#include "gpu/hardware_switches.h"

namespace BRIVO {

enum class PipelineKind : u32 { Graphics, Compute };

// One of the GPU's two pipelines, with a division of the on-chip memory.
struct PipelineSelectRecord {
    PipelineKind kind;
    u32 memoryDivision;  // the value of Register::PipelineMode

    // Bytes that shader stages have for the data that they hand on, on one slice.
    u32 StageDataSize() const {
        constexpr Field StageDataUnits{0, 1, 7};
        constexpr u32 UnitBytes = 8192;
        return StageDataUnits.Decode(memoryDivision) * UnitBytes;
    }
    bool operator==(const PipelineSelectRecord&) const = default;
};
inline constexpr PipelineSelectRecord GraphicsMode{PipelineKind::Graphics, 0x60000060};
inline constexpr PipelineSelectRecord ComputeMode{PipelineKind::Compute, 0x60000160};
inline constexpr PipelineSelectRecord ComputeModeWithLocalMemory{PipelineKind::Compute, 0x60000121};

// What is selected where a command list has got to. Lists begin and end with the graphics pipeline. How the
// one before has divided the on-chip memory is unknown, so the first selection always writes its flushes.
class PipelineSelection {
  public:
    // Writes what it takes to go on in `mode`; false when that is nothing. With `isForMachineLearning` it
    // also writes the selection, marked, where the pipeline is selected already. Nothing sets it yet.
    bool SelectPipeline(const PipelineSelectRecord& mode, CommandBuffer& buffer,
                        const HardwareSwitches& switches, bool isForMachineLearning = false);
    const PipelineSelectRecord& Selected() const { return selected_; }

  private:
    PipelineSelectRecord selected_{PipelineKind::Graphics, 0};
};

// Gives the geometry of built-in work its share of the on-chip memory, whatever pipeline ran before.
void EmitStageDataAllocation(CommandBuffer& buffer, const HardwareSwitches& switches);

}  // namespace BRIVO
