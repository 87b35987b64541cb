#pragma once

#include "pipeline/graphics_pipeline_state.h"
#include "sim/graphics_pipeline.h"
#include "tests/pipeline/pipeline_test.h"

namespace state_test {

using sim::GraphicsDescription;
using sim::ShaderTraits;
using Words = std::vector<u32>;

template <class Record>
Words WordsOf(const Record& record, std::size_t bytes = sizeof(Record)) {
    Words words(bytes / sizeof(u32));
    std::memcpy(words.data(), &record, bytes);
    return words;
}

inline const BRIVO::GraphicsPipelineState& DriverObject(const sim::PipelineState& pipeline) {
    return BRIVO::ObjectFromHandle<BRIVO::GraphicsPipelineState>(pipeline.Handle());
}

// The commands that the driver prepares for a pipeline state with this description.
inline BRIVO::PipelineBlocks BlocksOf(const sim::Device& device, const GraphicsDescription& description) {
    const sim::RootSignature signature(device, Signature);
    const sim::GraphicsPipeline pipeline(device, signature, description);
    return DriverObject(pipeline).blocks;
}

// A pipeline with every stage before the rasterizer.
inline GraphicsDescription AllStages() {
    return {.hull = ShaderTraits{3}, .domain = ShaderTraits{4}, .geometry = ShaderTraits{5}};
}

inline GraphicsDescription MeshStages() {
    return {.vertex = std::nullopt, .amplification = ShaderTraits{6}, .mesh = ShaderTraits{7}};
}

// Lets `change` modify the programs that one entry of the simulated compiler returns.
template <auto Entry, class Record>
void ChangePrograms(void (*change)(Record&)) {
    sim::Compiler().onProgram = [change](unsigned slot, void* record) {
        if (slot == sim::CompilerSlot<Entry>()) change(*static_cast<Record*>(record));
    };
}

}  // namespace state_test
