#include "shader/blend_analysis.h"

#include <optional>

namespace BRIVO {

using ddi::Blend;
using ddi::BlendOperation;
using ddi::ColorChannel;
using ddi::TargetBlendDescription;

namespace {

bool IsSecondColor(u32 factor) {
    return factor == Blend::SecondSourceColor || factor == Blend::InverseSecondSourceColor;
}
bool IsSecondAlpha(u32 factor) {
    return factor == Blend::SecondSourceAlpha || factor == Blend::InverseSecondSourceAlpha;
}
bool IsSecondSource(u32 factor) {
    return IsSecondColor(factor) || IsSecondAlpha(factor);
}
bool IsSourceAlpha(u32 factor) {
    return factor == Blend::SourceAlpha || factor == Blend::InverseSourceAlpha ||
           factor == Blend::SourceAlphaSaturate;
}

using FactorTest = bool(u32 factor);
bool AnyColorFactor(const TargetBlendDescription& target, FactorTest* test) {
    return test(target.source) || test(target.destination);
}
bool AnyAlphaFactor(const TargetBlendDescription& target, FactorTest* test) {
    return test(target.sourceAlpha) || test(target.destinationAlpha);
}
bool AnyFactor(const TargetBlendDescription& target, FactorTest* test) {
    return AnyColorFactor(target, test) || AnyAlphaFactor(target, test);
}

u8 WrittenChannels(const TargetBlendDescription& target, ddi::Format format) {
    return FormatChannelMask(format) & target.writeMask;
}

// Does the work of `RemoveNoOpBlending` if all targets share one description. If blending changes nothing for
// only some of them, each target gets a description of its own.
bool RemoveSharedNoOpBlending(ddi::BlendDescription& blend, RenderTargets targets) {
    const TargetBlendDescription shared = blend.targets[0];
    if (shared.blendEnable == 0) return false;
    u32 passing = 0;
    for (u32 i = 0; i < targets.count; ++i) {
        u8 parts = FormatChannelMask(targets.formats[i]);
        if ((parts & ColorChannel::Colors) != 0) parts |= ColorChannel::Colors;
        if (BlendsToSource(shared, parts & shared.writeMask)) passing |= 1u << i;
    }
    if (passing == (1u << targets.count) - 1) {
        blend.targets[0].blendEnable = 0;
        return true;
    }
    if (passing == 0) return false;
    blend.independentBlend = 1;
    for (u32 i = 0; i < targets.count; ++i) {
        blend.targets[i] = shared;
        if ((passing >> i & 1) != 0) blend.targets[i].blendEnable = 0;
    }
    return true;
}

// Evaluates a blend equation with small integers in place of the shader's output and the target's content.
class BlendTrial {
  public:
    BlendTrial(const TargetBlendDescription& target, bool keepsAlpha)
        : target_(target), keepsAlpha_(keepsAlpha) {}

    bool BlendKeepsDestination(int color, int alpha) const {
        const Terms terms = TermsFor(color, alpha);
        const auto gives = [](Term source, Term destination, int value) {
            return (source == 0 && destination == value) || (source == value && destination == 0);
        };
        return gives(terms.source, terms.destination, TargetColor) &&
               (keepsAlpha_ || gives(terms.sourceAlpha, terms.destinationAlpha, TargetAlpha));
    }
    bool BlendPassesSource(int alpha) const {
        const Terms terms = TermsFor(AnyColor, alpha);
        return terms.source == AnyColor && terms.destination == 0 && terms.sourceAlpha == alpha &&
               terms.destinationAlpha == 0;
    }

    // Stand for arbitrary values.
    static constexpr int AnyColor = 2, TargetColor = 3, AnyAlpha = 4, TargetAlpha = 5;

  private:
    using Term = std::optional<int>;  // empty for a factor that the trial has no value for
    struct Terms {
        Term source, destination, sourceAlpha, destinationAlpha;
    };

    Terms TermsFor(int color, int alpha) const {
        const int factors[] = {0,         1,           color,           1 - color,   alpha,
                               1 - alpha, TargetAlpha, 1 - TargetAlpha, TargetColor, 1 - TargetColor};
        const auto term = [&](int value, u32 factor) -> Term {
            if (factor < Blend::Zero || factor > Blend::InverseDestinationColor) return std::nullopt;
            return value * factors[factor - Blend::Zero];
        };
        return {term(color, target_.source), term(TargetColor, target_.destination),
                term(alpha, target_.sourceAlpha), term(TargetAlpha, target_.destinationAlpha)};
    }

    const TargetBlendDescription& target_;
    const bool keepsAlpha_;
};

// The compiler module's numbers for kinds of blending. In their names, the words before `Keeps` say which
// shader outputs leave the target unchanged, and those before `Passes` which outputs replace it as if
// blending were off.
enum BlendClass : u32 {
    Unknown,
    AlphaZeroKeepsOnePasses,
    AlphaOneKeepsZeroPasses,
    AlphaZeroKeeps,
    AlphaOnePasses,
    BlackKeepsAlphaIsRead,
    WhiteKeeps,
    AllZeroKeeps,
    AllOneKeeps,
    AlphaZeroOrBlackKeeps,
    OpaqueBlackKeeps,
    BlackKeeps,
};

BlendClass ClassifyBlend(const TargetBlendDescription& target, bool keepsAlpha) {
    const BlendTrial trial(target, keepsAlpha);
    const bool alphaZeroKeeps = trial.BlendKeepsDestination(BlendTrial::AnyColor, 0);
    const bool blackKeeps = trial.BlendKeepsDestination(0, BlendTrial::AnyAlpha);
    if (alphaZeroKeeps && trial.BlendPassesSource(1)) return AlphaZeroKeepsOnePasses;
    if (trial.BlendKeepsDestination(BlendTrial::AnyColor, 1) && trial.BlendPassesSource(0))
        return AlphaOneKeepsZeroPasses;
    if (alphaZeroKeeps) return blackKeeps ? AlphaZeroOrBlackKeeps : AlphaZeroKeeps;
    if (blackKeeps) return AnyFactor(target, IsSourceAlpha) ? BlackKeepsAlphaIsRead : BlackKeeps;
    if (trial.BlendKeepsDestination(1, BlendTrial::AnyAlpha)) return WhiteKeeps;
    if (trial.BlendKeepsDestination(0, 0)) return AllZeroKeeps;
    if (trial.BlendKeepsDestination(1, 1)) return AllOneKeeps;
    if (trial.BlendKeepsDestination(0, 1)) return OpaqueBlackKeeps;
    return trial.BlendPassesSource(1) ? AlphaOnePasses : Unknown;
}

}  // namespace

u8 FormatChannelMask(ddi::Format format) {
    using enum ddi::Format;
    const auto isIn = [format](ddi::Format first, ddi::Format last) {
        return format >= first && format <= last;
    };
    if (isIn(R32G32_FLOAT, R32G32_SINT) || isIn(R16G16_FLOAT, R16G16_SINT) || isIn(R8G8_UNORM, R8G8_SINT))
        return ColorChannel::Red | ColorChannel::Green;
    if (isIn(R32_FLOAT, R32_SINT) || format == R16_FLOAT || isIn(R16_UNORM, R16_SINT) ||
        isIn(R8_UNORM, R8_SINT))
        return ColorChannel::Red;
    if (format == R11G11B10_FLOAT || format == B5G6R5_UNORM) return ColorChannel::Colors;
    return format == A8_UNORM ? ColorChannel::Alpha : ColorChannel::All;
}

bool BlendsToSource(const TargetBlendDescription& target, u8 channels) {
    const auto passes = [](u32 source, u32 destination, u32 operation) {
        return source == Blend::One && destination == Blend::Zero && operation == BlendOperation::Add;
    };
    return ((channels & ColorChannel::Alpha) == 0 ||
            passes(target.sourceAlpha, target.destinationAlpha, target.alphaOperation)) &&
           ((channels & ColorChannel::Colors) == 0 ||
            passes(target.source, target.destination, target.operation));
}

bool UsesSecondSource(const TargetBlendDescription& target) {
    return target.blendEnable != 0 && AnyFactor(target, IsSecondSource);
}

bool RemoveNoOpBlending(ddi::BlendDescription& blend, RenderTargets targets) {
    if (blend.independentBlend == 0 && targets.count != 1) return RemoveSharedNoOpBlending(blend, targets);
    bool isChanged = false;
    for (u32 i = 0; i < targets.count; ++i) {
        TargetBlendDescription& target = blend.targets[i];
        if (target.blendEnable == 0 || !BlendsToSource(target, WrittenChannels(target, targets.formats[i])))
            continue;
        target.blendEnable = 0;
        isChanged = true;
    }
    return isChanged;
}

std::array<u8, ddi::MaxRenderTargets> ComputeOutputChannelMasks(const ddi::BlendDescription& blend,
                                                                RenderTargets targets) {
    std::array<u8, ddi::MaxRenderTargets> masks{};
    for (u32 i = 0; i < targets.count; ++i) {
        const TargetBlendDescription& target = blend.Of(i);
        masks[i] = WrittenChannels(target, targets.formats[i]);
        if (blend.alphaToCoverage != 0 || (target.blendEnable != 0 && AnyColorFactor(target, IsSourceAlpha)))
            masks[i] |= ColorChannel::Alpha;
    }
    if (blend.alphaToCoverage != 0) masks[0] |= ColorChannel::Alpha;  // even if there is no render target

    const TargetBlendDescription& first = blend.targets[0];
    if (!UsesSecondSource(first)) return masks;
    const u8 colors = masks[0] & ColorChannel::Colors;
    if (AnyColorFactor(first, IsSecondColor)) masks[1] |= colors;
    if ((colors != 0 && AnyColorFactor(first, IsSecondAlpha)) ||
        ((masks[0] & ColorChannel::Alpha) != 0 && AnyAlphaFactor(first, IsSecondSource))) {
        masks[1] |= ColorChannel::Alpha;
    }
    return masks;
}

std::array<u32, ddi::MaxRenderTargets> ComputeBlendClasses(const ddi::BlendDescription& blend,
                                                           RenderTargets targets) {
    std::array<u32, ddi::MaxRenderTargets> classes{};
    bool readsSecondAlpha = false;
    for (u32 i = 0; i < ddi::MaxRenderTargets; ++i) {
        const TargetBlendDescription& target = blend.Of(i);
        if (target.blendEnable == 0 || target.operation != BlendOperation::Add ||
            target.alphaOperation != BlendOperation::Add) {
            continue;
        }
        const bool keepsAlpha = (WrittenChannels(target, targets.formats[i]) & ColorChannel::Alpha) == 0 ||
                                (target.sourceAlpha == Blend::Zero && target.destinationAlpha == Blend::One);
        readsSecondAlpha |= AnyFactor(target, IsSecondAlpha);
        classes[i] = ClassifyBlend(target, keepsAlpha);
    }
    if (readsSecondAlpha && classes[1] == BlackKeeps) classes[1] = BlackKeepsAlphaIsRead;
    return classes;
}

}  // namespace BRIVO
