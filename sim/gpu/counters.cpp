#include "sim/gpu/counters.h"

#include <algorithm>

#include "sim/gpu/bits.h"
#include "sim/gpu/draw_inputs.h"

namespace sim {

namespace {

// Registers of 64 bits
constexpr u32 VertexCounters[] = {0x2310, 0x2320};  // fetched, shaded
constexpr u32 PrimitiveCounters[] = {0x2318, 0x2338, 0x2340,
                                     0x2348};  // fetched, into and out of the clipper, pixels
constexpr u32 HullCounter = 0x2300, DomainCounter = 0x2308;
constexpr u32 GeometryCounters[] = {0x2328, 0x2330};              // invocations, primitives
constexpr u32 WrittenCounters = 0x5200, NeededCounters = 0x5240;  // four of each

constexpr u32 RectangleList = 15;  // applications cannot draw them

u32 TopologyOf(const Draw& draw) {
    const Command* topology = draw.state->Find("CmdTopology");
    return topology != nullptr ? (*topology)[1] & 0x3F : 0;
}

u32 PrimitivesOf(const Draw& draw) {
    const u32 n = draw.vertexCount;
    switch (TopologyOf(draw)) {
        case 1:
            return n;  // points
        case 2:
            return n / 2;  // lines
        case 3:
            return n < 2 ? 0 : n - 1;  // line strip
        case 4:
            return n / 3;  // triangles
        case 5:
            return n < 3 ? 0 : n - 2;  // triangle strip
        case RectangleList:
            return n / 3;
        default:
            return n;
    }
}

u32 CornersOf(const Draw& draw) {
    const u32 topology = TopologyOf(draw);
    return topology == 1 ? 1 : topology <= 3 ? 2 : 3;
}

// Nothing is really written, so each draw finds the buffers empty.
void CountStreamOutput(const Draw& draw, u64 primitives, const AddToCounter& add) {
    const Command& switches = *draw.state->Find("CmdStreamOut");
    const bool isOn = FieldAt(switches[1], 31, 1) != 0, counts = FieldAt(switches[1], 25, 1) != 0;
    if (!isOn || !counts) return;
    for (u32 stream = 0; stream < 4; ++stream) {
        const u32 buffers = FieldAt((*draw.state->Find("CmdStreamOutDecls"))[1], 4 * stream, 4);
        if (buffers == 0) continue;
        u64 written = primitives;
        for (u32 slot = 0; slot < 4; ++slot) {
            const u64 bytes = FieldAt(switches[3 + slot / 2], slot % 2 * 16, 12) * CornersOf(draw);
            if (FieldAt(buffers, slot, 1) != 0 && bytes != 0)
                written = std::min(written, draw.inputs->streamOutput[slot].size / bytes);
        }
        add(WrittenCounters + 8 * stream, written);
        add(NeededCounters + 8 * stream, primitives);
    }
}

}  // namespace

bool IsRectangleList(const Draw& draw) {
    return TopologyOf(draw) == RectangleList;
}

u64 CountStatistics(const Draw& draw, const AddToCounter& add) {
    const u64 vertices = u64{draw.vertexCount} * draw.instanceCount;
    const u64 primitives = u64{PrimitivesOf(draw)} * draw.instanceCount;
    for (const u32 counter : VertexCounters) add(counter, vertices);
    for (const u32 counter : PrimitiveCounters) add(counter, primitives);
    if (draw.inputs == nullptr) return primitives;

    const auto runs = [&](DrawInputs::Stage stage) { return !draw.inputs->stages[stage].kernels.empty(); };
    if (runs(DrawInputs::Hull)) add(HullCounter, primitives);
    if (runs(DrawInputs::Domain)) add(DomainCounter, vertices);
    if (runs(DrawInputs::Geometry)) {
        for (const u32 counter : GeometryCounters) add(counter, primitives);
    }
    CountStreamOutput(draw, primitives, add);
    return primitives;
}

}  // namespace sim
