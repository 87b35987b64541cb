#include "pipeline/root_signature.h"

#include "base/word_list.h"
#include "core/adapter.h"
#include "core/device.h"
#include "descriptors/sampler.h"

namespace BRIVO {

namespace {

using ddi::RootParameter;

// Whether the parameter holds constants or a root view.
template <class Parameter>
bool NamesRegister(const Parameter& parameter) {
    return parameter.type >= Parameter::Constants && parameter.type <= Parameter::UnorderedAccessView;
}

// Whether the parameter has `use.extra`. In version 1.0 only constants have it.
template <class Parameter>
bool HasExtraWord(const Parameter& parameter) {
    return std::is_same_v<Parameter, RootParameter> || parameter.type == Parameter::Constants;
}

template <class Range>
u64 HashDescription(const ddi::BasicRootSignatureDescription<Range>& description) {
    using Parameter = ddi::BasicRootParameter<Range>;
    base::WordList words;
    for (const Parameter& parameter : std::span(description.parameters, description.parameterCount)) {
        words.Add(parameter.type);
        words.Add(parameter.visibility);
        if (NamesRegister(parameter)) {
            words.Add(parameter.use.shaderRegister);
            words.Add(parameter.use.registerSpace);
            if (HasExtraWord(parameter)) words.Add(parameter.use.extra);
        } else if (parameter.type == Parameter::DescriptorTable && parameter.table.rangeCount != 0) {
            words.Add(parameter.table.rangeCount);
            words.Add(parameter.table.ranges, parameter.table.rangeCount);
        }
    }
    words.Add(description.samplers, description.samplerCount);
    return words.IsEmpty() ? 0 : words.Hash64();
}

const ddi::DescriptorRange& InNewestForm(const ddi::DescriptorRange& range) {
    return range;
}
ddi::DescriptorRange InNewestForm(const ddi::DescriptorRangeV1& range) {
    const u32 dataFlag = range.type == ddi::DescriptorRangeType::Samplers ? 0 : ddi::DataIsVolatile;
    return {range.type,
            range.count,
            range.firstRegister,
            range.registerSpace,
            dataFlag | ddi::DescriptorsAreVolatile,
            range.tableOffset};
}

constexpr auto ViewEncoding = siblings::LayoutSelector::Views();
constexpr auto SamplerEncoding = siblings::LayoutSelector::Samplers();

const siblings::LayoutSelector* EncodingOf(const RootParameter& parameter) {
    if (parameter.type != RootParameter::DescriptorTable || parameter.table.rangeCount == 0) return nullptr;
    const u32 type = parameter.table.ranges->type;
    if (type > ddi::DescriptorRangeType::Samplers) return nullptr;
    return type == ddi::DescriptorRangeType::Samplers ? &SamplerEncoding : &ViewEncoding;
}

ddi::SamplerDescription DescriptionOf(const ddi::StaticSampler& sampler) {
    constexpr std::array<f32, 4> Colors[] = {{0, 0, 0, 0}, {0, 0, 0, 1}, {1, 1, 1, 1}};
    const u32 color = sampler.borderColor < std::size(Colors) ? sampler.borderColor : 0;
    return {.filter = sampler.filter,
            .addressU = sampler.addressU,
            .addressV = sampler.addressV,
            .addressW = sampler.addressW,
            .mipLodBias = sampler.mipLodBias,
            .maxAnisotropy = sampler.maxAnisotropy,
            .comparisonFunction = sampler.comparisonFunction,
            .borderColor = Colors[color],
            .minLod = sampler.minLod,
            .maxLod = sampler.maxLod};
}

}  // namespace

template <class Range>
RootSignature::RootSignature(Device& device, const ddi::BasicRootSignatureDescription<Range>& description)
    : descriptionHash_(HashDescription(description)),
      staticSamplers_(description.samplers, description.samplers + description.samplerCount) {
    CopyParameters(std::span(description.parameters, description.parameterCount));
    description_ = {static_cast<u32>(parameters_.size()), parameters_.data(),
                    static_cast<u32>(staticSamplers_.size()), staticSamplers_.data(), description.flags};
    PlaceSamplers(device);
    LayOut(device.adapter.compiler);
}
template RootSignature::RootSignature(Device&, const ddi::RootSignatureDescription&);
template RootSignature::RootSignature(Device&, const ddi::RootSignatureDescriptionV1&);

template <class Parameter>
void RootSignature::CopyParameters(std::span<const Parameter> parameters) {
    std::size_t rangeCount = 0;
    for (const Parameter& parameter : parameters) {
        if (parameter.type == Parameter::DescriptorTable) rangeCount += parameter.table.rangeCount;
    }
    ranges_.reserve(rangeCount);  // must not move later: the parameters point into it
    parameters_.reserve(parameters.size());
    for (const Parameter& parameter : parameters) {
        RootParameter copy{.type = parameter.type, .table = {}, .visibility = parameter.visibility};
        if (parameter.type != Parameter::DescriptorTable) {
            copy.use = {parameter.use.shaderRegister, parameter.use.registerSpace,
                        HasExtraWord(parameter) ? parameter.use.extra : ddi::DataIsVolatile};
        } else if (parameter.table.rangeCount != 0) {
            copy.table = {parameter.table.rangeCount, ranges_.data() + ranges_.size()};
            for (const auto& range : std::span(parameter.table.ranges, parameter.table.rangeCount))
                ranges_.push_back(InNewestForm(range));
        }
        parameters_.push_back(copy);
    }
}

// Programs expect the static samplers side by side in memory.
void RootSignature::PlaceSamplers(Device& device) {
    constexpr std::size_t Stride = 8;  // in words
    if (staticSamplers_.empty()) return;
    std::vector<u32> states(staticSamplers_.size() * Stride);
    for (std::size_t i = 0; i < staticSamplers_.size(); ++i) {
        SamplerDescriptor state;
        EncodeSamplerState(device, DescriptionOf(staticSamplers_[i]), &state);
        std::ranges::copy(state.dwords, &states[i * Stride]);
    }
    const u32 first = device.borderColors.GetStaticSamplersAddress(states);
    for (std::size_t i = 0; i < states.size(); i += Stride) {
        const u32 place = first + static_cast<u32>(i * sizeof(u32));
        samplerValues_.push_back(
            device.adapter.compiler.CallCompilerEntry<&ShaderCompilerEntryTable::QueryRootLayoutOffset>(
                place, &SamplerEncoding));
    }
}

void RootSignature::LayOut(const ShaderCompiler& compiler) {
    if (parameters_.empty()) return;
    const u32* samplerValues = samplerValues_.empty() ? nullptr : samplerValues_.data();
    const siblings::SignatureRequest request{&description_, samplerValues, true};
    layout_ = Compile<&ShaderCompilerEntryTable::CreateSignatureProgram>(compiler, &request);

    arguments_.reserve(parameters_.size());
    const u8* offsets = layout_.record.parameterOffsets;
    for (const RootParameter& parameter : parameters_) {
        const u64 offset = offsets != nullptr ? base::Load<u64>(offsets, arguments_.size() * sizeof(u64)) : 0;
        arguments_.push_back({static_cast<u32>(offset), EncodingOf(parameter)});
    }
    if (offsets != nullptr && layout_.record.hasExtraOffset != 0)
        arguments_.push_back(
            {static_cast<u32>(base::Load<u64>(offsets, arguments_.size() * sizeof(u64))), nullptr});
}

const RootParameter* RootSignature::ParameterAt(u32 offset) const {
    for (std::size_t i = 0; i < parameters_.size(); ++i) {
        if (arguments_[i].offset == offset) return &parameters_[i];
    }
    return nullptr;
}

u64 RootSignature::SignatureHash() const {
    HashChain hash;
    for (const RootParameter& parameter : parameters_) {
        if (parameter.type == RootParameter::DescriptorTable) {
            for (ddi::DescriptorRange range : std::span(parameter.table.ranges, parameter.table.rangeCount)) {
                range.flags = 0;
                hash.HashBytes(&range, sizeof range);
            }
        } else if (NamesRegister(parameter)) {
            hash.Mix(parameter.use.shaderRegister);
            hash.Mix(parameter.use.registerSpace);
            hash.Mix(parameter.type == RootParameter::Constants ? parameter.use.extra : 0);
        }
    }
    hash.HashBytes(staticSamplers_.data(), staticSamplers_.size() * sizeof(ddi::StaticSampler));
    hash.Mix(description_.flags);
    return hash.Value();
}

}  // namespace BRIVO
