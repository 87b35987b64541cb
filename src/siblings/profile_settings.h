#pragma once

#include "base/types.h"

namespace siblings {

// The number of settings that profile modules know, and the hashes of their names. Only eight hashes are
// known. The others are placeholders, to be replaced by those of the profile module that is used.
inline constexpr u32 ProfileSettingCount = 2434;

constexpr u64 ProfileSettingHash(u32 setting) {
    switch (setting) {  // the known ones
        case 1:
            return 0xd6dc04a14beb1f10;
        case 2:
            return 0x4f6a807858d41c3f;
        case 5:
            return 0xa288b80e89e77863;
        case 672:
            return 0x5858c55c1ae028c9;
        case 1311:
            return 0x9e02c4d3982d243b;
        case 1703:
            return 0x8000e3decebd6122;
        case 2431:
            return 0xe47d294138d76e56;
        case 2432:
            return 0x8d9ca82a469eaefa;
    }
    // Placeholders: splitmix64 from the seed 0.
    u64 hash = (setting + 1) * 0x9e3779b97f4a7c15;
    hash = (hash ^ hash >> 30) * 0xbf58476d1ce4e5b9;
    hash = (hash ^ hash >> 27) * 0x94d049bb133111eb;
    return hash ^ hash >> 31;
}

}  // namespace siblings
