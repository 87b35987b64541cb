#include "passes/anti_aliasing/pass.h"

#include "base/bytes.h"
#include "base/table.h"

namespace BRIVO::AuxPassA {

namespace {

// The places in a descriptor table: u0 to u6, then t0.
struct View {
    enum : u32 { WrittenImage, EdgeMasks, Candidates, Quads, Records, Heads, Arguments, ReadImage, Count };
};

bool HasWideRange(ddi::Format format) {
    using enum ddi::Format;
    constexpr ddi::Format Floats[] = {R32G32B32A32_FLOAT, R32G32B32_FLOAT, R16G16B16A16_FLOAT, R32G32_FLOAT,
                                      R11G11B10_FLOAT,    R16G16_FLOAT,    R32_FLOAT,          R16_FLOAT};
    return base::Contains(Floats, format);
}

Kernel ResolveFor(const passes::Image& image, ddi::Format storage) {
    if (HasWideRange(image.format)) return Kernel::ResolveWideRange;
    if (image.IsSrgb()) return Kernel::ResolveToSrgb;
    const bool isPacked = image.format == ddi::Format::R10G10B10A2_UNORM && storage != image.format;
    return isPacked ? Kernel::ResolveToPackedWords : Kernel::ResolveLowRange;
}

std::array<passes::Handle, KernelCount> CreatePipelines(passes::OwnObjects& objects,
                                                        passes::Handle signature) {
    std::array<passes::Handle, KernelCount> pipelines;
    for (u32 i = 0; i < KernelCount; ++i) pipelines[i] = objects.CreatePipeline(signature, CodeOf(Kernel{i}));
    return pipelines;
}

}  // namespace

DeviceObject::DeviceObject(const passes::Host& host)
    : client(host),
      rootSignature(objects.CreateRootSignature({.writtenViews = View::ReadImage, .readViews = 1})),
      pipelines(CreatePipelines(objects, rootSignature)),
      dispatchSignature(objects.CreateDispatchSignature()) {}

// A smaller image would need a buffer of 0 bytes.
bool ResourceObject::Suits(const DeviceObject&, const passes::Image& image) {
    return image.width * image.height >= 4;
}

ResourceObject::ResourceObject(const DeviceObject& device, const passes::Image& image)
    : device_(device),
      image_(image),
      objects_(device.client),
      views_(device.client, objects_, image.slices, View::Count),
      arguments_(objects_.CreateZeroedBuffer(ArgumentBuffer::Size)) {
    using enum ddi::Format;
    const ddi::Format storage = device.client.StorageFormat(image.format);
    if (HasWideRange(image.format)) blend_ = Kernel::BlendWideRange;
    resolve_ = ResolveFor(image, storage);
    for (u32 slice = 0; slice < image.slices; ++slice) {
        views_.SetTextureToWrite({slice, View::WrittenImage}, image.resource, storage, slice);
        views_.SetTextureToRead({slice, View::ReadImage}, image.resource, image.format, slice);
        views_.SetBufferToWrite({slice, View::Arguments}, arguments_.resource, R32_UINT,
                                ArgumentBuffer::Size / sizeof(u32));
    }

    const u32 pixels = image.width * image.height, quadsAcross = base::DivideUp(image.width, 2);
    edgeMasks_ = AddTexture(View::EdgeMasks, R8_UINT, quadsAcross, image.height);
    candidates_ = AddList(View::Candidates, R32_UINT, pixels / 4, sizeof(u32));
    quads_ = AddList(View::Quads, R32_UINT, (pixels + 3) / 6, sizeof(u32));
    records_ = AddList(View::Records, R32G32_UINT, pixels / 2, 2 * sizeof(u32));
    heads_ = AddTexture(View::Heads, R32_UINT, quadsAcross, base::DivideUp(image.height, 2));

    objects_.AddResidencyGroup({arguments_.Memory()});
    objects_.AddResidencyGroup({edgeMasks_.Memory(), heads_.Memory()});
    objects_.AddResidencyGroup({candidates_.Memory(), quads_.Memory(), records_.Memory()});
    objects_.AddResidencyGroup({views_.Memory()});
}

passes::Committed ResourceObject::AddTexture(u32 view, ddi::Format format, u32 width, u32 height) {
    const passes::Committed texture = objects_.CreateTexture(format, width, height);
    for (u32 slice = 0; slice < image_.slices; ++slice)
        views_.SetTextureToWrite({slice, view}, texture.resource, format);
    return texture;
}

passes::Committed ResourceObject::AddList(u32 view, ddi::Format format, u32 elements, u32 stride) {
    const passes::Committed buffer = objects_.CreateBuffer(u64{elements} * stride);
    for (u32 slice = 0; slice < image_.slices; ++slice)
        views_.SetBufferToWrite({slice, view}, buffer.resource, format, elements, stride);
    return buffer;
}

void ResourceObject::RecordPass(passes::Handle list) {
    if (!objects_.MakeResident()) return;
    const passes::Recorder recorder(device_.client, list, device_.rootSignature, views_);
    for (u32 slice = 0; slice < image_.slices; ++slice) RecordSlice(recorder, slice);
}

void ResourceObject::RecordSlice(const passes::Recorder& recorder, u32 slice) const {
    using passes::AfterWritesTo;
    constexpr u32 Presented = ddi::ResourceState::Common, Read = ddi::ResourceState::NonPixelShaderResource,
                  Written = ddi::ResourceState::UnorderedAccess;
    const passes::Handle arguments = arguments_.resource;
    const auto moveImage = [&](u32 before, u32 after) {
        recorder.Barriers({passes::Transition(image_.resource, image_.Subresource(slice), before, after)});
    };
    // Only the second BuildArguments resets the counters, so these commands must all run or none. The list
    // has reserved memory for them.
    const passes::Recorder counting = recorder.Indivisible();
    const auto buildArguments = [&](u32 x, u32 y) {
        counting.Dispatch(device_.Pipeline(Kernel::BuildArguments), x, y);
        counting.Barriers({AfterWritesTo(arguments)});
    };

    recorder.SetTable(slice);
    moveImage(Presented, Read);
    counting.Dispatch(device_.Pipeline(Kernel::DetectEdges), base::DivideUp(image_.width, DetectedSide),
                      base::DivideUp(image_.height, DetectedSide));
    counting.Barriers({AfterWritesTo(edgeMasks_.resource), AfterWritesTo(candidates_.resource),
                       AfterWritesTo(heads_.resource), AfterWritesTo(arguments)});

    buildArguments(2, 1);
    counting.DispatchIndirect(device_.Pipeline(blend_), device_.dispatchSignature, arguments);
    counting.Barriers({AfterWritesTo(quads_.resource), AfterWritesTo(records_.resource),
                       AfterWritesTo(heads_.resource), AfterWritesTo(arguments)});

    buildArguments(1, 2);
    moveImage(Read, Written);
    recorder.DispatchIndirect(device_.Pipeline(resolve_), device_.dispatchSignature, arguments);
    recorder.Barriers({AfterWritesTo(image_.resource)});
    moveImage(Written, Presented);
}

}  // namespace BRIVO::AuxPassA
