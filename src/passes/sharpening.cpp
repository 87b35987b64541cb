#include "passes/sharpening.h"

#include <bit>

#include "base/bytes.h"
#include "passes/recorder.h"

namespace BRIVO::AuxPassB {

namespace {

// The places in a descriptor table.
struct View {
    enum : u32 { WrittenImage, WrittenIntermediate, ReadImage, ReadIntermediate, Count };
};

}  // namespace

DeviceObject::DeviceObject(const passes::Host& host, u32 strengthPercentage)
    : client(host),
      rootSignature(objects.CreateRootSignature({.writtenViews = 2, .readViews = 2, .constants = 1})),
      strength(static_cast<f32>(std::min(strengthPercentage, 100u)) / 100) {
    for (u32 i = 0; i < KernelCount; ++i)
        pipelines[i] = objects.CreatePipeline(rootSignature, CodeOf(Kernel{i}));
}

// This pass has no kernel that packs the channels itself, so views must be able to write the format.
bool ResourceObject::Suits(const DeviceObject& device, const passes::Image& image) {
    return image.format != ddi::Format::R10G10B10A2_UNORM ||
           device.client.StorageFormat(image.format) == image.format;
}

ResourceObject::ResourceObject(const DeviceObject& device, const passes::Image& image)
    : device_(device),
      image_(image),
      objects_(device.client),
      views_(device.client, objects_, image.slices, View::Count),
      intermediate_(objects_.CreateTexture(image.format, image.width, image.height)) {
    const ddi::Format storage = device.client.StorageFormat(image.format);
    for (u32 slice = 0; slice < image.slices; ++slice) {
        views_.SetTextureToWrite({slice, View::WrittenImage}, image.resource, storage, slice);
        views_.SetTextureToWrite({slice, View::WrittenIntermediate}, intermediate_.resource, storage);
        views_.SetTextureToRead({slice, View::ReadImage}, image.resource, image.format, slice);
        views_.SetTextureToRead({slice, View::ReadIntermediate}, intermediate_.resource, storage);
    }
    objects_.AddResidencyGroup({intermediate_.Memory()});
    objects_.AddResidencyGroup({views_.Memory()});
}

void ResourceObject::RecordPass(passes::Handle list) {
    using passes::AfterWritesTo, passes::Transition;
    constexpr u32 Presented = ddi::ResourceState::Common, Read = ddi::ResourceState::NonPixelShaderResource,
                  Written = ddi::ResourceState::UnorderedAccess;
    if (!objects_.MakeResident()) return;

    const passes::Handle image = image_.resource, intermediate = intermediate_.resource;
    const Kernel sharpen = image_.IsSrgb() ? Kernel::SharpenAndEncode : Kernel::Sharpen;
    const u32 x = base::DivideUp(image_.width, GroupSide), y = base::DivideUp(image_.height, GroupSide);
    const passes::Recorder recorder(device_.client, list, device_.rootSignature, views_);
    recorder.SetConstant(std::bit_cast<u32>(device_.strength));
    for (u32 slice = 0; slice < image_.slices; ++slice) {
        const u32 subresource = image_.Subresource(slice);
        recorder.SetTable(slice);
        recorder.Barriers({Transition(image, subresource, Presented, Read)});
        recorder.Dispatch(device_.Pipeline(sharpen), x, y);
        recorder.Barriers({AfterWritesTo(intermediate)});
        recorder.Barriers(
            {Transition(image, subresource, Read, Written), Transition(intermediate, 0, Written, Read)});
        recorder.Dispatch(device_.Pipeline(Kernel::CopyBack), x, y);
        recorder.Barriers({AfterWritesTo(image)});
        recorder.Barriers(
            {Transition(image, subresource, Written, Presented), Transition(intermediate, 0, Read, Written)});
    }
}

}  // namespace BRIVO::AuxPassB
