#include "cmdlist/sample_positions.h"

#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

// The bytes of the positions in CmdSamplePattern, for each count of samples.
constexpr u8 PlacesOf1[] = {30};
constexpr u8 PlacesOf2[] = {28, 29};
constexpr u8 PlacesOf4[] = {24, 25, 26, 27};
constexpr u8 PlacesOf8[] = {20, 21, 22, 23, 16, 17, 18, 19};
constexpr u8 PlacesOf16[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

std::span<const u8> PlacesOf(u32 samples) {
    switch (samples) {
        case 1:
            return PlacesOf1;
        case 2:
            return PlacesOf2;
        case 4:
            return PlacesOf4;
        case 8:
            return PlacesOf8;
        case 16:
            return PlacesOf16;
        default:
            return {};
    }
}

constexpr u8 Encode(ddi::SamplePosition position) {
    return static_cast<u8>(((position.x + 8) & 0xF) << 4 | ((position.y + 8) & 0xF));
}

CmdSamplePattern PatternWith(std::span<const u8> places, const ddi::SamplePosition* positions) {
    u8 bytes[sizeof CmdSamplePattern::positions];
    std::memset(bytes, Encode({0, 0}), sizeof bytes - 1);
    bytes[sizeof bytes - 1] = 0;
    for (const u8 place : places) bytes[place] = Encode(*positions++);
    CmdSamplePattern pattern;
    std::memcpy(pattern.positions, bytes, sizeof bytes);
    return pattern;
}

void Emit(CommandList& list, const CmdSamplePattern& pattern, bool isCustom) {
    new (list.streams[BufferKind::Graphics]) CmdSamplePattern(pattern);
    list.state.hasCustomSamplePositions = isCustom;
    list.state.mustEndInGraphics |= isCustom;
}

}  // namespace

void SetSamplePositions(CommandList& list, u32 samplesPerPixel, u32, const ddi::SamplePosition* positions) {
    std::optional<CmdSamplePattern>& own = list.state.draws.samplePositions;
    if (samplesPerPixel != 0) {
        own = PatternWith(PlacesOf(samplesPerPixel), Require(positions));
    } else {
        own.reset();
        list.state.dirty.Set(Dirty::SamplePattern);
    }
    Emit(list, own.value_or(CmdSamplePattern()), own.has_value());
}

void EmitSamplePattern(CommandList& list, const GraphicsPipelineState& pipeline) {
    const std::optional<CmdSamplePattern>& own = list.state.draws.samplePositions;
    Emit(list, own.value_or(pipeline.blocks.samplePattern), own.has_value() || pipeline.hasCenteredSamples);
}

void RestoreSamplePositions(CommandList& list) {
    if (list.state.hasCustomSamplePositions) SetSamplePositions(list, 0, 0, nullptr);
}

}  // namespace BRIVO
