#include "tests/ml/convolutions.h"

#include "sim/modules/kernel_compiler_control.h"
#include "tests/ml/convolution_reference.h"

namespace ml_test {

namespace {

std::string GroupsText(const sim::Dispatch& dispatch) {
    const auto [x, y, z] = dispatch.groups;
    if (y == 1 && z == 1) return std::to_string(x);
    return std::to_string(x) + "x" + std::to_string(y) + "x" + std::to_string(z);
}

}  // namespace

ConvolutionCreateDesc DescribeLayer(const Layer& layer) {
    const auto [images, channels, height, width] = layer.input;
    const auto windows = [&](u64 side, std::size_t axis) {
        const u64 reach = (layer.window[axis] - 1) * layer.dilation[axis] + 1;
        return (std::max(side + layer.start[axis] + layer.end[axis], reach) - reach) / layer.stride[axis] + 1;
    };
    const auto axes = [](const Layer::Pair& pair) { return PerSpatialAxis{pair[0], pair[1]}; };
    const auto tensor = [&](const Index& size, TensorLayout layout) {
        return Packed(size, layer.type, layout, layer.gap);
    };
    ConvolutionCreateDesc convolution = DescribeConvolution(layer.input, layer.filters, 1, layer.type);
    convolution.InputDesc = tensor(layer.input, layer.layout);
    convolution.FilterDesc =
        WithFlags(tensor({layer.filters, channels / layer.groups, layer.window[0], layer.window[1]},
                         layer.filterLayout),
                  layer.filter);
    convolution.BiasDesc =
        layer.bias ? Present(WithFlags(tensor({1, layer.filters, 1, 1}, Nchw), *layer.bias)) : Absent();
    convolution.OutputDesc =
        tensor({images, layer.filters, windows(height, 0), windows(width, 1)}, layer.outputLayout);
    ConvolutionAttributes& attributes = convolution.Attributes;
    attributes.Stride = axes(layer.stride);
    attributes.Dilation = axes(layer.dilation);
    attributes.StartPadding = axes(layer.start);
    attributes.EndPadding = axes(layer.end);
    attributes.GroupCount = layer.groups;
    attributes.Activation = layer.activation;
    return convolution;
}

void ConvolutionFixture::RestartOn(GpuPlatform platform) {
    using enum sim::BlockWord;
    constexpr sim::BlockWord Tier{548};  // the tuning table has only layers for tier 0
    Restart(sim::FrontEnd()
                .With(PlatformCode, platform.platformCode)
                .With(ProductFamily, platform.productFamily)
                .With(Tier, 0));
}

std::string ConvolutionFixture::Trace(Operation& operation,
                                      void (Operation::*record)(const sim::CommandList&)) {
    constexpr u32 FlushBetweenKernels = 0x100420;
    const sim::CommandList list = NewList();
    views->BindTo(list);
    (operation.*record)(list);
    const sim::Gpu& gpu = Run(list);
    operation.ExpectIntact();

    std::string trace;
    auto dispatch = gpu.dispatches.begin();
    for (const sim::KeptCommand& command : gpu.commands) {
        if (command->Name() == "CmdComputeWalker") trace += " " + GroupsText(*dispatch++);
        if (command->Name() == "CmdPipeFlush" && (*command)[1] == FlushBetweenKernels) trace += " |";
    }
    return trace.erase(0, 1);
}

ConvolutionFixture::Outcome ConvolutionFixture::ExpectRightConvolution(
    const ConvolutionCreateDesc& convolution, bool isLegacy) {
    Outcome outcome{};
    sim::KernelCompilerControl& compiler = sim::KernelCompiler();
    const auto noteLastCompile = [&] {
        if (compiler.last.code.empty()) return;
        outcome.texts.push_back(std::exchange(compiler.last.code, {}));
        outcome.options.push_back(compiler.last.options);
    };
    compiler.last.code.clear();
    compiler.onCall = [&](auto) { noteLastCompile(); };
    Operation operation = isLegacy ? Create(sim::guid::LegacyConvolution, Legacy(convolution))
                                   : Create(sim::guid::Convolution, convolution);
    compiler.onCall = nullptr;
    noteLastCompile();
    if (operation.Result() != S_OK)
        throw std::runtime_error("The convolution is refused. " + compiler.TakeErrors());
    outcome.persistentBytes = operation.RequiredSize("Persistent");
    outcome.temporaryBytes = operation.RequiredSize("Temporary");

    const TensorData input = operation.Input("Input", convolution.InputDesc);
    const TensorData filter = operation.Input("Filter", convolution.FilterDesc, weights);
    const TensorData bias = operation.Input("Bias", convolution.BiasDesc);
    const TensorData output = operation.Output("Output", convolution.OutputDesc);
    outcome.initialization = Trace(operation, &Operation::Initialize);
    outcome.firstExecution = Trace(operation, &Operation::Execute);
    ExpectElements(output, ConvolutionReference(convolution, input, filter, bias));

    const std::span<u8> result = operation.Bytes("Output");
    const std::string first(result.begin(), result.end());
    for (const std::span<u8> bytes : {result, operation.Bytes("Temporary")}) {
        if (!bytes.empty()) std::memset(bytes.data(), 0xFF, bytes.size());
    }
    outcome.secondExecution = Trace(operation, &Operation::Execute);
    EXPECT_EQ(std::memcmp(first.data(), result.data(), result.size()), 0) << "the second execution differs";
    return outcome;
}

}  // namespace ml_test
