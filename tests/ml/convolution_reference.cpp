#include "tests/ml/convolution_reference.h"

#include <memory>

namespace ml_test {

namespace {

// The elements without gaps, channels last, which is fast to read: the layers of the tuning tables have many
// millions of terms.
struct ChannelsLast {
    explicit ChannelsLast(const TensorData& data)
        : channels(data.Shape().Size[1]), height(data.Shape().Size[2]), width(data.Shape().Size[3]) {
        values.resize(data.Shape().Size[0] * height * width * channels);
        double* first = values.data();
        ForEachIndex(data.Shape(), [&](const Index& index) {
            const auto [n, c, y, x] = index;
            first[Pixel(n, y, x) + c] = data(index);
        });
    }
    u64 Pixel(u64 n, u64 y, u64 x) const { return ((n * height + y) * width + x) * channels; }

    u64 channels, height, width;
    std::vector<double> values;
};

}  // namespace

std::function<Expected(const Index&)> ConvolutionReference(const ConvolutionCreateDesc& convolution,
                                                           const TensorData& input, const TensorData& filter,
                                                           const TensorData& bias, double termError) {
    const auto pixels = std::make_shared<ChannelsLast>(input),
               weights = std::make_shared<ChannelsLast>(filter);
    return [=](const Index& index) {
        const auto [n, k, row, column] = index;
        const ConvolutionAttributes& attributes = convolution.Attributes;
        const u64 *size = convolution.OutputDesc.Size.data(), *stride = attributes.Stride.data();
        const u64 *dilation = attributes.Dilation.data(), *padding = attributes.StartPadding.data();
        const ChannelsLast &image = *pixels, &window = *weights;
        const double* inGroup = image.values.data() + k / (size[1] / attributes.GroupCount) * window.channels;
        const double* firstWeight = window.values.data();
        const bool hasWindow =
            row + attributes.OutputPadding[2] < size[2] && column + attributes.OutputPadding[3] < size[3];
        Sum sum(termError);
        for (u64 tapY = 0; hasWindow && tapY < window.height; ++tapY) {
            for (u64 tapX = 0; tapX < window.width; ++tapX) {
                const u64 y = row * stride[0] + tapY * dilation[0] - padding[0];
                const u64 x = column * stride[1] + tapX * dilation[1] - padding[1];
                if (y >= image.height || x >= image.width) continue;
                sum.AddProducts(inGroup + image.Pixel(n, y, x), firstWeight + window.Pixel(k, tapY, tapX),
                                window.channels);
            }
        }
        if (convolution.BiasDesc.IsNull == 0) sum.Add(bias(0, k, 0, 0));
        return sum.Through(attributes.Activation);
    };
}

}  // namespace ml_test
