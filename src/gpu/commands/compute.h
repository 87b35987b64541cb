#pragma once

#include "gpu/field.h"

// The commands of the compute pipeline.

namespace BRIVO {

// Kernels name a view by its offset in the bound heap, shifted left by this many bits.
inline constexpr u32 BindlessShift = 6;

// Sets the thread limit, the scratch memory and the on-chip memory for constants of the kernels that follow.
struct CmdComputeFrontEnd : Command<0x70000007, 9> {
    static constexpr Field ScratchOfThread{1, 0, 4};  // a code for its size
    static constexpr OffsetField Scratch{1, 10};
    static constexpr Field StageDataEntries{3, 8, 8};
    static constexpr Field ThreadLimit{3, 16, 16};         // less 1
    static constexpr Field StageDataEntrySize{5, 16, 16};  // in registers

    // The smallest state that the GPU accepts.
    static constexpr CmdComputeFrontEnd Minimal() {
        CmdComputeFrontEnd minimal;
        minimal.Put(StageDataEntries, 1);
        return minimal;
    }
};

struct CmdComputeStateFlush : Command<0x70040000, 2> {};

// A kernel that walkers can start. They refer to it by its index in an array in memory.
struct KernelDescriptor : PackedDwords<KernelDescriptor, 8> {
    static constexpr OffsetField Code{0, 6};      // counted from the instruction base
    static constexpr Field KernelFlag{2, 18, 1};  // set by the compiler
    static constexpr Field BindingTableEntries{4, 0, 5};
    static constexpr OffsetField BindingTable{4, 5, 15};
    static constexpr Field ConstantsLength{5, 16, 16};
    static constexpr Field Threads{6, 0, 10};      // of a group
    static constexpr Field LocalMemory{6, 16, 5};  // a code for its size; 0: none
    static constexpr Field HasBarrier{6, 21, 1};
    static constexpr Field SharedConstantsLength{7, 0, 8};

    bool SharesBetweenThreads() const { return Get(LocalMemory) != 0 || Get(HasBarrier) != 0; }
};

struct CmdKernelDescriptorLoad {
    u32 header = 0x70020002;
    u32 reserved = 0;
    u32 length;  // of the array, in bytes
    u32 start;
};
static_assert(sizeof(CmdKernelDescriptorLoad) == 16);

// Starts the thread groups of a kernel.
struct CmdComputeWalker : Command<0x7105000D, 15> {
    static constexpr Field IsPredicated{0, 8, 1};
    static constexpr Field IsIndirect{0, 10, 1};  // the numbers of groups come from registers
    static constexpr Field Kernel{1, 0, 6};       // its number in the array of descriptors
    static constexpr Field IndirectDataSize{2, 0, 17};
    static constexpr Field ProgramFlags{3, 0, 6};  // set by the compiler
    static constexpr OffsetField IndirectData{3, 6};
    static constexpr Field LastThread{4, 8, 6};  // of a group
    static constexpr Field SimdCode{4, 30, 2};
    static constexpr Field GroupsX{7, 0, 32}, GroupsY{10, 0, 32}, GroupsZ{12, 0, 32};
    static constexpr Field LanesOfOtherThreads{13, 0, 32}, LanesOfLastThread{14, 0, 32};  // a bit for each

    // The number of lanes in a thread; 0 for an invalid code.
    u32 SimdWidth() const {
        constexpr u32 Widths[] = {8, 16, 32, 0};
        return Widths[Get(SimdCode)];
    }
};

}  // namespace BRIVO
