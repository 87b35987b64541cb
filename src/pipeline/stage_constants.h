#pragma once

#include <array>
#include <optional>
#include <vector>

#include "gpu/commands/graphics.h"

namespace siblings {
struct ProgramTail;
}

namespace BRIVO {

// What a pipeline state knows of the values that its programs want from the driver.
struct DriverValues {
    u64 dataAddress;       // of what the program has brought along to read
    u64 workAddress = 0;   // of the pipeline state's work buffer
    u32 firstSampler = 0;  // see RootSignature::FirstStaticSampler
};

// Writes them into `block`, which has the program's `driverConstantSlots`. Returns where in it the address of
// the bound heap of views goes, if anywhere.
std::optional<u32> WriteDriverConstants(const siblings::ProgramTail& program, const DriverValues& values,
                                        u8* block);

// What one graphics stage's program reads besides the root arguments.
struct StageConstants {
    // The stage's own block, in whole registers; empty for most. It is complete but for the next values.
    std::vector<u8> block;
    // Where in the block a command list puts what only it knows.
    std::optional<u32> heapAddress;           // 64 bits: of the bound heap of views
    std::optional<u32> stencilReference;      // the pixel stage only
    std::optional<std::array<u32, 3>> views;  // the vertex stage only: their number, their indices, and 0

    // A root constant-buffer view whose data is pushed too.
    struct RootBuffer {
        u32 rootOffset = 0;  // of its address among the root arguments
        u32 offset = 0;      // to add to that address
        u32 registers = 0;   // 0: there is none
    };
    RootBuffer buffer3, buffer2;  // by the buffer of the constant command that they take

    bool readsThroughBindingTable = false;  // hull and geometry stages only

    bool IsEmpty() const {
        return block.empty() && buffer3.registers == 0 && buffer2.registers == 0 && !readsThroughBindingTable;
    }
};

// `argumentBytes` is the size of the root arguments.
void DescribeStageConstants(Stage stage, const siblings::ProgramTail& program, const DriverValues& values,
                            u32 argumentBytes, StageConstants& constants);

}  // namespace BRIVO
