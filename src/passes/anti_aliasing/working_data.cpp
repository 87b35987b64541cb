#include "passes/anti_aliasing/working_data.h"

namespace BRIVO::AuxPassA {

namespace {

constexpr BitField Red{0, 11}, Green{11, 11}, Blue{22, 10};

Uint3 OfEachChannel(u32 (*value)(const BitField&)) {
    return {value(Red), value(Green), value(Blue)};
}

Uint3 Positions() {
    return OfEachChannel([](const BitField& field) { return field.position; });
}

Uint3 Masks() {
    return OfEachChannel([](const BitField& field) { return field.Max(); });
}

}  // namespace

// Neither a sign nor the carry of rounding may spill into the next channel.
Uint ColorPacking::Pack(const Float3& color) const {
    const u32 halfStep = 1u << (droppedBits - 1);
    const Uint3 halves = F32ToF16(Abs(Clamp(color, 0, max)));
    const Uint3 rounded = halves + Uint3(halfStep, halfStep, 2 * halfStep);
    const Uint3 fields = Min(rounded >> Uint3(droppedBits, droppedBits, droppedBits + 1), Masks())
                         << Positions();
    return fields.X() | fields.Y() | fields.Z();
}

Float3 ColorPacking::Unpack(const Uint& packed) const {
    return F16ToF32((packed >> Positions() & Masks()) << Uint3(droppedBits, droppedBits, droppedBits + 1));
}

}  // namespace BRIVO::AuxPassA
