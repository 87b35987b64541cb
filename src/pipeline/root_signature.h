#pragma once

#include <span>
#include <vector>

#include "ddi/root_signature.h"
#include "shader/program.h"

namespace BRIVO {

struct Device;

// What shaders find through their root arguments, and how the arguments lie in memory.
class RootSignature {
  public:
    // `Range` tells the version of the description.
    template <class Range>
    RootSignature(Device& device, const ddi::BasicRootSignatureDescription<Range>& description);

    // Where the argument of one parameter goes. Tables are encoded first; what is none has no encoding.
    struct Argument {
        u32 offset;
        const siblings::LayoutSelector* tableEncoding;
    };
    std::span<const ddi::RootParameter> Parameters() const { return parameters_; }
    // The compiler module may reserve one more argument, behind those of the parameters.
    const Argument& ArgumentOf(u32 parameter) const { return arguments_[parameter]; }
    // The parameter whose argument begins there, or null.
    const ddi::RootParameter* ParameterAt(u32 offset) const;
    // The size of all arguments together, rounded up to whole GPU registers.
    u32 ArgumentBytes() const { return static_cast<u32>(base::AlignUp(Layout().argumentBytes, 32)); }
    // How the arguments lie in memory, as the compiler module wants to be told. Empty without parameters.
    const siblings::SignatureProgram& Layout() const { return layout_.record; }

    // What programs count the places of static samplers from; 0 without any.
    u32 FirstStaticSampler() const { return samplerValues_.empty() ? 0 : samplerValues_.front(); }

    // A hash of all that shapes programs: a part of their keys.
    u64 DescriptionHash() const { return descriptionHash_; }
    // The same hash with the flags, which those keys leave out.
    u64 Identity() const { return descriptionHash_ + description_.flags; }
    // A hash of what shaders can see. Which stages see a parameter does not matter to it.
    u64 SignatureHash() const;

  private:
    template <class Parameter>
    void CopyParameters(std::span<const Parameter> parameters);
    void PlaceSamplers(Device& device);
    void LayOut(const ShaderCompiler& compiler);

    const u64 descriptionHash_;
    // The description in its newest form. The compiler module may hold on to it.
    std::vector<ddi::RootParameter> parameters_;
    std::vector<ddi::DescriptorRange> ranges_;
    const std::vector<ddi::StaticSampler> staticSamplers_;
    ddi::RootSignatureDescription description_;

    std::vector<u32> samplerValues_;
    std::vector<Argument> arguments_;
    Program<siblings::SignatureProgram> layout_;
};

}  // namespace BRIVO
