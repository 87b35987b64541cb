#pragma once

#include "pipeline/command_signature.h"

namespace BRIVO {

struct IndirectCall {
    // A buffer is known by its own address. All 0 for none.
    struct Place {
        u64 buffer = 0;
        u64 address = 0;

        explicit operator bool() const { return buffer != 0; }
    };

    const CommandSignature& signature;
    u32 maximumCount;
    Place arguments;
    Place count;
};

}  // namespace BRIVO
