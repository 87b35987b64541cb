#pragma once

#include <algorithm>

#include "pipeline/command_signature.h"

namespace BRIVO {

struct IndirectCall {
    // `buffer` is the start address of the buffer in which `address` lies. Both are 0 for none.
    struct Place {
        u64 buffer = 0;
        u64 address = 0;

        explicit operator bool() const { return buffer != 0; }
    };

    const CommandSignature& signature;
    u32 maximumCount;
    Place arguments;
    Place count;
    u32 firstCommand = 0;  // how many commands of the application's call come before this part of it

    // The part of the call that starts at command `first` and has at most `maxCount` commands.
    IndirectCall Part(u32 first, u32 maxCount) const {
        const Place records{arguments.buffer, arguments.address + u64{first} * signature.byteStride};
        return {signature, std::min(maxCount, maximumCount - first), records, count, first};
    }
};

}  // namespace BRIVO
