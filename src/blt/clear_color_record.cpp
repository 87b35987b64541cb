#include "blt/clear_color_record.h"

#include "gpu/streamer_commands.h"

namespace BRIVO {

Area ComputeFastClearRectangle(const SkmResourceInfo& layout, u32 mip) {
    // Without multisampling, a coarse pixel covers this many rows, and the number of coarse rows is even.
    constexpr u32 RowsOfPixel = 32;
    const u32 height = std::max(layout.height >> mip, 1u);
    return {0, 0, GetAuxWidthForMip(layout, mip),
            layout.sampleCount > 1 ? base::DivideUp(height, 2) : 2 * base::DivideUp(height, 2 * RowsOfPixel)};
}

void EmitStoreFastClear(CommandBuffer& commands, u64 record, const SurfaceStateDescriptor& surface,
                        const ClearChannels& color, bool isUncompressed) {
    if (record == 0) return;
    const u64 marker = record + offsetof(AuxStateRecord, marker);
    if (isUncompressed) {
        new (commands)
            CmdMemoryWrites<2>{.destination = marker, .values = {AuxStateRecord::FastCleared, false}};
    } else {
        new (commands) CmdMemoryWrite{.destination = marker, .value = AuxStateRecord::FastCleared};
    }
    new (commands) CmdMemoryWrites<6>{
        .destination = record + offsetof(AuxStateRecord, surface),
        .values = {surface.dwords[0], surface.dwords[1], color[0], color[1], color[2], color[3]}};
}

}  // namespace BRIVO
