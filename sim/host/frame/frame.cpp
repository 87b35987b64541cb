#include "sim/host/frame/frame.h"

#include <cstring>

#include "sim/host/frame/edge_filter.h"
#include "sim/host/frame/objects.h"
#include "sim/host/frame/overlay_shader.h"

namespace frame {

namespace {

using ddi::ResourceFlags;
using State = ddi::ResourceState;

constexpr ddi::Format PixelFormat = ddi::Format::R8G8B8A8_UNORM;
constexpr ddi::SampleDescription Samples{4, 0};
constexpr ddi::HeapDescription ScreenMemory{.memoryPool = sim::GpuMemory.memoryPool,
                                            .flags = ddi::HeapDescription::Presentable};

// One root signature serves all shaders: a table with t0 and u0.
enum Descriptor : u32 { PictureView, BackBufferView, DescriptorCount };
constexpr ddi::DescriptorRange Ranges[] = {
    {.type = ddi::DescriptorRangeType::ShaderResources, .count = 1, .tableOffset = PictureView},
    {.type = ddi::DescriptorRangeType::UnorderedAccess, .count = 1, .tableOffset = BackBufferView}};
constexpr ddi::RootParameter Table{.type = ddi::RootParameter::DescriptorTable,
                                   .table = {std::size(Ranges), Ranges}};
constexpr ddi::RootSignatureDescription Signature{.parameterCount = 1, .parameters = &Table};

using GroupCounts = std::array<u32, 3>;

std::array<f32, 4> ChannelsOf(u32 color) {
    const auto channel = [&](u32 number) { return static_cast<f32>(color >> 8 * number & 0xFF) / 255; };
    return {channel(0), channel(1), channel(2), channel(3)};
}

sim::GraphicsDescription PipelineOf(const Model& model, bool blends) {
    sim::GraphicsDescription description{.pixel = model.pixelShader, .samples = Samples};
    description.depthStencil->depthEnable = 0;
    description.blend->targets[0].blendEnable = blends;
    description.blend->targets[0].destination = ddi::Blend::One;
    return description;
}

class Application {
  public:
    Application(const sim::Device& device, const Settings& settings)
        : device_(device), picture_(HardEdgedPicture(settings.width, settings.height)) {
        CreateViews();
        if (EdgeFilter::IsOffered(device)) edgeFilter_.emplace(device, picture_);
        RequireNoErrors(device);
    }
    // Nothing may go while the GPU still needs it.
    ~Application() { WaitForGpu(); }

    Outcome PlayFrame() {
        RecordBundle();

        UploadPicture();
        ClearTarget();
        DrawModels();
        ResolveTarget();
        OverlayPicture();
        if (edgeFilter_) edgeFilter_->Record(list_);
        ReadBack(list_, State::UnorderedAccess, before_);
        Move(list_, backBuffer_, State::CopySource, State::Common);  // the passes run on what gets there
        Submit(list_);

        const u32 presented = Present();
        ReadBack(presentList_, State::Common, after_);
        Submit(presentList_);

        WaitForGpu();
        return {.before = PictureIn(before_),
                .after = PictureIn(after_),
                .presentsBackBuffer =
                    presented == device_.Call(slot::CheckResourceAllocationHandle, backBuffer_.Handle()),
                .edges = edgeFilter_ ? std::optional(edgeFilter_->Edges()) : std::nullopt};
    }

  private:
    // --- The steps ---

    void CreateViews() const {
        constexpr u32 ChannelsInOrder = 0x1688;
        constexpr auto Flat = ddi::ViewDimension::Texture2D;
        const ddi::RenderTargetViewDescription target{.resource = target_.Handle(),
                                                      .format = PixelFormat,
                                                      .dimension = Flat,
                                                      .texture = {.sliceCount = 1}};
        const ddi::ShaderResourceViewDescription picture{.resource = texture_.Handle(),
                                                         .format = PixelFormat,
                                                         .dimension = Flat,
                                                         .componentMapping = ChannelsInOrder,
                                                         .texture2D = {.mipCount = 1, .arraySize = 1}};
        const ddi::UnorderedAccessViewDescription backBuffer{.resource = backBuffer_.Handle(),
                                                             .format = PixelFormat,
                                                             .dimension = Flat,
                                                             .texture = {.sliceCount = 1}};
        device_.Call(slot::CreateRenderTargetView, &target, targetViews_.CpuStart());
        device_.Call(slot::CreateShaderResourceView, &picture, views_.CpuHandle(PictureView));
        device_.Call(slot::CreateUnorderedAccessView, &backBuffer, views_.CpuHandle(BackBufferView));
    }

    void RecordBundle() const {
        bundle_.Call(slot::SetPipelineState, opaque_.Handle());
        bundle_.Call(slot::IaSetTopology, ddi::PrimitiveTopology::TriangleList);
        Draw(bundle_, Trees);
        Close(bundle_);
    }

    void UploadPicture() const {
        std::ranges::copy(picture_.pixels, upload_.As<u32>());
        const ddi::BufferPlacement to{texture_.Handle()}, from{upload_.Handle()};
        Move(list_, texture_, State::Common, State::CopyDestination);
        list_.Call(slot::CopyTextureRegion, &to, {ddi::CopyKind::Subresource}, 0, 0, 0, &from,
                   {ddi::CopyKind::PlacedFootprint, &footprint_}, nullptr);
        Move(list_, texture_, State::CopyDestination, State::NonPixelShaderResource);
    }

    void ClearTarget() const {
        ddi::Rect low = whole_;
        low.top = static_cast<i32>(HorizonOf(picture_.height));
        Move(list_, target_, State::Common, State::RenderTarget);
        list_.Call(slot::ClearRenderTargetView, targetViews_.CpuStart(), ChannelsOf(Sky).data(), 0, nullptr);
        list_.Call(slot::ClearRenderTargetView, targetViews_.CpuStart(), ChannelsOf(Haze).data(), 1, &low);
    }

    void BindTarget() const {
        const u64 view = targetViews_.CpuStart();
        const ddi::Viewport viewport{
            0, 0, static_cast<f32>(picture_.width), static_cast<f32>(picture_.height), 0, 1};
        list_.Call(slot::OmSetRenderTargets, 1, &view, false, nullptr);
        list_.Call(slot::RsSetViewports, 1, &viewport);
        list_.Call(slot::RsSetScissorRects, 1, &whole_);
    }

    void DrawModels() const {
        BindTarget();
        views_.Bind(list_);
        list_.Call(slot::SetGraphicsRootSignature, signature_.Handle());
        list_.Call(slot::IaSetTopology, ddi::PrimitiveTopology::TriangleList);
        list_.Call(slot::SetPipelineState, opaque_.Handle());
        Draw(list_, Ground);
        list_.Call(slot::SetPipelineState, blended_.Handle());
        Draw(list_, Clouds);
        list_.Call(slot::ExecuteBundle, bundle_.Handle());
    }

    void ResolveTarget() const {
        Move(list_, target_, State::RenderTarget, State::ResolveSource);
        Move(list_, backBuffer_, State::Common, State::ResolveDestination);
        list_.Call(slot::ResourceResolveSubresource, backBuffer_.Handle(), 0, target_.Handle(), 0,
                   PixelFormat);
    }

    void OverlayPicture() const {
        const auto groupsFor = [](u32 pixels) { return (pixels + OverlayGroupSide - 1) / OverlayGroupSide; };
        *groupCounts_.As<GroupCounts>() = {groupsFor(picture_.width), groupsFor(picture_.height), 1};
        Move(list_, backBuffer_, State::ResolveDestination, State::UnorderedAccess);
        list_.Call(slot::SetComputeRootSignature, signature_.Handle());
        list_.Call(slot::SetComputeRootDescriptorTable, 0, views_.GpuStart());
        list_.Call(slot::SetPipelineState, overlay_.Handle());
        list_.Call(slot::ExecuteIndirect, oneDispatch_.Handle(), 1, {groupCounts_.Handle()}, {});
    }

    void ReadBack(const sim::CommandList& list, u32 state, const MappedBuffer& buffer) const {
        const ddi::BufferPlacement to{buffer.Handle()}, from{backBuffer_.Handle()};
        Move(list, backBuffer_, state, State::CopySource);
        list.Call(slot::CopyTextureRegion, &to, {ddi::CopyKind::PlacedFootprint, &footprint_}, 0, 0, 0, &from,
                  {ddi::CopyKind::Subresource}, nullptr);
    }

    // Answers the allocation that the runtime is to put on the screen.
    u32 Present() const {
        const ddi::PresentSource source{backBuffer_.Handle()};
        const ddi::PresentDescription description{&source, 1};
        if (device_.Version().Interface() <= ddi::Interface40) {
            ddi::OlderPresentOutput output{};
            presentList_.Call(slot::OlderPresent, queue_.Handle(), &description, &output);
            return output.start.sourceAllocation;
        }
        ddi::PresentOutput output{};
        ddi::PresentContexts contexts{};
        ddi::PresentHardwareQueues queues{};
        presentList_.Call(slot::Present, queue_.Handle(), &description, &output, &contexts, &queues);
        return output.sourceAllocations[0];
    }

    // --- What they share ---

    static void Draw(const sim::CommandList& list, const Model& model) {
        list.Call(slot::DrawInstanced, model.vertices, model.instances, 0, 0);
    }

    void Move(const sim::CommandList& list, const sim::Resource& resource, u32 before, u32 after) const {
        Transition(device_, list, resource, before, after);
    }

    // The runtime records nothing more into a list that has failed, and does not execute it.
    static void Close(const sim::CommandList& list) {
        RequireNone(list.TakeErrors());
        list.Close();
        RequireNone(list.TakeErrors());
    }

    void Submit(const sim::CommandList& list) const {
        Close(list);
        queue_.Execute({&list});
        RequireNoErrors(device_);
    }

    // Fences are the runtime's: it waits without the driver.
    void WaitForGpu() const {
        sim::KernelDriver& kernel = device_.GetRuntime().kernel;
        const std::lock_guard lock(kernel.mutex);
        const bool wasHeld = std::exchange(kernel.isGpuHeld, false);
        kernel.FinishPaging();
        kernel.RunGpu();
        kernel.isGpuHeld = wasHeld;
    }

    ddi::ResourceDescription Image(u32 flags, u32 samples = 1) const {
        ddi::ResourceDescription description =
            sim::DescribeTexture(PixelFormat, picture_.width, picture_.height, flags);
        description.sampleCount = samples;
        return description;
    }

    Picture PictureIn(const MappedBuffer& buffer) const {
        Picture picture = picture_;
        std::copy_n(buffer.As<u32>(), picture.pixels.size(), picture.pixels.begin());
        return picture;
    }

    // --- What the application makes, in this order ---

    const sim::Device& device_;
    const Picture picture_;
    const ddi::Rect whole_{0, 0, static_cast<i32>(picture_.width), static_cast<i32>(picture_.height)};
    const u32 rowBytes_ = picture_.width * u32{sizeof(u32)}, imageBytes_ = rowBytes_ * picture_.height;
    const ddi::Footprint footprint_{PixelFormat, picture_.width, picture_.height, 1, rowBytes_, imageBytes_};

    const Made<sim::CommandQueue> queue_{device_};

    const Made<sim::Resource> texture_{device_, Image(0)};
    const Made<sim::Resource> target_{device_, Image(ResourceFlags::RenderTarget, Samples.count)};
    const Made<sim::Resource> backBuffer_{
        device_, Image(ResourceFlags::RenderTarget | ResourceFlags::UnorderedAccess), ScreenMemory};
    const MappedBuffer upload_{device_, imageBytes_}, before_{device_, imageBytes_},
        after_{device_, imageBytes_};
    const MappedBuffer groupCounts_{device_, sizeof(GroupCounts)};
    const ShaderViews views_{device_, DescriptorCount};
    const Made<sim::DescriptorHeap> targetViews_{device_, ddi::DescriptorHeapType::RenderTargets, 1u};

    const Made<sim::RootSignature> signature_{device_, Signature};
    const Made<sim::GraphicsPipeline> opaque_{device_, signature_, PipelineOf(Ground, false)};
    const Made<sim::GraphicsPipeline> blended_{device_, signature_, PipelineOf(Clouds, true)};
    const Made<sim::Shader> overlayShader_{device_, signature_, sim::Shader::Tokens{OverlayShader()}};
    const Made<sim::PipelineState> overlay_{device_, signature_, overlayShader_};
    const Made<sim::CommandSignature> oneDispatch_{
        device_, u32{sizeof(GroupCounts)},
        std::vector{ddi::IndirectArgument{ddi::IndirectArgument::Dispatch}}};
    std::optional<EdgeFilter> edgeFilter_;

    const Made<sim::CommandAllocator> allocator_{device_};
    const Made<sim::CommandPool> pool_{device_, allocator_};
    const Made<sim::CommandList> list_{device_, pool_}, presentList_{device_, pool_};
    const Made<sim::CommandList> bundle_{device_, pool_, ddi::CommandListType::Bundle};
};

}  // namespace

Outcome Play(sim::Runtime& runtime, const Settings& settings) {
    try {
        const sim::Adapter adapter(runtime, settings.frontEnd);
        const sim::Device device(adapter, settings.version);
        Require(device.Result());
        return Application(device, settings).PlayFrame();
    } catch (const Failure& failure) {
        return {.result = failure.result};
    }
}

}  // namespace frame
