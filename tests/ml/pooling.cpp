#include "tests/ml/pooling.h"

#include <cmath>

namespace ml_test {

PoolingCreateDesc DescribeWindows(const Windows& windows) {
    Index output = windows.input;
    for (const std::size_t i : {Spatial::Y, Spatial::X}) {
        const u64 room =
            windows.input[Axis::Height + i] + windows.start[i] + windows.end[i] - windows.size[i];
        output[Axis::Height + i] =
            (room + (windows.roundsUp ? windows.stride[i] - 1 : 0)) / windows.stride[i] + 1;
    }
    return {Packed(windows.input, windows.type, windows.inputLayout, windows.gap),
            Packed(output, windows.type, windows.outputLayout, windows.gap),
            {windows.function, windows.type, windows.stride, windows.size, windows.start, windows.end, 2}};
}

std::function<Expected(const Index&)> PoolingReference(const PoolingAttributes& attributes,
                                                       const TensorData& input) {
    return [=](const Index& index) -> Expected {
        u64 cells = 0;
        double maximum = -INFINITY;
        Sum sum, squares;
        for (u64 i = 0; i < attributes.WindowSize[0]; ++i) {
            Sum sumOfRow, squaresOfRow;
            for (u64 j = 0; j < attributes.WindowSize[1]; ++j) {
                // Before the start of the image, the coordinates wrap around to large values.
                const u64 y = index[2] * attributes.Stride[0] + i - attributes.StartPadding[0];
                const u64 x = index[3] * attributes.Stride[1] + j - attributes.StartPadding[1];
                if (y >= input.Shape().Size[2] || x >= input.Shape().Size[3]) continue;
                const double cell = input(index[0], index[1], y, x);
                maximum = std::max(maximum, cell);
                sumOfRow.Add(cell);
                squaresOfRow.Add(cell * cell);
                ++cells;
            }
            sum.Add(sumOfRow);
            squares.Add(squaresOfRow);
        }
        if (cells == 0) return {0};
        if (attributes.Function == PoolingFunction::Maximum) return {maximum};
        if (attributes.Function == PoolingFunction::Average) {
            const auto [value, tolerance] = sum.Result();
            return {value / static_cast<double>(cells), tolerance / static_cast<double>(cells)};
        }
        const auto [value, tolerance] = squares.Result();
        return {std::sqrt(value), std::sqrt(value + 2 * tolerance) - std::sqrt(value)};
    };
}

sim::Dispatch PoolingTest::ExpectRightPooling(const PoolingCreateDesc& pooling, bool isLegacy) {
    Operation operation =
        isLegacy ? Create(sim::guid::LegacyPooling, Legacy(pooling)) : Create(sim::guid::Pooling, pooling);
    if (operation.Result() != S_OK) throw std::runtime_error("The pooling is refused.");
    const TensorData input = operation.Input("Input", pooling.InputDesc, pixels);
    const TensorData output = operation.Output("Output", pooling.OutputDesc);
    const std::vector<sim::Dispatch> dispatches = RunTwice(operation, {"Output"});
    ExpectElements(output, PoolingReference(pooling.Attributes, input));
    EXPECT_EQ(dispatches.size(), 1u);
    return dispatches.at(0);
}

}  // namespace ml_test
