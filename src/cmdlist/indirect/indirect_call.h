#pragma once

#include <algorithm>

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
    u32 firstCommand = 0;  // where this is a part of the application's call

    // At most so many commands, from `first` on.
    IndirectCall Part(u32 first, u32 most) const {
        const Place records{arguments.buffer, arguments.address + u64{first} * signature.byteStride};
        return {signature, std::min(most, maximumCount - first), records, count, first};
    }
};

}  // namespace BRIVO
