#include "cmdlist/sample_positions.h"

#include "gpu/commands/graphics.h"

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

}  // namespace

void SetSamplePositions(CommandList& list, u32 samplesPerPixel, u32, const ddi::SamplePosition* positions) {
    list.state.hasCustomSamplePositions = samplesPerPixel != 0;
    list.state.mustEndInGraphics |= list.state.hasCustomSamplePositions;
    CommandBuffer& buffer = list.streams[BufferKind::Graphics];
    if (samplesPerPixel == 0) {
        new (buffer) CmdSamplePattern;
    } else {
        new (buffer) CmdSamplePattern(PatternWith(PlacesOf(samplesPerPixel), Require(positions)));
    }
}

void RestoreSamplePositions(CommandList& list) {
    if (list.state.hasCustomSamplePositions) SetSamplePositions(list, 0, 0, nullptr);
}

}  // namespace BRIVO
