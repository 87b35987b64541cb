#include "blt/depth_hiz.h"

#include "blt/layout_surface.h"
#include "core/adapter.h"
#include "core/device.h"
#include "descriptors/target_views.h"
#include "gpu/commands/hierarchical_depth.h"
#include "gpu/sample_count.h"
#include "gpu/surface_formats.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

using Depth = CmdDepthBuffer;
using Flush = CmdPipeFlush;
using Operation = CmdHierDepthOperation;
using State = SurfaceStateDescriptor;

constexpr u32 BlockWidth = 8;  // in pixels

struct NoPixelShader {
    CmdPixelWindow window = PixelWindowTemplate;
    CmdPixelShader shader = PixelShaderTemplate::Of(0);
};

Operation OperationOn(const Area& area, u32 sampleCount) {
    Operation operation;
    operation.Put(Operation::Samples, SampleCountCode(sampleCount));
    operation.Put(Operation::Left, area.left);
    operation.Put(Operation::Top, area.top);
    operation.Put(Operation::Right, area.right);
    operation.Put(Operation::Bottom, area.bottom);
    operation.Put(Operation::SampleMask, (1u << sampleCount) - 1);
    return operation;
}

// Returns the flush that must follow each operation.
Flush FlushWithWrite(const Device& device) {
    return {.flags = Flush::GlobalAddress | Flush::WriteData, .address = device.PostSyncAddress()};
}

CmdMultisample MultisampleOf(u32 sampleCount) {
    CmdMultisample multisample;
    multisample.Put(CmdMultisample::Samples, SampleCountCode(sampleCount));
    return multisample;
}

// --- Resolves ---

u32 DepthCacheControl(const Device& device, const SkmResourceInfo& layout, MemoryUsage usage,
                      MemoryUsage ifReserved) {
    const bool isReserved = (layout.flags1 & siblings::SkmFlags1::MappedByModule) != 0;
    return device.adapter.layoutModule.Caches()[isReserved ? ifReserved : usage];
}

u32 DepthTypeOf(const SkmResourceInfo& layout) {
    const u32 type = GetLayoutSurfaceType(layout);
    if (type <= State::SurfaceType::Texture2D) return Depth::SurfaceType::Texture2D;
    return type == State::SurfaceType::Cube ? Depth::SurfaceType::Cube : Depth::SurfaceType::Null;
}

// Resolves work on whole blocks, so the width is rounded up to them. From the third mip on it must stay as it
// is, because the GPU computes from it where these mips lie.
void SelectDepthMip(Depth& depth, const SkmResourceInfo& layout, u32 mip) {
    const auto width = static_cast<u32>(layout.width);
    depth.Set(Depth::Mip, mip);
    depth.Set(Depth::Width, (mip < 2 ? base::AlignUp(width, BlockWidth) : width) - 1);
}

void SelectDepthSlice(Depth& depth, const SkmResourceInfo& layout, u32 slice, u32 following) {
    const u32 type = GetLayoutSurfaceType(layout);
    depth.Set(Depth::FirstSlice, slice);
    depth.Set(Depth::Depth, type == State::SurfaceType::Texture3D ? layout.depth - 1 : following);
    depth.Set(Depth::ViewExtent, type == State::SurfaceType::Cube ? ~0u : following);
}

Depth DescribeDepth(const Resource& texture, const Device& device) {
    const SkmResourceInfo& layout = texture.Layout();
    Depth depth = DescribeDepthSurface(texture, texture.Shape().format);
    depth.Put(Depth::Type, DepthTypeOf(layout));
    depth.Put(Depth::WritesDepth, true);
    depth.Put(Depth::CacheControl,
              DepthCacheControl(device, layout, MemoryUsage::DepthBuffer, MemoryUsage::ReservedDepthBuffer));
    return depth;
}

CmdHierDepthBuffer DescribeHierarchy(const Resource& texture, const Device& device) {
    CmdHierDepthBuffer hierarchy = EncodeHierDepthBuffer(texture);
    hierarchy.Set(CmdHierDepthBuffer::CacheControl,
                  DepthCacheControl(device, texture.Layout(), MemoryUsage::HierarchicalDepth,
                                    MemoryUsage::ReservedHierarchicalDepth));
    return hierarchy;
}

Operation ResolveOf(const SkmResourceInfo& layout, u32 mip, DepthHizOp kind) {
    const u32 width = base::AlignUp(layout.operations->GetMipWidth(&layout, mip), BlockWidth);
    Operation operation =
        OperationOn({0, 0, width, layout.operations->GetMipHeight(&layout, mip)}, layout.sampleCount);
    if ((layout.flags1 & siblings::SkmFlags1::NoDepthResolves) != 0) return operation;
    operation.Put(Operation::ResolvesDepth, kind == DepthHizOp::ResolveDepth);
    operation.Put(Operation::ResolvesHierarchy, kind == DepthHizOp::ResolveHierarchy);
    return operation;
}

// --- Clears ---

Operation ClearOf(const ClearDepthStencilKernelParams& params, const Area& area) {
    Operation operation = OperationOn(area, params.view.sampleCount);
    operation.Put(Operation::ClearsDepth, params.clearsDepth);
    operation.Put(Operation::ClearsStencil, params.clearsStencil);
    operation.Put(Operation::Stencil, params.clearsStencil ? params.stencil : 0);
    operation.Put(Operation::IsWholeSurface, params.rectangles.IsWholeView());
    return operation;
}

}  // namespace

void BuildDepthHizOpKernelArgs(const DepthHizOpParams& params, const Device& device,
                               CommandBuffer& commands) {
    const auto& [texture, range, operation] = params;
    const SkmResourceInfo& layout = texture.Layout();
    new (commands) NoPixelShader;
    new (commands) CmdClearParameters{.depth = texture.ClearValue().channels[0]};
    new (commands) CmdHierDepthBuffer(DescribeHierarchy(texture, device));
    new (commands) CmdMultisample(MultisampleOf(layout.sampleCount));

    Depth depth = DescribeDepth(texture, device);
    for (u32 mip = range.firstMip; mip < range.firstMip + range.mipCount; ++mip) {
        const Operation resolve = ResolveOf(layout, mip, operation);
        SelectDepthMip(depth, layout, mip);
        for (auto [slice, end] = range.SlicesOf(layout, mip); slice < end; ++slice) {
            SelectDepthSlice(depth, layout, slice, end - slice - 1);
            new (commands) Depth(depth);
            new (commands) Operation(resolve);
            new (commands) Flush(FlushWithWrite(device));
        }
    }
    new (commands) CmdPixelWindow(PixelWindowTemplate);
    new (commands) Operation(Operation::None());
}

void BuildHizDepthStencilClearKernelArgs(const ClearDepthStencilKernelParams& params, bool isPredicated,
                                         const Device& device, CommandBuffer& commands) {
    const DepthStencilViewDescriptor& view = params.view;
    new (commands) Flush{.flags = DepthFlush, .address = device.PostSyncAddress()};
    new (commands) NoPixelShader;
    new (commands) CmdMultisample(MultisampleOf(view.sampleCount));
    if (params.clearsDepth) {
        new (commands) CmdClearParameters{.depth = params.depth};
        new (commands) CmdHierDepthBuffer(view.hierarchicalDepth);
    }
    if (params.clearsStencil) new (commands) CmdStencilBuffer(view.stencil);

    // Written in one piece: a jump to the buffer's next chunk must not depend on the predicate.
    struct PredicatedClear {
        CmdSetPredicate on;
        Operation operation;
        CmdSetPredicate off;
        Flush flush;
    };
    Depth depth = view.depth;
    depth.Set(Depth::Type, Depth::SurfaceType::Texture2D);
    depth.Set(Depth::WritesDepth, params.clearsDepth);
    depth.Set(Depth::WritesStencil, params.clearsStencil);
    depth.Set(Depth::ViewExtent, 0);
    for (auto [slice, end] = SlicesOf(view.depth); slice < end; ++slice) {
        depth.Set(Depth::FirstSlice, slice);
        new (commands) Depth(depth);
        params.rectangles.ForEach([&](const Area& area) {
            new (commands) PredicatedClear{{isPredicated ? CmdSetPredicate::On : CmdSetPredicate::Off},
                                           ClearOf(params, area),
                                           {CmdSetPredicate::Off},
                                           FlushWithWrite(device)};
        });
    }
    new (commands) Operation(Operation::None());
    if (params.rectangles.IsWholeView()) return;
    new (commands) Flush{.flags = Flush::GlobalAddress | Flush::DepthStall | Flush::DepthFlush,
                         .address = device.PostSyncAddress()};
}

}  // namespace BRIVO
