#pragma once

#include <array>
#include <vector>

#include "ddi/shaders.h"

// The compiler module reports which constants would make a better program if it knew their values. Here that
// report becomes what draws and dispatches look at.

namespace siblings {
struct ProgramHead;
}

namespace BRIVO {

struct Device;
class RootSignature;

// One 32-bit value, and what it has to be to be worth a variant.
struct TrackedValueCandidate {
    static constexpr u32 NoOffset = 0xFFFFFFFF;  // there is nothing to read: the value is 0
    u32 offset;                                  // in the data of its entry
    u32 valueCount;
    u32 values[5];  // the best first
};

// Values that lie in the same place.
struct TrackedRootEntry {
    enum Kind : u32 {
        Table,          // in the constant buffer whose view is `storageOffset` bytes into a descriptor table
        Constants,      // among the root arguments
        ConstantBuffer  // behind a root constant-buffer view
    };
    u32 kind;
    u32 rootOffset;  // of the table or the view among the root arguments
    u32 location;
    u32 storageOffset;
    std::vector<TrackedValueCandidate> candidates;
};

using TrackedRootTable = std::vector<TrackedRootEntry>;
using TrackedRootTables = std::array<TrackedRootTable, 6>;  // by `ddi::ShaderKind`, up to compute

// Whether the device builds variants at all.
bool TracksRootValues(const Device& device);

// Empty where the device tracks nothing for this kind of shader. `signature` may be null.
TrackedRootTable BuildShaderDerivativeInfo(const Device& device, ddi::ShaderKind kind,
                                           const siblings::ProgramHead& program,
                                           const RootSignature* signature);

}  // namespace BRIVO
