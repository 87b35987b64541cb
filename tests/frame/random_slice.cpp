#include "tests/frame/random_slice.h"

#include "gpu/aux_state_record.h"
#include "resources/resource.h"
#include "tests/model_targets.h"
#include "tests/target_views.h"

namespace frame_test {

using ddi::ResourceState;

namespace {

ddi::ResourceDescription DescribeSlices(ddi::Format format, u32 slices) {
    ddi::ResourceDescription shape = sim::DescribeTexture(
        format, 40, 24,
        sim::IsDepth(format) ? ddi::ResourceFlags::DepthStencil : ddi::ResourceFlags::RenderTarget);
    shape.depthOrArraySize = static_cast<u16>(slices);
    shape.mipCount = 2;
    return shape;
}

}  // namespace

SlicedTexture::SlicedTexture(const sim::Device& device, ddi::Format format, u32 slices, std::mt19937& random)
    : ModelResource(device, DescribeSlices(format, slices), random) {
    // All slices share the flag that a decompression needs. A queue that finds it raised by another one
    // decompresses a slice that is not compressed, which changes nothing.
    if (const u64 record = BRIVO::ObjectFromHandle<BRIVO::Resource>(Handle()).AuxStateAddress())
        device.GetRuntime().kernel.gpu.memory.races.looseDwords.insert(
            record + offsetof(BRIVO::AuxStateRecord, isCompressed));
}

void SlicedTexture::Clear(const sim::Device& device, const sim::CommandList& list) {
    const ddi::TextureTarget view{0, 0, Description().depthOrArraySize};
    sim::Transition(list, resource, ResourceState::Common, DrawnState());
    if (DrawnState() == ResourceState::DepthWrite) {
        sim::ClearDepth(device, list, *this, view, ddi::ClearFlags::Depth, 1, 0);
    } else {
        sim::ClearTarget(device, list, *this, view, {1, 0, 1, 0});
    }
}

void RandomSlice::Take(const sim::CommandList& list) {
    for (u32 mip = 0; mip < texture_.Description().mipCount; ++mip)
        sim::Transition(list, texture_.resource, texture_.DrawnState(), ResourceState::Common,
                        texture_.Index(mip, slice_));
}

void RandomSlice::Use(const sim::CommandList& list, bool isGraphics) {
    const u32 mip = transfers_.Below(texture_.Description().mipCount);
    if (isGraphics && transfers_.Below(2) == 0) return Clear(list, mip);
    Copy(list, mip);
}

void RandomSlice::Clear(const sim::CommandList& list, u32 mip) {
    const sim::Device& device = transfers_.app.device;
    const ddi::TextureTarget view{mip, slice_, 1};
    const f32 level = static_cast<f32>(transfers_.Below(3)) / 2;
    transfers_.UseView(list, texture_, view, texture_.DrawnState());
    if (texture_.DrawnState() == ResourceState::DepthWrite) {
        sim::ClearDepth(device, list, texture_, view, ddi::ClearFlags::Depth, level, 0);
    } else {
        sim::ClearTarget(device, list, texture_, view, {level, 0, 1, level});
    }
}

void RandomSlice::Copy(const sim::CommandList& list, u32 mip) {
    constexpr u32 Placement = 512, Places = 100;
    const u32 subresource = texture_.Index(mip, slice_);
    const sim::CopySide slice{texture_, subresource},
        image{transfers_.OneOf(transfers_.buffers), Placement * transfers_.Below(Places),
              sim::FootprintOf(texture_[subresource])};
    const bool isUpload = transfers_.Below(2) == 0;
    const u32 read = ResourceState::CopySource, written = ResourceState::CopyDestination;
    transfers_.states.Use(list, {{image.resource, ddi::AllSubresources, isUpload ? read : written},
                                 {texture_, subresource, isUpload ? written : read}});
    sim::CopyRegion(list, isUpload ? slice : image, {}, isUpload ? image : slice);
}

}  // namespace frame_test
