#pragma once

#include <atomic>
#include <vector>

#include "gpu/command_buffer.h"
#include "gpu/commands/pipeline.h"

namespace BRIVO {

// What can differ between two graphics pipeline states, in the order in which it is written.
enum class Block : u32 {
    Instancing,
    VertexFetch,
    VertexShader,
    SystemValues,
    Packing,
    Statistics,
    HullShader,
    Tessellator,
    DomainShader,
    GeometryShader,
    StreamOut,
    StreamOutDeclarations,
    PixelShader,
    PixelWindow,
    PixelShaderExtra,
    AttributeSetup,
    AttributeSwizzle,
    StageData,  // one command for each of four stages, always written together
    Clip,
    Raster,
    TriangleSetup,
    Multisample,
    SamplePattern,
    SampleMask,
    PixelBlend,
    // These are only compared here: command lists write them in their own way.
    VertexElements,
    BlendTable,
    DepthStencil,
    Count
};

struct BlockSet {
    u32 bits = 0;

    static constexpr BlockSet Of(auto... blocks) { return {((1u << static_cast<u32>(blocks)) | ...)}; }
    static constexpr BlockSet All() { return {(1u << static_cast<u32>(Block::Count)) - 1}; }
    constexpr bool Has(Block block) const { return (bits >> static_cast<u32>(block) & 1) != 0; }
    constexpr bool HasAny(auto... blocks) const { return (bits & Of(blocks...).bits) != 0; }
    constexpr void Add(Block block) { bits |= 1u << static_cast<u32>(block); }
    constexpr void Remove(Block block) { bits &= ~(1u << static_cast<u32>(block)); }
    bool operator==(const BlockSet&) const = default;
};

struct InstancingCommands {
    InstancingCommands() { std::construct_at(commands); }

    u32 count = 1;
    union {  // only the first `count` are defined
        CmdVertexFetchInstancing commands[MaxVertexElements];
    };
};

// The depth-stencil command without the reference value, and when its stencil writes can change the buffer.
struct PreparedDepthStencil {
    CmdDepthStencil command;
    u32 stencilWritesRef0 = 0;    // not 0 if stencil writes can change the buffer while the reference is 0
    u32 stencilWritesRef255 = 0;  // the same while the reference is 255
    u32 shaderGivesReference = 0;

    // The command for this reference. It writes no stencil if that cannot change the buffer.
    CmdDepthStencil With(u8 reference) const {
        CmdDepthStencil copy = command;
        copy.Put(CmdDepthStencil::FrontReference, reference);
        copy.Put(CmdDepthStencil::BackReference, reference);
        const bool changesNothing =
            (reference == 0 && stencilWritesRef0 == 0) || (reference == 255 && stencilWritesRef255 == 0);
        if (changesNothing && shaderGivesReference == 0) copy.Set(CmdDepthStencil::WritesStencil, 0);
        return copy;
    }
};

// The commands that come from the state objects of a graphics pipeline state, adapted to its shaders.
struct FixedFunctionBlocks {
    CmdVertexFetch vertexFetch;
    CmdClip clip;
    CmdRaster raster;
    CmdTriangleSetup triangleSetup;
    CmdMultisample multisample;
    CmdSamplePattern samplePattern;
    CmdSampleMask sampleMask;
    CmdPixelBlend pixelBlend;
    PreparedDepthStencil depthStencil;
    BlendStateBlock blendTable{};
    CmdVertexElements vertexElements;
    InstancingCommands instancing;
};

// All commands of a graphics pipeline state, complete and with all workarounds for the GPU.
struct PipelineBlocks : FixedFunctionBlocks {
    CmdVertexShader vertexShader;
    CmdVertexFetchSystemValues systemValues;
    CmdVertexFetchPacking packing;
    CmdVertexFetchStatistics statistics;
    CmdHullShader hullShader;
    CmdTessellator tessellator;
    CmdDomainShader domainShader;
    CmdGeometryShader geometryShader;
    bool flushesBeforeGeometryShader = false;
    CmdStreamOut streamOut;
    CmdPixelShader pixelShader;
    CmdPixelWindow pixelWindow;
    CmdPixelShaderExtra pixelShaderExtra;
    CmdAttributeSetup attributeSetup;
    CmdAttributeSwizzle attributeSwizzle;
    std::array<CmdStageData, 4> stageData;   // of the stages before the rasterizer
    std::vector<u32> streamOutDeclarations;  // `CmdStreamOutDecls` with its rows; empty without stream output
};

// Returns the blocks that must be written to change from `previous` to `next`.
BlockSet CompareBlocks(const PipelineBlocks& next, const PipelineBlocks& previous);

// Visits the blocks that are written as plain copies, in their order. Calls `beforeGeometry` and
// `afterStreamOut` at the two places where other commands may have to be written in between.
template <class Visit, class BeforeGeometry, class AfterStreamOut>
[[gnu::always_inline]] inline void ForEachPlainBlock(Visit visit, BeforeGeometry beforeGeometry,
                                                     AfterStreamOut afterStreamOut) {
    using B = PipelineBlocks;
    visit(Block::VertexFetch, &B::vertexFetch);
    visit(Block::VertexShader, &B::vertexShader);
    visit(Block::SystemValues, &B::systemValues);
    visit(Block::Packing, &B::packing);
    visit(Block::Statistics, &B::statistics);
    visit(Block::HullShader, &B::hullShader);
    visit(Block::Tessellator, &B::tessellator);
    visit(Block::DomainShader, &B::domainShader);
    beforeGeometry();
    visit(Block::GeometryShader, &B::geometryShader);
    visit(Block::StreamOut, &B::streamOut);
    afterStreamOut();
    visit(Block::PixelShader, &B::pixelShader);
    visit(Block::PixelWindow, &B::pixelWindow);
    visit(Block::PixelShaderExtra, &B::pixelShaderExtra);
    visit(Block::AttributeSetup, &B::attributeSetup);
    visit(Block::AttributeSwizzle, &B::attributeSwizzle);
    visit(Block::StageData, &B::stageData);
    visit(Block::Clip, &B::clip);
    visit(Block::Raster, &B::raster);
    visit(Block::TriangleSetup, &B::triangleSetup);
    visit(Block::Multisample, &B::multisample);
    visit(Block::SamplePattern, &B::samplePattern);
    visit(Block::SampleMask, &B::sampleMask);
    visit(Block::PixelBlend, &B::pixelBlend);
}

// The slow path of EncodeTransitionBlocks.
void EncodeAnyBlocks(CommandBuffer& buffer, const PipelineBlocks& next, BlockSet set,
                     const PipelineBlocks* previous);

// Writes the blocks of `set` up to the pixel-blend command. Instancing commands that `previous` has too are
// left out; `previous` is null if the GPU's state is unknown. If only the usual blocks differ, one test for
// room is enough.
[[gnu::always_inline]] inline void EncodeTransitionBlocks(CommandBuffer& buffer, const PipelineBlocks& next,
                                                          BlockSet set, const PipelineBlocks* previous) {
    using enum Block;
    constexpr BlockSet Usual =
        BlockSet::Of(VertexShader, Packing, PixelShader, PixelWindow, PixelShaderExtra, AttributeSetup,
                     StageData, Raster, PixelBlend, VertexElements, BlendTable, DepthStencil);
    std::size_t usualBytes = 0;  // the compiler makes a constant of it
    const auto count = [&](Block block, auto member) __attribute__((always_inline)) {
        if (Usual.Has(block)) usualBytes += sizeof(next.*member);
    };
    ForEachPlainBlock(count, [] {}, [] {});
    if ((set.bits & ~Usual.bits) != 0 || !buffer.HasRoom(usualBytes)) [[unlikely]]
        return EncodeAnyBlocks(buffer, next, set, previous);
    u8* const start = buffer.Next();
    u8* end = start;
    const auto copy = [&](Block block, auto member) __attribute__((always_inline)) {
        if (!Usual.Has(block) || !set.Has(block)) return;
        std::memcpy(end, &(next.*member), sizeof(next.*member));
        end += sizeof(next.*member);
    };
    ForEachPlainBlock(copy, [] {}, [] {});
    buffer.Advance(end - start);
}

// Remembers in which blocks a pipeline state differs from the states that were bound before it. Any number of
// threads can use it without a lock. It never grows: new entries replace old ones.
class TransitionCache {
  public:
    // `serial` is that of the previous pipeline state. Calls `compare` if the result is not in the cache.
    template <class Compare>
    BlockSet Find(u64 serial, Compare&& compare) const {
        const std::atomic_ref slot(slots_[serial % std::size(slots_)]);
        const u64 entry = slot.load(std::memory_order_relaxed);
        if (entry >> SetBits == serial) [[likely]]
            return {static_cast<u32>(entry) & BlockSet::All().bits};
        const BlockSet set = compare();
        if (serial >> (64 - SetBits) == 0)
            slot.store(serial << SetBits | set.bits, std::memory_order_relaxed);
        return set;
    }

  private:
    static constexpr u32 SetBits = static_cast<u32>(Block::Count);
    mutable u64 slots_[16]{};  // 0: empty, because serials start at 1
};

}  // namespace BRIVO
