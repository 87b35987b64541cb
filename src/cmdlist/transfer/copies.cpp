#include "cmdlist/transfer/copies.h"

#include "blt/copy.h"
#include "blt/copy_buffer.h"
#include "blt/copy_plain.h"
#include "cmdlist/transfer/aux_state.h"
#include "cmdlist/transfer/barrier_resolves.h"
#include "cmdlist/transfer/recorder.h"
#include "resources/extension_request.h"

namespace BRIVO {

namespace {

// The two resources of a copy. Each needs a handle, but is null if its creation has failed.
struct SidesOfCopy {
    SidesOfCopy(const HandleRecord* destination, const HandleRecord* source)
        : to(ObjectIfCreated<const Resource>(Require(destination))),
          from(ObjectIfCreated<const Resource>(Require(source))) {}
    bool AreCreated() const { return to != nullptr && from != nullptr; }

    const Resource* to;
    const Resource* from;
};

KernelDispatchPackage BeginCopies(CommandList& list) {
    KernelDispatchPackage package = BeginBuiltIn(list);
    EmitCopyFlushes(list);
    return package;
}

template <auto Build>
void RecordBufferCopy(CommandList& list, const BufferCopyParams& copy) {
    RequireBufferRange(copy.destination, copy.destinationOffset, copy.size);
    RequireBufferRange(copy.source, copy.sourceOffset, copy.size);
    KernelDispatchPackage package = BeginCopies(list);
    Build(copy, package);
    EmitCopyFlushes(list);
}

void RecordPlainUpload(CommandList& list, const PlainUpload& upload) {
    KernelDispatchPackage package = BeginCopies(list);
    BuildPlainUpload(upload, package);
    EmitCopyFlushes(list);
}

void CopyRegion(CommandList& list, CopySurface destination, u32 x, u32 y, u32 z, CopySurface source,
                const ddi::Box* box) {
    MatchFormats(destination, source);
    destination.AttachAuxiliary(CopyRole::Destination);
    source.AttachAuxiliary(CopyRole::Source);
    const CopyKernelParams copy = ClipCopy(destination, x, y, z, source, box);

    KernelDispatchPackage package = BeginCopies(list);
    NoteCompressedFormats(list, destination, source);
    if (!IsEmpty(copy.box)) BuildCopyKernelArgs(copy, package);
    EmitCopyFlushes(list);
    ResolveAfterCopy(list, *destination.resource, destination.subresource);
}

// The box and `x` count bytes.
void CopyBoxOfBuffers(CommandList& list, const Resource& destination, u32 x, const Resource& source,
                      const ddi::Box* box) {
    if (box != nullptr && IsEmpty(*box)) return;
    const u64 left = box != nullptr ? box->left : 0,
              right = box != nullptr ? box->right : source.Shape().width;
    RecordBufferCopy<BuildCopyKernelArgsMode6Pair>(list, {destination, x, source, left, right - left});
}

CopySurface SurfaceAt(const Resource& resource, u64 offset, const ddi::CopyKind& kind) {
    if (kind.kind == ddi::CopyKind::Subresource) return {resource, static_cast<u32>(offset)};
    if (kind.kind != ddi::CopyKind::PlacedFootprint || !resource.IsBuffer()) throw Exception(E_INVALIDARG);
    return {resource, offset, *Require(kind.footprint)};
}

}  // namespace

void NoteCompressedFormats(CommandList& list, const CopySurface& destination, const CopySurface& source) {
    for (const CopySurface* side : {&source, &destination}) {
        if (side->resource->HasAuxiliary(AuxMask::Lossless))
            UpdateClearColorFormat(list, *side->resource, side->format);
    }
}

void CopyBufferRegion(CommandList& list, ddi::BufferPlacement destination, ddi::BufferPlacement source,
                      u64 size) {
    const SidesOfCopy sides(destination.resource, source.resource);
    if (!sides.AreCreated() || size == 0) return;
    if (const ExtensionHeap* request = sides.from->Extension())
        return ProcessCopiedExtensionCall(*request->Pages());
    RecordBufferCopy<BuildCopyKernelArgsFlag0Mode6>(
        list, {*sides.to, destination.offset, *sides.from, source.offset, size});
}

void CopyTextureRegion(CommandList& list, const ddi::BufferPlacement* destination,
                       ddi::CopyKind destinationKind, u32 x, u32 y, u32 z, const ddi::BufferPlacement* source,
                       ddi::CopyKind sourceKind, const ddi::Box* box) {
    const SidesOfCopy sides(Require(destination)->resource, Require(source)->resource);
    if (!sides.AreCreated()) return;
    const Resource &to = *sides.to, &from = *sides.from;
    if (destinationKind.kind == ddi::CopyKind::Subresource &&
        sourceKind.kind == ddi::CopyKind::PlacedFootprint && box == nullptr && z == 0) {
        const PlainUpload upload{to,
                                 static_cast<u32>(destination->offset),
                                 x,
                                 y,
                                 from,
                                 source->offset,
                                 *Require(sourceKind.footprint)};
        if (upload.IsPossible()) [[likely]]
            return RecordPlainUpload(list, upload);
    }
    const bool hasFootprint =
        destinationKind.kind != ddi::CopyKind::Subresource || sourceKind.kind != ddi::CopyKind::Subresource;
    if (to.IsBuffer() && from.IsBuffer() && !hasFootprint) return CopyBoxOfBuffers(list, to, x, from, box);
    CopyRegion(list, SurfaceAt(to, destination->offset, destinationKind), x, y, z,
               SurfaceAt(from, source->offset, sourceKind), box);
}

void CopySubresourceRegion(CommandList& list, const Resource& destination, u32 destinationSubresource, u32 x,
                           u32 y, u32 z, const Resource& source, u32 sourceSubresource, const ddi::Box* box) {
    CopyRegion(list, {destination, destinationSubresource}, x, y, z, {source, sourceSubresource}, box);
}

void ResourceCopy(CommandList& list, const HandleRecord* to, const HandleRecord* from) {
    const SidesOfCopy sides(to, from);
    if (!sides.AreCreated()) return;
    const Resource &destination = *sides.to, &source = *sides.from;
    if (destination.IsBuffer() || source.IsBuffer()) {
        const u64 size = std::min(destination.Shape().width, source.Shape().width);
        return RecordBufferCopy<BuildCopyKernelArgsFlag0Mode6>(list, {destination, 0, source, 0, size});
    }
    const PlaneCopyParams::Sides first = PlaneCopyParams{destination, source, 0}.SidesOf(0, 0);
    KernelDispatchPackage package = BeginCopies(list);
    NoteCompressedFormats(list, first.destination, first.source);
    for (u32 plane = 0; plane < std::min(PlaneCountOf(destination), PlaneCountOf(source)); ++plane) {
        BuildCopyKernelArgsFlag0({destination, source, plane}, package);
        EmitCopyFlushes(list);
    }
    ResolveAfterCopy(list, destination, ddi::AllSubresources);
}

}  // namespace BRIVO
