#include "cmdlist/sample_positions.h"

#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

using Places = std::span<const CmdSamplePattern::Field>;

Places PlacesOf(u32 samples) {
    switch (samples) {
        case 1:
            return CmdSamplePattern::Of1;
        case 2:
            return CmdSamplePattern::Of2;
        case 4:
            return CmdSamplePattern::Of4;
        case 8:
            return CmdSamplePattern::Of8;
        case 16:
            return CmdSamplePattern::Of16;
        default:
            return {};
    }
}

constexpr u8 Encode(ddi::SamplePosition position) {
    return static_cast<u8>(((position.x + 8) & 0xF) << 4 | ((position.y + 8) & 0xF));
}

CmdSamplePattern PatternWith(Places places, const ddi::SamplePosition* positions) {
    CmdSamplePattern pattern = CmdSamplePattern::Centered();
    for (const auto place : places) pattern.Set(place, Encode(*positions++));
    return pattern;
}

void Emit(CommandList& list, const CmdSamplePattern& pattern, bool isCustom) {
    new (list.streams[BufferKind::Graphics]) CmdSamplePattern(pattern);
    list.state.hasCustomSamplePositions = isCustom;
    list.state.closesThroughGraphics |= isCustom;
}

}  // namespace

void SetSamplePositions(CommandList& list, u32 samplesPerPixel, u32, const ddi::SamplePosition* positions) {
    std::optional<CmdSamplePattern>& own = list.state.draws.samplePositions;
    if (samplesPerPixel != 0) {
        const Places places = PlacesOf(samplesPerPixel);
        if (places.empty()) return;  // no texture has this sample count
        own = PatternWith(places, Require(positions));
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
