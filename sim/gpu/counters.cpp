#include "sim/gpu/counters.h"

#include "sim/gpu/bits.h"
#include "sim/gpu/draw_inputs.h"
#include "sim/gpu/primitives.h"

namespace sim {

namespace {

// Registers of 64 bits
constexpr u32 VertexCounters[] = {0x2310, 0x2320};  // fetched, shaded
constexpr u32 PrimitiveCounters[] = {0x2318, 0x2338, 0x2340,
                                     0x2348};  // fetched, into and out of the clipper, pixels
constexpr u32 HullCounter = 0x2300, DomainCounter = 0x2308;
constexpr u32 GeometryCounters[] = {0x2328, 0x2330};              // invocations, primitives
constexpr u32 WrittenCounters = 0x5200, NeededCounters = 0x5240;  // one for each of four streams

}  // namespace

u64 CountStatistics(const Draw& draw, const AddToCounter& add) {
    const u64 vertices = u64{draw.vertexCount} * draw.instanceCount;
    const u64 primitives = PrimitivesOf(draw);
    for (const u32 counter : VertexCounters) add(counter, vertices);
    for (const u32 counter : PrimitiveCounters) add(counter, primitives);
    if (draw.inputs == nullptr) return primitives;

    const auto runs = [&](DrawInputs::Stage stage) { return !draw.inputs->stages[stage].kernels.empty(); };
    if (runs(DrawInputs::Hull)) add(HullCounter, primitives);
    if (runs(DrawInputs::Domain)) add(DomainCounter, vertices);
    if (runs(DrawInputs::Geometry)) {
        for (const u32 counter : GeometryCounters) add(counter, primitives);
    }
    if (FieldAt((*draw.state->Find("CmdStreamOut"))[1], 25, 1) == 0) return primitives;
    for (const OutputStream& stream : StreamOutputOf(draw)) {
        add(WrittenCounters + 8 * stream.number, stream.primitives);
        add(NeededCounters + 8 * stream.number, primitives);
    }
    return primitives;
}

}  // namespace sim
