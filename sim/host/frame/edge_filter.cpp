#include "sim/host/frame/edge_filter.h"

#include <cstring>

#include "ml/convolution/description.h"
#include "sim/slots.h"

namespace frame {

namespace {

f32 RedOf(u32 pixel) {
    return static_cast<f32>(pixel & 0xFF);
}

BRIVO::MetaCommandTensorDesc PlaneOf(u64 width, u64 height) {
    const u64 size = width * height;
    return {{BRIVO::TensorDataType::Float32,
             BRIVO::TensorFlags::None,
             BRIVO::OperatorDimensions,
             {1, 1, height, width},
             {size, size, width, 1}},
            {1, 1, 1, 1, 1},
            sizeof(f32),
            size};
}

BRIVO::ConvolutionCreateDesc DescribeEdgeFilter(const Picture& picture) {
    constexpr u64 Padding = EdgeFilter::Side / 2;
    BRIVO::ConvolutionCreateDesc convolution{};
    convolution.InputDesc = convolution.OutputDesc = PlaneOf(picture.width, picture.height);
    convolution.FilterDesc = PlaneOf(EdgeFilter::Side, EdgeFilter::Side);
    convolution.BiasDesc.IsNull = 1;
    convolution.Attributes = {.Mode = BRIVO::ConvolutionMode::CrossCorrelation,
                              .Precision = BRIVO::TensorDataType::Float32,
                              .Stride = {1, 1},
                              .Dilation = {1, 1},
                              .StartPadding = {Padding, Padding},
                              .EndPadding = {Padding, Padding},
                              .DimensionCount = 2,
                              .GroupCount = 1,
                              .Activation = {{}, 1}};
    return convolution;
}

}  // namespace

bool EdgeFilter::IsOffered(const sim::Device& device) {
    return device.Version().Interface() >= ddi::Interface50;
}

EdgeFilter::Operator EdgeFilter::CreateOperator(const sim::Device& device, const Picture& picture) {
    const BRIVO::ConvolutionCreateDesc convolution = DescribeEdgeFilter(picture);
    return std::make_shared<const Checked<sim::MetaCommand>>(
        device, sim::guid::Convolution, &convolution, BRIVO::PackedSize<BRIVO::ConvolutionCreateDesc>());
}

EdgeFilter::EdgeFilter(const sim::Device& device, const Picture& picture, Operator command)
    : device_(device),
      pixelCount_(picture.pixels.size()),
      command_(command != nullptr ? std::move(command) : CreateOperator(device, picture)),
      views_(device, ParameterCount) {
    std::ranges::transform(picture.pixels, AddBuffer(Input), RedOf);
    std::memcpy(AddBuffer(Filter), Weights, sizeof Weights);
    output_ = AddBuffer(Output);
    AddBuffer(Persistent);
    AddBuffer(Temporary);
}

f32* EdgeFilter::AddBuffer(Parameter parameter) {
    const u64 size = command_->RequiredSize(ddi::MetaCommandStage::Execution, parameter);
    if (size == 0) return nullptr;
    const MappedBuffer& buffer = buffers_.emplace_back(device_, size, ddi::ResourceFlags::UnorderedAccess);
    const ddi::UnorderedAccessViewDescription view{
        .resource = buffer.Handle(),
        .format = ddi::Format::R32_TYPELESS,
        .dimension = ddi::ViewDimension::Buffer,
        .buffer = {.elementCount = static_cast<u32>(size / sizeof(u32)), .flags = ddi::BufferViewFlags::Raw}};
    device_.Call(slot::CreateUnorderedAccessView, &view, views_.CpuHandle(parameter));
    handles_[parameter] = views_.GpuHandle(parameter);
    return buffer.As<f32>();
}

void EdgeFilter::Record(const sim::CommandList& list) const {
    const u64 atFirst[] = {handles_[Input], handles_[Filter], handles_[Bias], handles_[Persistent],
                           handles_[Temporary]};
    views_.Bind(list);
    list.Call(slot::InitializeMetaCommand, command_->Handle(), atFirst, sizeof atFirst);
    list.Call(slot::ExecuteMetaCommand, command_->Handle(), handles_, sizeof handles_);
}

std::vector<f32> EdgeFilter::Edges() const {
    return {output_, output_ + pixelCount_};
}

std::vector<f32> PlainEdges(const Picture& picture) {
    constexpr u32 Side = EdgeFilter::Side;
    std::vector<f32> edges(picture.pixels.size());
    for (u32 pixel = 0; pixel < edges.size(); ++pixel) {
        for (u32 tap = 0; tap < Side * Side; ++tap) {
            // Left of the picture and above it, these coordinates wrap around to large values.
            const u32 x = pixel % picture.width + tap % Side - Side / 2;
            const u32 y = pixel / picture.width + tap / Side - Side / 2;
            if (x < picture.width && y < picture.height)
                edges[pixel] += EdgeFilter::Weights[tap / Side][tap % Side] * RedOf(picture.At(x, y));
        }
    }
    return edges;
}

}  // namespace frame
