#include "cmdlist/transfer/barrier_resolves.h"

#include "blt/copy_surface.h"
#include "cmdlist/command_list.h"
#include "cmdlist/transfer/aux_resolves.h"
#include "cmdlist/transfer/aux_state.h"
#include "cmdlist/transfer/barrier_flushes.h"
#include "cmdlist/transfer/flushes.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

using ddi::ResourceState;

struct BarrierResolveRequest {
    bool leaveDepthGroup = false;
    bool enterDepthGroup = false;
    AuxResolve resolve;
    bool markUavWritten = false;
};

// The states in which a depth buffer is used together with its hierarchical depth. Without multisampling
// these include reads by shaders, and by copies unless they read the depth alone.
u32 DepthGroupOf(const Resource& resource) {
    constexpr u32 Tested = ResourceState::DepthWrite | ResourceState::DepthRead;
    if (resource.Layout().sampleCount > 1) return Tested;
    return Tested | ResourceState::ShaderResource |
           (IsDepthCopiedAlone(resource) ? 0u : ResourceState::CopySource);
}

void ClassifyDepthTransition(const Resource& resource, bool isDepthPlane, u32 before, u32 after,
                             BarrierResolveRequest& request) {
    constexpr u32 Uses = ResourceState::ShaderResource | ResourceState::CopyDestination |
                         ResourceState::CopySource | ResourceState::ResolveDestination |
                         ResourceState::ResolveSource;
    const u32 group = DepthGroupOf(resource);
    const auto isInside = [&](u32 state) { return (state & group) != 0; };
    const auto isOutside = [&](u32 state) {
        return state == ResourceState::Common || (state & Uses & ~group) != 0;
    };
    request.leaveDepthGroup = isInside(before) && isOutside(after);
    // In the common state, the buffer may be written without another barrier.
    const bool mayBeStale = before == ResourceState::CopyDestination ||
                            before == ResourceState::ResolveDestination || after == ResourceState::Common;
    request.enterDepthGroup = isDepthPlane && (mayBeStale || (isOutside(before) && isInside(after)));
}

// Whether fast clears must be written out before the next use: only render-target views know their color.
bool NeedsFastClearResolve(u32 before, u32 after) {
    if (after == ResourceState::CopyDestination || after == ResourceState::ResolveDestination)
        return (before & WrittenStates) != 0;
    return (before & (ResourceState::RenderTarget | ResourceState::UnorderedAccess)) != 0 &&
           (after == ResourceState::Common || (after & ReadStates) != 0);
}

bool NeedsCompressionResolve(const Device& device, u32 before, u32 after) {
    if (after == ResourceState::UnorderedAccess) return !device.version.KeepsCompressionForUnorderedAccess();
    return after == ResourceState::Common &&
           ((before & ReadStates) != 0 || before == ResourceState::CopyDestination ||
            before == ResourceState::ResolveDestination || before == ResourceState::RenderTarget);
}

}  // namespace

bool ResolveForTransition(CommandList& list, const Resource& resource, u32 subresource, u32 before,
                          u32 after) {
    const bool isFirstPlane =
        subresource == ddi::AllSubresources || subresource < SubresourcesOfPlane(resource.Layout());
    BarrierResolveRequest request;
    if (resource.HasAuxiliary(AuxMask::HierarchicalDepth))
        ClassifyDepthTransition(resource, isFirstPlane, before, after, request);
    if (resource.HasAuxiliary(AuxMask::FastClear))
        request.resolve.fastClear = NeedsFastClearResolve(before, after);
    if (resource.HasAuxiliary(AuxMask::Lossless)) {
        request.resolve.compression = NeedsCompressionResolve(list.device, before, after);
        request.markUavWritten = before == ResourceState::UnorderedAccess;
    }

    if (request.resolve.compression || request.resolve.fastClear) {
        list.SwitchCommandBuffer(BufferKind::BuiltIn);
        if (request.markUavWritten) EmitDataStoreForBarrier(list, resource);
        ResolveAuxSurface(list, resource, subresource, request.resolve);
    }
    if (request.leaveDepthGroup)
        ExecuteDepthHizOp(list, resource, subresource,
                          isFirstPlane ? DepthHizOp::ResolveDepth : DepthHizOp::None);
    if (request.enterDepthGroup) ExecuteDepthHizOp(list, resource, subresource, DepthHizOp::ResolveHierarchy);
    return request.leaveDepthGroup || request.enterDepthGroup;
}

bool ResolveAfterRange(CommandList& list, const Resource& first) {
    if (!first.HasAuxiliary(AuxMask::HierarchicalDepth)) return false;
    ExecuteDepthHizOp(list, first, 0, DepthHizOp::ResolveHierarchy);
    return true;
}

void FlushDepth(CommandList& list) {
    EmitFlushWithFenceWrite(list.device, list.GetCurrentCommandBuffer());
}

void ResolveAfterCopy(CommandList& list, const Resource& destination, u32 subresource) {
    if (list.engines != ddi::CommandListEngines::Copy ||
        !destination.HasAuxiliary(AuxMask::HierarchicalDepth | AuxMask::Lossless))
        return;
    if (ResolveForTransition(list, destination, subresource, ResourceState::CopyDestination,
                             ResourceState::Common))
        FlushDepth(list);
}

}  // namespace BRIVO
