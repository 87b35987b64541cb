#include "sim/gpu/primitives.h"

#include <algorithm>

#include "sim/gpu/bits.h"
#include "sim/gpu/draw_inputs.h"

namespace sim {

namespace {

constexpr u32 RectangleList = 15;  // applications cannot draw them

u32 TopologyOf(const Draw& draw) {
    const Command* topology = draw.state->Find("CmdTopology");
    return topology != nullptr ? (*topology)[1] & 0x3F : 0;
}

u32 PrimitivesOfInstance(const Draw& draw) {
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

}  // namespace

bool IsRectangleList(const Draw& draw) {
    return TopologyOf(draw) == RectangleList;
}

u64 PrimitivesOf(const Draw& draw) {
    return u64{PrimitivesOfInstance(draw)} * draw.instanceCount;
}

std::vector<OutputStream> StreamOutputOf(const Draw& draw) {
    std::vector<OutputStream> streams;
    const Command& switches = *draw.state->Find("CmdStreamOut");
    if (FieldAt(switches[1], 31, 1) == 0) return streams;
    for (u32 number = 0; number < 4; ++number) {
        const u32 buffers = FieldAt((*draw.state->Find("CmdStreamOutDecls"))[1], 4 * number, 4);
        if (buffers == 0) continue;
        OutputStream& stream = streams.emplace_back(OutputStream{number, PrimitivesOf(draw)});
        for (u32 slot = 0; slot < 4; ++slot) {
            if (FieldAt(buffers, slot, 1) != 0)
                stream.bytes[slot] = FieldAt(switches[3 + slot / 2], slot % 2 * 16, 12) * CornersOf(draw);
        }
        for (u32 slot = 0; slot < 4; ++slot) {
            if (const u64 each = stream.bytes[slot]; each != 0)
                stream.primitives = std::min(stream.primitives, draw.inputs->streamOutput[slot].size / each);
        }
        for (u64& bytes : stream.bytes) bytes *= stream.primitives;
    }
    return streams;
}

}  // namespace sim
