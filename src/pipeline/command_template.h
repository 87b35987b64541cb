#pragma once

#include <map>
#include <span>
#include <vector>

#include "ddi/indirect.h"
#include "pipeline/patch_inputs.h"

namespace BRIVO {

struct Device;
class RootSignature;

// The arguments of a command signature, while it is being created.
struct ArgumentLayout {
    std::span<const ddi::IndirectArgument> arguments;
    u32 byteStride;
    const RootSignature* rootSignature;  // or null

    bool Has(u32 type) const;
    bool HasRootDescriptor() const;
    bool HasRootArguments() const;
};

// The commands that one argument record becomes, and where its values go.
struct CommandTemplate {
    std::vector<u32> commands;  // the bits that are patched are 0
    std::vector<PatchEntry> commandPatches;
    std::vector<PatchEntry> rootPatches;
    std::vector<u32> header;  // a DispatchPatchHeader or a DrawPatchHeader
    // Maps a root descriptor's offset among the root arguments to the index of the first of its two patches.
    std::map<u32, u32> rootDescriptorIndex;

    u32 Bytes() const { return static_cast<u32>(commands.size() * sizeof(u32)); }
};

// Throws E_INVALIDARG if the root signature has no place for an argument.
// `swapsGroupCounts` is that of the pipeline states that the commands are for.
CommandTemplate BuildDispatchTemplate(const Device& device, const ArgumentLayout& layout,
                                      bool swapsGroupCounts);
// Throws E_INVALIDARG if the root signature has no place for an argument, or if there are too many vertex
// buffers. `stages` are those that get the changed root arguments.
CommandTemplate BuildDrawTemplate(const Device& device, const ArgumentLayout& layout,
                                  std::span<const Stage> stages);

}  // namespace BRIVO
