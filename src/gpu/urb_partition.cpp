#include "gpu/urb_partition.h"

#include <algorithm>
#include <numeric>

namespace BRIVO {

namespace {

enum : u32 { VertexShare, HullShare, DomainShare, GeometryShare, StageCount };
using PerStage = std::array<u32, StageCount>;

constexpr u32 PushConstantBytes = 32768;  // at the start of the buffer
// Shares are counted in chunks of this size, even if the GPU's own are smaller.
constexpr u32 UsualChunkBytes = 8192, UnitBytes = 64, UnitsOfChunk = UsualChunkBytes / UnitBytes;

struct UrbConfig {
    u32 kilobytes;
    u32 chunkBytes;
    u32 minVertexEntries;
    PerStage maxEntries;
    u32 firstChunk = PushConstantBytes / chunkBytes;
    u32 budget = kilobytes * 1024 / chunkBytes - firstChunk;  // in chunks of `chunkBytes`; can exceed `room`
    u32 room = kilobytes * 1024 / UsualChunkBytes - firstChunk;  // the chunks of `UsualChunkBytes` that exist
};
constexpr UrbConfig Configs[] = {
    // by UrbTable
    {192, 8192, 64, {1856, 672, 1120, 640}},   {192, 8192, 64, {928, 672, 1120, 640}},
    {384, 8192, 64, {1856, 672, 1120, 640}},   {384, 8192, 64, {1856, 672, 1120, 640}},
    {336, 8192, 64, {1792, 672, 1120, 640}},   {384, 8192, 64, {1856, 672, 1120, 640}},
    {384, 8192, 64, {4512, 1728, 4416, 1728}}, {192, 4096, 32, {704, 256, 416, 256}},
    {128, 4096, 32, {352, 128, 208, 128}},     {192, 4096, 32, {704, 256, 416, 256}},
};

// The number of entries must be a multiple of this. `size` is that of an entry.
u32 GroupOf(u32 size) {
    return size < 9 ? 8 : 1;
}

u32 MinEntries(const UrbConfig& config, u32 stage, u32 size) {
    return std::max(GroupOf(size), stage == VertexShare ? config.minVertexEntries : 0);
}

// Divides the chunks that are left when each stage has its minimum.
PerStage ExtraChunks(const UrbEntrySizes& sizes, u32 left) {
    const auto part = [left](f32 fraction) { return static_cast<u32>(fraction * static_cast<f32>(left)); };
    const bool tessellates = sizes[HullShare] != 0 && sizes[DomainShare] != 0;
    PerStage extra{};
    if (tessellates) {
        extra = sizes[GeometryShare] != 0 ? PerStage{0, part(0.3f), part(0.2f), part(0.4f)}
                                          : PerStage{0, part(0.3f), part(0.5f), 0};
    } else if (sizes[HullShare] == 0 && sizes[DomainShare] == 0) {
        extra[GeometryShare] = part(0.8f);
    } else {
        return extra;
    }
    extra[VertexShare] = left - extra[HullShare] - extra[DomainShare] - extra[GeometryShare];
    return extra;
}

// Hands out one chunk at a time, as long as a stage can use more.
void DistributeRest(PerStage& shares, const PerStage& caps, u32 budget) {
    u32 used = shares[VertexShare] + shares[HullShare] + shares[DomainShare] + shares[GeometryShare];
    for (u32 before = 0; before != used;) {
        before = used;
        for (const u32 stage : {GeometryShare, DomainShare, HullShare, VertexShare}) {
            if (used < budget && shares[stage] != 0 && shares[stage] < caps[stage]) ++shares[stage], ++used;
        }
    }
}

// With very large entries, the shares can exceed the buffer: takes chunks back, first from the vertex stage.
void ReclaimChunks(PerStage& shares, const PerStage& minimum, u32 room) {
    const u32 used = std::accumulate(shares.begin(), shares.end(), 0u);
    u32 missing = used - std::min(used, room);
    for (const u32 stage : {VertexShare, DomainShare, HullShare, GeometryShare}) {
        const u32 taken = std::min(missing, shares[stage] - minimum[stage]);
        shares[stage] -= taken;
        missing -= taken;
    }
}

PerStage DistributeChunks(const UrbConfig& config, const UrbEntrySizes& sizes, u32 budget) {
    const auto capOf = [&](u32 stage) {
        const u32 size = config.chunkBytes == UsualChunkBytes ? sizes[stage] : 1;
        return std::min(base::DivideUp(size * config.maxEntries[stage], UnitsOfChunk), budget);
    };
    if (sizes[HullShare] == 0 && sizes[DomainShare] == 0 && sizes[GeometryShare] == 0)
        return {capOf(VertexShare)};

    PerStage caps, minimum, shares;
    u32 left = budget;
    for (u32 stage = 0; stage < StageCount; ++stage) {
        minimum[stage] = base::DivideUp(MinEntries(config, stage, sizes[stage]) * sizes[stage], UnitsOfChunk);
        caps[stage] = std::max(capOf(stage), minimum[stage]);
        left -= std::min(left, minimum[stage]);
    }
    const PerStage extra = ExtraChunks(sizes, left);
    for (u32 stage = 0; stage < StageCount; ++stage)
        shares[stage] = std::min(minimum[stage] + extra[stage], caps[stage]);
    DistributeRest(shares, caps, budget);
    ReclaimChunks(shares, minimum, config.room);
    return shares;
}

u32 EntriesIn(const UrbConfig& config, u32 stage, u32 chunks, u32 size) {
    const u32 wholeGroups = ~(GroupOf(size) - 1);
    const u32 fitting = std::min(chunks * UnitsOfChunk / size & wholeGroups, config.maxEntries[stage]);
    return std::max(fitting, MinEntries(config, stage, size)) & wholeGroups;
}

}  // namespace

std::array<CmdStageData, 4> ProgramUrbAllocation(UrbTable table, const UrbEntrySizes& sizes) {
    const UrbConfig& config = Configs[static_cast<u32>(table)];
    u32 start = config.firstChunk;
    const PerStage shares = DistributeChunks(config, sizes, config.budget);

    std::array<CmdStageData, 4> commands;
#pragma GCC unroll 4
    for (u32 stage = 0; stage < StageCount; ++stage) {
        u32 value = CmdStageData::Start.Encode(start);
        if (shares[stage] != 0) {
            value |= CmdStageData::Entries.Encode(EntriesIn(config, stage, shares[stage], sizes[stage])) |
                     CmdStageData::EntrySize.Encode(sizes[stage] - 1);
        }
        commands[stage] = {{CmdStageData::Header(Stages[stage]), value}};
        start += shares[stage];
    }
    return commands;
}

}  // namespace BRIVO
