#include "sim/host/frame/renderer.h"

namespace frame {

namespace {

using ddi::ResourceState;

constexpr ddi::SampleDescription Samples{4, 0};

ddi::ResourceDescription DescribeTarget(u32 width, u32 height, u32 samples) {
    auto description = sim::DescribeTexture(PixelFormat, width, height, ddi::ResourceFlags::RenderTarget);
    description.sampleCount = samples;
    return description;
}

sim::GraphicsDescription DescribeOpaque(const Model& model) {
    sim::GraphicsDescription description{.pixel = model.pixelShader, .samples = Samples};
    description.depthStencil->depthEnable = 0;
    return description;
}

sim::GraphicsDescription DescribeBlended(const Model& model) {
    sim::GraphicsDescription description = DescribeOpaque(model);
    description.blend->targets[0].blendEnable = 1;
    description.blend->targets[0].destination = ddi::Blend::One;
    return description;
}

std::array<f32, 4> ChannelsOf(u32 color) {
    const auto channel = [&](u32 number) { return static_cast<f32>(color >> 8 * number & 0xFF) / 255; };
    return {channel(0), channel(1), channel(2), channel(3)};
}

void DrawModel(const List& list, const sim::PipelineState& pipeline, const Model& model) {
    list->Call(slot::SetPipelineState, pipeline.Handle());
    list->Call(slot::IaSetTopology, ddi::PrimitiveTopology::TriangleList);
    list->Call(slot::DrawInstanced, model.vertices, model.instances, 0, 0);
}

}  // namespace

Renderer::Renderer(const sim::Device& device, u32 width, u32 height)
    : device_(device),
      whole_{0, 0, static_cast<i32>(width), static_cast<i32>(height)},
      target_(device, DescribeTarget(width, height, Samples.count)),
      scene_(device, DescribeTarget(width, height, 1)),
      opaque_(device, signature_, DescribeOpaque(Ground)),
      blended_(device, signature_, DescribeBlended(Clouds)) {
    const ddi::RenderTargetViewDescription view{.resource = target_.Handle(),
                                                .format = PixelFormat,
                                                .dimension = ddi::ViewDimension::Texture2D,
                                                .texture = {.sliceCount = 1}};
    device.Call(slot::CreateRenderTargetView, &view, targetViews_.CpuStart());
    RequireNoErrors(device);
}

void Renderer::Render() const {
    RecordBundle();
    ClearTarget();
    BindTarget();
    DrawInsideQuery();
    ResolveTarget();
    list_.CloseAndExecute(queue_);
    WaitForGpu(device_);
}

void Renderer::RecordBundle() const {
    DrawModel(bundle_, opaque_, Trees);
    bundle_.Close();
}

void Renderer::ClearTarget() const {
    const u64 view = targetViews_.CpuStart();
    ddi::Rect low = whole_;
    low.top = static_cast<i32>(HorizonOf(static_cast<u32>(whole_.bottom)));
    list_.Transition(target_, ResourceState::Common, ResourceState::RenderTarget);
    list_->Call(slot::ClearRenderTargetView, view, ChannelsOf(Sky).data(), 0, nullptr);
    list_->Call(slot::ClearRenderTargetView, view, ChannelsOf(Haze).data(), 1, &low);
}

void Renderer::BindTarget() const {
    const u64 view = targetViews_.CpuStart();
    const ddi::Viewport viewport{0, 0, static_cast<f32>(whole_.right), static_cast<f32>(whole_.bottom), 0, 1};
    list_->Call(slot::OmSetRenderTargets, 1, &view, false, nullptr);
    list_->Call(slot::RsSetViewports, 1, &viewport);
    list_->Call(slot::RsSetScissorRects, 1, &whole_);
}

void Renderer::DrawInsideQuery() const {
    constexpr auto Occlusion = ddi::QueryType::Occlusion;
    list_->Call(slot::SetGraphicsRootSignature, signature_.Handle());
    list_->Call(slot::BeginQuery, queries_.Handle(), Occlusion, 0);
    DrawModel(list_, opaque_, Ground);
    DrawModel(list_, blended_, Clouds);
    list_->Call(slot::ExecuteBundle, bundle_->Handle());
    list_->Call(slot::EndQuery, queries_.Handle(), Occlusion, 0);
    list_->Call(slot::ResolveQueryData, queries_.Handle(), Occlusion, 0, 1, queryResult_.Handle(), 0);
}

void Renderer::ResolveTarget() const {
    list_.Transition(target_, ResourceState::RenderTarget, ResourceState::ResolveSource);
    list_.Transition(scene_, ResourceState::Common, ResourceState::ResolveDestination);
    list_->Call(slot::ResourceResolveSubresource, scene_.Handle(), 0, target_.Handle(), 0, PixelFormat);
    list_.Transition(scene_, ResourceState::ResolveDestination, ResourceState::Common);
}

}  // namespace frame
