#include "base/table.h"
#include "pipeline/fixed_states.h"
#include "shader/blend_analysis.h"

namespace BRIVO {

using ddi::ColorChannel;

namespace {

// The GPU's codes for blend factors and operations, indexed by the runtime's numbers for them.
constexpr u8 Factors[] = {0x11, 0x11, 0x01, 0x02, 0x12, 0x03, 0x13, 0x04, 0x14, 0x05, 0x15,
                          0x06, 0x11, 0x11, 0x07, 0x17, 0x09, 0x19, 0x0A, 0x1A, 0x08, 0x18};
constexpr u8 Operations[] = {0, 0, 1, 2, 3, 4};
constexpr u8 LogicOperations[] = {0x0, 0xF, 0xC, 0x3, 0xA, 0x5, 0x8, 0x7,
                                  0xE, 0x1, 0x6, 0x9, 0x4, 0x2, 0xD, 0xB};

// Direct3D ignores the factors for a minimum or maximum, but the GPU does not, so they are set to one.
u32 ColorFactor(u32 factor, u32 operation) {
    const bool hasFactors =
        operation != ddi::BlendOperation::Minimum && operation != ddi::BlendOperation::Maximum;
    return base::Translate(Factors, hasFactors ? factor : ddi::Blend::One);
}

u32 AlphaFactor(u32 factor, u32 operation) {
    if (factor == ddi::Blend::BlendFactor) factor = ddi::Blend::AlphaFactor;
    if (factor == ddi::Blend::InverseBlendFactor) factor = ddi::Blend::InverseAlphaFactor;
    return ColorFactor(factor, operation);
}

TargetBlend EncodeTarget(const ddi::TargetBlendDescription& target) {
    TargetBlend entry{};
    entry.Put(TargetBlend::Blends, target.blendEnable);
    entry.Put(TargetBlend::Source, ColorFactor(target.source, target.operation));
    entry.Put(TargetBlend::Destination, ColorFactor(target.destination, target.operation));
    entry.Put(TargetBlend::Operation, base::Translate(Operations, target.operation));
    entry.Put(TargetBlend::SourceAlpha, AlphaFactor(target.sourceAlpha, target.alphaOperation));
    entry.Put(TargetBlend::DestinationAlpha, AlphaFactor(target.destinationAlpha, target.alphaOperation));
    entry.Put(TargetBlend::AlphaOperation, base::Translate(Operations, target.alphaOperation));
    entry.Put(TargetBlend::KeepsRed, (target.writeMask & ColorChannel::Red) == 0);
    entry.Put(TargetBlend::KeepsGreen, (target.writeMask & ColorChannel::Green) == 0);
    entry.Put(TargetBlend::KeepsBlue, (target.writeMask & ColorChannel::Blue) == 0);
    entry.Put(TargetBlend::KeepsAlpha, (target.writeMask & ColorChannel::Alpha) == 0);
    entry.Put(TargetBlend::ClampsBefore, target.blendEnable);
    entry.Put(TargetBlend::ClampsAfter, target.blendEnable);
    entry.Put(TargetBlend::ClampRange, TargetBlend::RangeOfFormat);
    entry.Put(TargetBlend::HasLogicOperation, target.logicOpEnable);
    entry.Put(TargetBlend::LogicOperation, base::Translate(LogicOperations, target.logicOperation));
    return entry;
}

ddi::BlendDescription WithoutNoOpBlending(ddi::BlendDescription description) {
    for (auto& target :
         std::span(description.targets, description.independentBlend != 0 ? ddi::MaxRenderTargets : 1)) {
        if (BlendsToSource(target, target.writeMask)) target.blendEnable = 0;
    }
    return description;
}

}  // namespace

PreparedBlend EncodeBlendState(const ddi::BlendDescription& description) {
    BlendStateBlock table{};
    table.common.Put(BlendStateBlock::Common::AlphaToCoverage, description.alphaToCoverage);
    table.common.Put(BlendStateBlock::Common::HasOwnAlphaFactors, true);
    bool writesTarget = false;
    for (u32 i = 0; i < ddi::MaxRenderTargets; ++i) {
        table.targets[i] = EncodeTarget(description.Of(i));
        writesTarget |= description.Of(i).writeMask != 0;
    }

    const TargetBlend& first = table.targets[0];
    CmdPixelBlend command;
    command.Set(CmdPixelBlend::AlphaToCoverage, description.alphaToCoverage);
    command.Set(CmdPixelBlend::WritesTarget, writesTarget);
    command.Set(CmdPixelBlend::Blends, first.Get(TargetBlend::Blends));
    command.Set(CmdPixelBlend::Source, first.Get(TargetBlend::Source));
    command.Set(CmdPixelBlend::Destination, first.Get(TargetBlend::Destination));
    command.Set(CmdPixelBlend::SourceAlpha, first.Get(TargetBlend::SourceAlpha));
    command.Set(CmdPixelBlend::DestinationAlpha, first.Get(TargetBlend::DestinationAlpha));
    return {table, command};
}

BlendState::BlendState(const Description& given)
    : description(WithoutNoOpBlending(given)), prepared(EncodeBlendState(description)) {}

}  // namespace BRIVO
