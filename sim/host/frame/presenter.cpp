#include "sim/host/frame/presenter.h"

#include "sim/host/frame/overlay_shader.h"
#include "sim/slots.h"

namespace frame {

namespace {

using ddi::ResourceState;

constexpr u32 BackBufferFlags = ddi::ResourceFlags::RenderTarget | ddi::ResourceFlags::UnorderedAccess;

// The overlay shader has one table, with t0 and u0.
enum OverlayView : u32 { PictureView, BackBufferView, OverlayViewCount };
constexpr ddi::DescriptorRange OverlayRanges[] = {
    {.type = ddi::DescriptorRangeType::ShaderResources, .count = 1, .tableOffset = PictureView},
    {.type = ddi::DescriptorRangeType::UnorderedAccess, .count = 1, .tableOffset = BackBufferView}};
constexpr ddi::RootParameter OverlayTable{.type = ddi::RootParameter::DescriptorTable,
                                          .table = {std::size(OverlayRanges), OverlayRanges}};
constexpr ddi::RootSignatureDescription OverlaySignature{.parameterCount = 1, .parameters = &OverlayTable};

ddi::Footprint FootprintOf(const Picture& picture) {
    const u32 rowBytes = picture.width * sizeof(u32);
    return {PixelFormat, picture.width, picture.height, 1, rowBytes, rowBytes * picture.height};
}

}  // namespace

Presenter::Presenter(const sim::Device& device, const sim::Resource& scene, Picture picture)
    : device_(device),
      picture_(std::move(picture)),
      footprint_(FootprintOf(picture_)),
      scene_(device, scene),
      texture_(device, sim::DescribeTexture(PixelFormat, picture_.width, picture_.height)),
      backBuffer_(device, sim::DescribeTexture(PixelFormat, picture_.width, picture_.height, BackBufferFlags),
                  ScreenMemory),
      views_(device, OverlayViewCount),
      signature_(device, OverlaySignature),
      overlayShader_(device, signature_, sim::Shader::Tokens{OverlayShader()}),
      oneDispatch_(device, u32{sizeof(GroupCounts)},
                   std::vector{ddi::IndirectArgument{ddi::IndirectArgument::Dispatch}}) {
    CreateViews();
    if (EdgeFilter::IsOffered(device)) edgeFilter_.emplace(device, picture_);
    RequireNoErrors(device);
}

Outcome Presenter::Present() const {
    UploadPicture();
    CopyScene();
    OverlayPicture();
    if (edgeFilter_) edgeFilter_->Record(*list_);
    ReadBack(list_, ResourceState::UnorderedAccess, before_);
    // Common is also the state for presenting: this transition makes the driver record the passes.
    list_.Transition(backBuffer_, ResourceState::CopySource, ResourceState::Common);
    list_.CloseAndExecute(queue_);

    const u32 presented = RecordPresent(device_, *presentList_, queue_, backBuffer_);
    ReadBack(presentList_, ResourceState::Common, after_);
    presentList_.CloseAndExecute(queue_);

    WaitForGpu(device_);
    return {.before = PictureIn(before_),
            .after = PictureIn(after_),
            .presentsBackBuffer =
                presented != 0 &&
                presented == device_.Call(slot::CheckResourceAllocationHandle, backBuffer_.Handle()),
            .edges = edgeFilter_ ? std::optional(edgeFilter_->Edges()) : std::nullopt};
}

void Presenter::CreateViews() const {
    constexpr u32 ChannelsInOrder = 0x1688;
    const ddi::ShaderResourceViewDescription picture{.resource = texture_.Handle(),
                                                     .format = PixelFormat,
                                                     .dimension = ddi::ViewDimension::Texture2D,
                                                     .componentMapping = ChannelsInOrder,
                                                     .texture2D = {.mipCount = 1, .arraySize = 1}};
    const ddi::UnorderedAccessViewDescription backBuffer{.resource = backBuffer_.Handle(),
                                                         .format = PixelFormat,
                                                         .dimension = ddi::ViewDimension::Texture2D,
                                                         .texture = {.sliceCount = 1}};
    device_.Call(slot::CreateShaderResourceView, &picture, views_.CpuHandle(PictureView));
    device_.Call(slot::CreateUnorderedAccessView, &backBuffer, views_.CpuHandle(BackBufferView));
}

void Presenter::UploadPicture() const {
    std::ranges::copy(picture_.pixels, upload_.As<u32>());
    const ddi::BufferPlacement to{texture_.Handle()}, from{upload_.Handle()};
    list_.Transition(texture_, ResourceState::Common, ResourceState::CopyDestination);
    list_->Call(slot::CopyTextureRegion, &to, {ddi::CopyKind::Subresource}, 0, 0, 0, &from,
                {ddi::CopyKind::PlacedFootprint, &footprint_}, nullptr);
    list_.Transition(texture_, ResourceState::CopyDestination, ResourceState::NonPixelShaderResource);
}

void Presenter::CopyScene() const {
    list_.Transition(backBuffer_, ResourceState::Common, ResourceState::CopyDestination);
    list_->Call(slot::ResourceCopy, backBuffer_.Handle(), scene_.Handle());
}

void Presenter::OverlayPicture() const {
    const auto groupsFor = [](u32 pixels) { return (pixels + OverlayGroupSide - 1) / OverlayGroupSide; };
    *groupCounts_.As<GroupCounts>() = {groupsFor(picture_.width), groupsFor(picture_.height), 1};
    list_.Transition(backBuffer_, ResourceState::CopyDestination, ResourceState::UnorderedAccess);
    views_.Bind(*list_);
    list_->Call(slot::SetComputeRootSignature, signature_.Handle());
    list_->Call(slot::SetComputeRootDescriptorTable, 0, views_.GpuStart());
    list_->Call(slot::SetPipelineState, overlay_.Handle());
    list_->Call(slot::ExecuteIndirect, oneDispatch_.Handle(), 1, {groupCounts_.Handle()}, {});
}

void Presenter::ReadBack(const List& list, u32 state, const MappedBuffer& buffer) const {
    const ddi::BufferPlacement to{buffer.Handle()}, from{backBuffer_.Handle()};
    list.Transition(backBuffer_, state, ResourceState::CopySource);
    list->Call(slot::CopyTextureRegion, &to, {ddi::CopyKind::PlacedFootprint, &footprint_}, 0, 0, 0, &from,
               {ddi::CopyKind::Subresource}, nullptr);
}

Picture Presenter::PictureIn(const MappedBuffer& buffer) const {
    const u32* pixels = buffer.As<u32>();
    return {picture_.width, picture_.height, {pixels, pixels + picture_.pixels.size()}};
}

}  // namespace frame
