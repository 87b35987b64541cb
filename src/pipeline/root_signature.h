#pragma once

#include <span>
#include <vector>

#include "ddi/root_signature.h"
#include "shader/program.h"

namespace BRIVO {

struct Device;

// What shaders can access through their root arguments, and the memory layout of these arguments.
class RootSignature {
  public:
    // `Range` is the type of descriptor ranges, which depends on the version of the description.
    template <class Range>
    RootSignature(Device& device, const ddi::BasicRootSignatureDescription<Range>& description);

    // The place of one parameter's argument. Arguments of descriptor tables are stored as the compiler module
    // encodes them; for all others, `tableEncoding` is null.
    struct Argument {
        u32 offset;
        const siblings::LayoutSelector* tableEncoding;
    };
    std::span<const ddi::RootParameter> Parameters() const { return parameters_; }
    // `parameter` can also be one past the last: the compiler module may reserve another argument.
    const Argument& ArgumentOf(u32 parameter) const { return arguments_[parameter]; }
    // The parameter whose argument begins at `offset`, or null.
    const ddi::RootParameter* ParameterAt(u32 offset) const;
    // The size of all arguments together, rounded up to whole GPU registers.
    u32 ArgumentBytes() const { return static_cast<u32>(base::AlignUp(Layout().argumentBytes, 32)); }
    // The memory layout of the arguments, as the compiler module takes it. Empty without parameters.
    const siblings::SignatureProgram& Layout() const { return layout_.record; }

    // The place of the first static sampler, in the form that programs take. The others follow it in memory.
    // 0 if there are none.
    u32 FirstStaticSampler() const { return samplerValues_.empty() ? 0 : samplerValues_.front(); }

    // A hash of the parameters and static samplers. It is part of the keys of programs.
    u64 DescriptionHash() const { return descriptionHash_; }
    // `DescriptionHash` plus the description's flags, which that hash leaves out.
    u64 Identity() const { return descriptionHash_ + description_.flags; }
    // A hash of what shaders can access, regardless of which stages see a parameter.
    u64 SignatureHash() const;

  private:
    template <class Parameter>
    void CopyParameters(std::span<const Parameter> parameters);
    void PlaceSamplers(Device& device);
    void LayOut(const ShaderCompiler& compiler);

    const u64 descriptionHash_;
    // The description in its newest form. The compiler module may keep pointers to it.
    std::vector<ddi::RootParameter> parameters_;
    std::vector<ddi::DescriptorRange> ranges_;
    const std::vector<ddi::StaticSampler> staticSamplers_;
    ddi::RootSignatureDescription description_;

    std::vector<u32> samplerValues_;
    std::vector<Argument> arguments_;
    Program<siblings::SignatureProgram> layout_;
};

}  // namespace BRIVO
