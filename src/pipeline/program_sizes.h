#pragma once

#include "shader/program_checks.h"

namespace BRIVO {

// The GPU memory that the programs of a pipeline state need, as its stored form records it.
struct ProgramSizes {
    u64 instructionBytes = 0;
    u64 stateBytes = 0;

    template <class Record>
    void Add(const Record& program) {
        constexpr u32 KernelAlignment = 64, PaddingAfterKernel = 512, StateHeaderBytes = 8,
                      VertexModeBytes = 12;
        if (!HasKernel(program)) return;
        for (const siblings::Kernel kernel : program.kernels) {
            if (kernel.data != nullptr)
                instructionBytes =
                    base::AlignUp(instructionBytes, KernelAlignment) + kernel.count + PaddingAfterKernel;
        }
        stateBytes += program.tail.data.count + (program.tail.hasStateHeader != 0 ? StateHeaderBytes : 0);
        if constexpr (requires { program.usedElements; })
            stateBytes += program.mode == 1 ? VertexModeBytes : 0;
    }
};

}  // namespace BRIVO
