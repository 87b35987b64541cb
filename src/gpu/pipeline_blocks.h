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
    StageData,  // the four commands go together
    Clip,
    Raster,
    TriangleSetup,
    Multisample,
    SamplePattern,
    SampleMask,
    PixelBlend,
    // These are only compared: a command list has its own ways to write them.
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
    union {  // those behind the last one hold anything
        CmdVertexFetchInstancing commands[MostVertexElements];
    };
};

// The depth-stencil command but for the reference, and what is known of its stencil writes.
struct PreparedDepthStencil {
    CmdDepthStencil command;
    u32 stencilWritesRef0 = 0;    // the buffer can change while the reference is 0
    u32 stencilWritesRef255 = 0;  // or 255
    u32 shaderGivesReference = 0;

    // The command for this reference. It writes no stencil where that could not change the buffer.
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

// What comes from the state objects of a graphics pipeline state, fitted to its programs.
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

// All commands of a graphics pipeline state, complete and with every workaround of the GPU in them.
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
    std::array<CmdStageData, 4> stageData;  // of the stages in front of the rasterizer
    std::vector<u32>
        streamOutDeclarations;  // a `CmdStreamOutDecls` with its rows; empty without stream output
};

// What has to be written to get from `previous` to `next`.
BlockSet CompareBlocks(const PipelineBlocks& next, const PipelineBlocks& previous);

// The blocks that are one plain copy each, in their order. The two calls in between stand for those that are
// not.
template <class Visit, class BeforeGeometry, class BehindStreamOut>
[[gnu::always_inline]] inline void ForEachPlainBlock(Visit visit, BeforeGeometry beforeGeometry,
                                                     BehindStreamOut behindStreamOut) {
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
    behindStreamOut();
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

void EncodeBlocksOfAnySort(CommandBuffer& buffer, const PipelineBlocks& next, BlockSet set,
                           const PipelineBlocks* previous);

// Writes the blocks of `set` up to the pixel-blend command. Instancing commands that `previous` has too are
// left out; it is null where the GPU's state is not known.
// Mostly only the usual blocks differ, and there is room for all of them: then the buffer is asked once.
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
        return EncodeBlocksOfAnySort(buffer, next, set, previous);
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

// What differed from the pipeline states that were last bound in front of one. Any number of threads use it
// without a lock; it forgets instead of growing.
class TransitionCache {
  public:
    // `compare` is called when the answer for the predecessor with this serial is not there.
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
    mutable u64 slots_[16]{};  // no serial is 0
};

}  // namespace BRIVO
