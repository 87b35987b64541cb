#pragma once

#include <array>
#include <optional>
#include <vector>

#include "gpu/commands/graphics.h"

namespace siblings {
struct ProgramTail;
}

namespace BRIVO {

// The values that programs need from the driver and that the pipeline state knows.
struct DriverValues {
    u64 dataAddress;       // of the program's own data
    u64 workAddress = 0;   // of the pipeline state's work buffer
    u32 firstSampler = 0;  // see RootSignature::FirstStaticSampler
};

// Writes the values that the program uses into `block`, which has room for its `driverConstantSlots`. Returns
// the offset in `block` for the address of the bound view heap, if the program needs that address.
std::optional<u32> WriteDriverConstants(const siblings::ProgramTail& program, const DriverValues& values,
                                        u8* block);

// What one graphics stage's program reads besides the root arguments.
struct StageConstants {
    // The stage's own block of constants, in whole registers; empty for most stages.
    std::vector<u8> block;
    // The offsets in `block` at which a command list writes the values that only it knows.
    std::optional<u32> heapAddress;       // 64 bits: the address of the bound view heap
    std::optional<u32> stencilReference;  // the pixel stage only
    // The vertex stage only: the number of instanced views, their indices, and a 0.
    std::optional<std::array<u32, 3>> views;

    // A root constant-buffer view whose data is pushed too.
    struct RootBuffer {
        u32 rootOffset = 0;  // of its address among the root arguments
        u32 offset = 0;      // to add to that address
        u32 registers = 0;   // its length; 0 if there is no buffer
    };
    RootBuffer buffer3, buffer2;  // named after the buffers of `CmdConstants` that they use

    bool readsThroughBindingTable = false;  // hull and geometry stages only

    bool IsEmpty() const {
        return block.empty() && buffer3.registers == 0 && buffer2.registers == 0 && !readsThroughBindingTable;
    }
};

// `argumentBytes` is the size of the root arguments.
void DescribeStageConstants(Stage stage, const siblings::ProgramTail& program, const DriverValues& values,
                            u32 argumentBytes, StageConstants& constants);

}  // namespace BRIVO
