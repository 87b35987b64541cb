#pragma once

#include <array>
#include <vector>

#include "ddi/shaders.h"

// The compiler module reports which constants would allow a better program if their values were known. This
// turns the report into a list of values for draws and dispatches to check.

namespace siblings {
struct ProgramHead;
}

namespace BRIVO {

struct Device;
class RootSignature;

// A 32-bit constant, and the values for which a variant is worth building.
struct TrackedValueCandidate {
    static constexpr u32 NoOffset = 0xFFFFFFFF;  // there is nothing to read: the value is 0
    u32 offset;                                  // in the constant buffer or the root arguments
    u32 valueCount;
    u32 values[5];  // those with the highest weight in the compiler's report first
};

// The tracked constants of one constant buffer, or those among the root arguments.
struct TrackedRootEntry {
    enum Kind : u32 {
        Table,          // in the constant buffer whose view is `storageOffset` bytes into a descriptor table
        Constants,      // among the root arguments
        ConstantBuffer  // in the constant buffer of a root view
    };
    u32 kind;
    u32 rootOffset;  // of the table or the view among the root arguments
    u32 location;    // always 0
    u32 storageOffset;
    std::vector<TrackedValueCandidate> candidates;
};

using TrackedRootTable = std::vector<TrackedRootEntry>;
using TrackedRootTables = std::array<TrackedRootTable, 6>;  // by `ddi::ShaderKind`, up to compute

// Whether the device builds variants at all.
bool TracksRootValues(const Device& device);

// Empty if the device tracks nothing for this kind of shader. `signature` may be null.
TrackedRootTable BuildShaderDerivativeInfo(const Device& device, ddi::ShaderKind kind,
                                           const siblings::ProgramHead& program,
                                           const RootSignature* signature);

}  // namespace BRIVO
