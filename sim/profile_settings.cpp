#include "sim/profile_settings.h"

namespace sim {

// A series of random numbers from the seed 0, except for a few older names.
const std::vector<u64>& ProfileSettingNames() {
    static const std::vector<u64> names = [] {
        std::vector<u64> series(2434);
        u64 state = 0;
        for (u64& name : series) {
            name = state += 11400714819323198485u;
            name = (name ^ name / (1 << 30)) * 13787848793156543929u;
            name = (name ^ name / (1 << 27)) * 10723151780598845931u;
            name ^= name / (u64{1} << 31);
        }
        series[1] = 0xD6DC04A14BEB1F10;
        series[2] = 0x4F6A807858D41C3F;
        series[5] = 0xA288B80E89E77863;
        series[672] = 0x5858C55C1AE028C9;
        series[1311] = 0x9E02C4D3982D243B;
        series[1703] = 0x8000E3DECEBD6122;
        series[2431] = 0xE47D294138D76E56;
        series[2432] = 0x8D9CA82A469EAEFA;
        return series;
    }();
    return names;
}

}  // namespace sim
