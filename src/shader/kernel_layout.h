#pragma once

#include "shader/program_storage.h"

// The constants of a kernel from the compiler adapter: its arguments in whole registers, then the payload
// that the compiler has prepared for its threads.

namespace BRIVO {

u32 ArgumentBytesOf(const siblings::CompiledCsProgram& program);
// Reserves this many bytes for the arguments, and moves the payload after them.
void SetArgumentBytes(siblings::CompiledCsProgram& program, u64 bytes);

// Whether the program has code and valid commands, and its sizes agree with each other and are within the
// limits of the GPU.
bool CanBeDispatched(const siblings::CompiledCsProgram& program);
bool CanBeDispatched(const KernelProgram& program);

inline u64 ArgumentCountOf(const KernelProgram& program) {
    return program.signature.parameterOffsetBytes / sizeof(u64);
}
// The offset at which the compiler has placed an argument.
inline u64 ArgumentOffsetOf(const KernelProgram& program, u64 argument) {
    return base::Load<u64>(program.signature.parameterOffsets, argument * sizeof(u64));
}

// Where the arguments of KZ and precompiled kernels lie: in order, in slots of the same size.
struct FixedArguments {
    static constexpr u32 SlotBytes = 8;
    static constexpr u32 DriverValueBytes = 24;  // the sizes of the dispatch

    u64 OffsetOf(u64 argument) const { return (comeFirst ? 0 : DriverValueBytes) + argument * SlotBytes; }
    u64 Bytes(u64 count) const { return base::AlignUp(OffsetOf(count), comeFirst ? 64 : 32); }

    bool comeFirst = false;  // whether the arguments come before the driver's values
};

}  // namespace BRIVO
