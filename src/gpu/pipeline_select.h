#pragma once

#include "gpu/command_buffer.h"
#include "gpu/field.h"
#include "gpu/hardware_switches.h"

namespace BRIVO {

enum class PipelineKind : u32 { Graphics, Compute };

// One of the GPU's two pipelines, with a division of the on-chip memory.
struct PipelineSelectRecord {
    PipelineKind kind;
    u32 memoryDivision;  // the value of Register::OnChipMemoryDivision

    // The on-chip memory of one slice for the data that shader stages pass on, in bytes.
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

// The pipeline that is selected at the current end of a command list. Lists begin and end with the graphics
// pipeline. How the previous list has divided the on-chip memory is unknown, so the first selection always
// writes its flushes.
class PipelineSelection {
  public:
    // Switches to `mode`. Returns false if it is selected already, and writes nothing then.
    // `isForMachineLearning` makes it always write the selection, with a mark; nothing sets it yet.
    bool SelectPipeline(const PipelineSelectRecord& mode, CommandBuffer& buffer,
                        const HardwareSwitches& switches, bool isForMachineLearning = false);
    const PipelineSelectRecord& Selected() const { return selected_; }

  private:
    PipelineSelectRecord selected_{PipelineKind::Graphics, 0};
};

// Divides the on-chip memory among the shader stages for built-in draws: only the vertex stage gets a share.
void EmitStageDataAllocation(CommandBuffer& buffer, const HardwareSwitches& switches);

}  // namespace BRIVO
