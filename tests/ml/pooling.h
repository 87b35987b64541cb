#pragma once

#include "tests/ml/operator_test.h"

namespace ml_test {

// The properties of a pooling. Pairs are {y, x}. The output has an element for every window that fits, and
// with `roundsUp` also for an incomplete last one.
struct Windows {
    PoolingFunction function = PoolingFunction::Maximum;
    Index input = {2, 3, 7, 9};
    PerSpatialAxis size = {3, 2}, stride = {2, 3}, start = {}, end = {};
    bool roundsUp = false;
    TensorDataType type = Float;
    TensorLayout inputLayout = Nchw, outputLayout = inputLayout;
    u64 gap = 0;
};
PoolingCreateDesc DescribeWindows(const Windows& windows);

class PoolingTest : public OperatorTest {
  protected:
    // Runs the pooling and compares its output with the reference. Returns its only dispatch.
    sim::Dispatch ExpectRightPooling(const PoolingCreateDesc& pooling, bool isLegacy = false);
    Range pixels;
};

std::function<Expected(const Index&)> PoolingReference(const PoolingAttributes& attributes,
                                                       const TensorData& input);

}  // namespace ml_test
