#include "shader/linked_key.h"

#include <optional>

#include "base/word_list.h"

namespace BRIVO {

using namespace siblings;

namespace {

// Returns nothing if there are no entries.
std::optional<u64> HashOptionEntryArrays(const PerStage<StageArrays>& arrays) {
    base::WordList words;
    for (const StageArrays& stage :
         {arrays.pixel, arrays.vertex, arrays.geometry, arrays.hull, arrays.domain})
        words.Add(stage.options.data, stage.options.count);
    return words.IsEmpty() ? std::nullopt : std::optional(words.Hash64());
}

u32 HashLinkedInputWord(const LinkedCompileInput& input) {
    const GraphicsCompileInputs& common = input.common;
    base::WordList words;
    for (u32 i = 0; i < ddi::MaxRenderTargets; ++i) words.Add(common.words2034[i]);
    for (const u8 channels : common.outputChannels) words.Add(channels);
    for (const u8 byte : common.targetBytes) words.Add(byte);
    words.Add(input.stencilReadMask);
    words.Add(input.stencilWriteMask);
    for (u32 i = 0; i < ddi::MaxRenderTargets; ++i) words.Add(input.blendClasses[i]);

    const ddi::ViewInstancing views = common.viewInstancing;
    words.Add(views.count);
    words.Add(views.flags);
    if ((views.flags & ddi::ViewInstancing::Masking) != 0) words.Add(views.locations, views.count);

    words.Add(input.forcedSampleCount);
    words.Add(input.sampleCount);
    words.Add(common.word2098);
    words.Add(common.flags);
    if (const std::optional<u64> options = HashOptionEntryArrays(common.arrays)) words.Add64(*options);
    return words.Hash32();
}

}  // namespace

u64 HashLinkedPipelineKey(const GraphicsCompileArgs& source, const LinkedCompileInput& input,
                          const CompileSettings& settings) {
    base::WordList words;
    const auto addCode = [&words](std::initializer_list<const StageSource*> shaders) {
        for (const StageSource* shader : shaders) {
            if (shader != nullptr && shader->HasCode()) words.Add64(shader->bytecodeHash);
        }
    };
    words.Add(sizeof(CompiledVsProgram) + sizeof(CompiledHsProgram) + sizeof(CompiledDsProgram) +
              sizeof(CompiledGsProgram) + sizeof(CompiledPsProgram));
    words.Add(settings.moduleStamps, std::size(settings.moduleStamps));
    addCode({source.vertex, source.hull, source.domain, source.geometry});
    const StreamOutput* declaration = source.geometry != nullptr ? source.geometry->streamOutput : nullptr;
    if (declaration != nullptr &&
        !(declaration->declarationEntries.empty() && declaration->bufferStrides.empty()))
        words.Add(HashStreamOutputDecl(*declaration));
    addCode({source.pixel, source.amplification, source.mesh});
    words.Add(HashLinkedInputWord(input));
    if (source.signature != nullptr) words.Add64(source.signatureHash);
    return words.Hash64();
}

u32 HashStreamOutputDecl(const StreamOutput& declaration) {
    base::WordList words;
    words.Add(static_cast<u32>(declaration.declarationEntries.size()));
    for (const ddi::StreamOutputEntry& entry : declaration.declarationEntries) {
        for (const u32 word : {entry.stream, entry.slot, entry.outputRegister, u32{entry.components}})
            words.Add(word);
    }
    words.Add(static_cast<u32>(declaration.bufferStrides.size()));
    words.Add(declaration.bufferStrides.data(), declaration.bufferStrides.size());
    words.Add(declaration.rasterizedStream);
    return words.Hash32();
}

}  // namespace BRIVO
