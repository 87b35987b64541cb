#pragma once

#include <optional>

#include "sim/gpu/dispatch_memory.h"
#include "sim/shader/program.h"

namespace sim::shader {

// The memory that is bound to a program's declarations during one dispatch. A view is looked up when it is
// first used: what a kernel does not touch need not be bound.
class BoundMemory {
  public:
    BoundMemory(const DispatchMemory& dispatch, const Program& program, std::vector<RegisterRange> ranges);

    // Fills group-shared memory with garbage.
    void StartGroup();

    // `memory` is the index of a declaration. An address is an offset in raw memory, the index of a structure
    // and the offset in it, or the coordinates of a texel.
    struct Address {
        u32 x, y;
    };
    // Load and Store access the components in `mask`; in textures, always the whole texel.
    Vector Load(u32 memory, Address address, u32 mask);
    void Store(u32 memory, Address address, u32 mask, const Vector& value);
    u32 ElementCount(u32 memory);
    Vector TextureSize(u32 memory);  // width and height

  private:
    const SurfaceView& ViewOf(u32 memory);
    SurfaceView Find(const Declaration& declaration) const;
    u32& SharedDword(u32 memory, u64 offset);

    const DispatchMemory& dispatch_;
    const std::vector<Declaration>& declarations_;
    const std::vector<RegisterRange> ranges_;
    std::vector<std::optional<SurfaceView>> views_;  // for each declaration
    std::vector<std::vector<u32>> shared_;           // group-shared memory, for each declaration
};

}  // namespace sim::shader
