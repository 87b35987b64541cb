#pragma once

#include <functional>
#include <span>
#include <vector>

#include "ml/activation.h"
#include "ml/description.h"

// Tensors as applications describe and fill them, and the plain arithmetic that results are compared with.
// None of it calls the driver.

namespace ml_test {

using namespace BRIVO;
using Tensor = MetaCommandTensorDesc;
using Index = std::array<u64, 4>;  // also sizes and strides: batch, channel, height, width

inline constexpr auto Float = TensorDataType::Float32, Half = TensorDataType::Float16;
inline constexpr auto Nchw = TensorLayout::Nchw, Nhwc = TensorLayout::Nhwc;

// Each stride but the innermost leaves `gap` elements unused.
Tensor Packed(const Index& size, TensorDataType type = Float, TensorLayout layout = Nchw, u64 gap = 0);
Tensor Strided(const Index& size, const Index& stride, TensorDataType type = Float);
Tensor WithFlags(Tensor tensor, TensorFlags flags);
MetaCommandOptionalTensorDesc Present(const Tensor& tensor);
MetaCommandOptionalTensorDesc Absent();

// The same tensor as the operators' first GUIDs describe it, and as a query does. A query's strides are 0.
LegacyTensorDesc Legacy(const Tensor& tensor);
LegacyOptionalTensorDesc Legacy(const MetaCommandOptionalTensorDesc& tensor);
MetaCommandQueryTensorDesc ForQuery(const Tensor& tensor);
MetaCommandQueryOptionalTensorDesc ForQuery(const MetaCommandOptionalTensorDesc& tensor);

constexpr MetaCommandOptionalActivation Activated(ActivationFunction function, f32 first = 0,
                                                  f32 second = 0) {
    return {{static_cast<u64>(function), first, second}, 0};
}
inline constexpr MetaCommandOptionalActivation NoActivation{{}, 1};

// One of each function that kernels have, with parameters that tell them apart. No slope is above 2, except
// at the step of ThresholdedRelu.
std::span<const MetaCommandOptionalActivation> AllActivations();
double Activate(const MetaCommandOptionalActivation& activation, double x);

// The bytes of a creation structure as an application passes them: without padding at the end.
template <class Description>
std::vector<u8> BytesOf(const Description& description) {
    const auto* bytes = reinterpret_cast<const u8*>(&description);
    return {bytes, bytes + PackedSize<Description>()};
}

void ForEachIndex(const TensorShape& tensor, const std::function<void(const Index&)>& visit);

// The limits of random values.
struct Range {
    double least = -1, most = 1;
};

// The elements of a tensor in its memory.
class TensorData {
  public:
    TensorData(const TensorShape& tensor, std::span<u8> memory) : tensor_(tensor), memory_(memory) {}

    const TensorShape& Shape() const { return tensor_; }
    double operator()(const Index& index) const;
    double operator()(u64 n, u64 c, u64 h, u64 w) const { return (*this)({n, c, h, w}); }
    void Set(const Index& index, double value) const;
    // Leaves the gaps unchanged.
    void FillRandomly(u32 seed, const Range& values = {}) const;
    // The bytes of an element; throws when they are outside the memory.
    std::span<u8> Element(const Index& index) const;

  private:
    TensorShape tensor_;
    std::span<u8> memory_;
};

// The expected value of an element, and the largest error that rounding may cause.
struct Expected {
    double value;
    double tolerance = 0;
};

// A sum that a kernel computes in single precision, in any order.
class Sum {
  public:
    Sum() = default;
    // For a kernel with a relative error of up to `termError` in each term.
    explicit Sum(double termError) : termError_(termError) {}

    void Add(double term);
    void Add(const Sum& part);  // a partial sum that the kernel computes separately
    void AddProducts(const double* left, const double* right, u64 count);
    Expected Result() const;
    Expected Through(const MetaCommandOptionalActivation& activation) const;

  private:
    double termError_ = 0;
    double value_ = 0;
    double magnitude_ = 0;
    u64 terms_ = 0;
    u64 termsOfLongestPart_ = 0;
};

// Compares all elements with the reference, and allows for the rounding to the tensor's type too. Reports the
// first few that differ.
void ExpectElements(const TensorData& data, const std::function<Expected(const Index&)>& reference);

}  // namespace ml_test
