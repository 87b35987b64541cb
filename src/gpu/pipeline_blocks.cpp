#include "gpu/pipeline_blocks.h"

#include "gpu/commands/streamer.h"

namespace BRIVO {

namespace {

template <class T>
bool AreEqual(const T& a, const T& b, std::size_t size = sizeof(T)) {
    static_assert(std::has_unique_object_representations_v<T>);
    return std::memcmp(&a, &b, size) == 0;
}

// Whether the GPU has this instancing command already.
bool IsInForce(const InstancingCommands& next, u32 index, const PipelineBlocks* previous) {
    return previous != nullptr && index < previous->instancing.count &&
           AreEqual(next.commands[index], previous->instancing.commands[index]);
}

}  // namespace

BlockSet CompareBlocks(const PipelineBlocks& next, const PipelineBlocks& previous) {
    BlockSet set;
    const auto compare = [&](Block block, auto member) {
        if (!AreEqual(next.*member, previous.*member)) set.Add(block);
    };
    ForEachPlainBlock(compare, [] {}, [] {});
    compare(Block::BlendTable, &PipelineBlocks::blendTable);
    compare(Block::DepthStencil, &PipelineBlocks::depthStencil);
    if (!AreEqual(next.vertexElements, previous.vertexElements, next.vertexElements.Size()))
        set.Add(Block::VertexElements);
    for (u32 i = 0; i < next.instancing.count; ++i) {
        if (!IsInForce(next.instancing, i, &previous)) set.Add(Block::Instancing);
    }
    if (!next.streamOutDeclarations.empty() && next.streamOutDeclarations != previous.streamOutDeclarations)
        set.Add(Block::StreamOutDeclarations);
    return set;
}

void EncodeAnyBlocks(CommandBuffer& buffer, const PipelineBlocks& next, BlockSet set,
                     const PipelineBlocks* previous) {
    if (set.Has(Block::Instancing)) {
        for (u32 i = 0; i < next.instancing.count; ++i) {
            if (!IsInForce(next.instancing, i, previous)) new (buffer) auto(next.instancing.commands[i]);
        }
    }
    const auto copy = [&](Block block, auto member) {
        if (set.Has(block)) new (buffer) auto(next.*member);
    };
    const auto flush = [&] {
        if (set.Has(Block::GeometryShader) && next.flushesBeforeGeometryShader)
            new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
    };
    const auto declare = [&] {
        const std::vector<u32>& declarations = next.streamOutDeclarations;
        if (set.Has(Block::StreamOutDeclarations) && !declarations.empty())
            buffer.Write(declarations.data(), declarations.size() * sizeof(u32));
    };
    ForEachPlainBlock(copy, flush, declare);
}

}  // namespace BRIVO
