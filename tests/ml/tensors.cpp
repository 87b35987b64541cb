#include "tests/ml/tensors.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace ml_test {

namespace {

__extension__ using f16 = _Float16;

constexpr double FloatEpsilon = 0x1p-23, HalfEpsilon = 0x1p-10, SmallestHalf = 0x1p-24;

}  // namespace

Tensor Strided(const Index& size, const Index& stride, TensorDataType type) {
    Tensor tensor{{type, TensorFlags::None, 4}, {1, 1, 1, 1, 1}, 4, 1};
    for (std::size_t i = 0; i < size.size(); ++i) {
        tensor.Size[i] = size[i];
        tensor.Stride[i] = stride[i];
        tensor.PhysicalSizeInElements += (size[i] - 1) * stride[i];
    }
    return tensor;
}

Tensor Packed(const Index& size, TensorDataType type, TensorLayout layout, u64 gap) {
    using namespace Axis;
    const Index innermostFirst =
        layout == Nhwc ? Index{Channel, Width, Height, Batch} : Index{Width, Height, Channel, Batch};
    Index stride{};
    u64 next = 1;
    for (const u64 dimension : innermostFirst) {
        stride[dimension] = next;
        next = next * size[dimension] + gap;
    }
    return Strided(size, stride, type);
}

Tensor WithFlags(Tensor tensor, TensorFlags flags) {
    tensor.Flags = flags;
    return tensor;
}

MetaCommandOptionalTensorDesc Present(const Tensor& tensor) {
    return {tensor, 0};
}

MetaCommandOptionalTensorDesc Absent() {
    return {{}, 1};
}

LegacyTensorDesc Legacy(const Tensor& tensor) {
    return {tensor.DataType, 0, tensor.Flags, tensor.DimensionCount, tensor.Size, tensor.Stride};
}

LegacyOptionalTensorDesc Legacy(const MetaCommandOptionalTensorDesc& tensor) {
    return {Legacy(static_cast<const Tensor&>(tensor)), tensor.IsNull};
}

MetaCommandQueryTensorDesc ForQuery(const Tensor& tensor) {
    return {tensor.DataType, tensor.Flags, tensor.DimensionCount, tensor.Size, {}};
}

MetaCommandQueryOptionalTensorDesc ForQuery(const MetaCommandOptionalTensorDesc& tensor) {
    return {ForQuery(static_cast<const Tensor&>(tensor)), tensor.IsNull};
}

std::span<const MetaCommandOptionalActivation> AllActivations() {
    using enum ActivationFunction;
    static constexpr MetaCommandOptionalActivation All[] = {
        Activated(Elu, 0.75f),
        Activated(HardSigmoid, 0.25f, 0.625f),
        Activated(Identity),
        Activated(LeakyRelu, 0.125f),
        Activated(Linear, -1.5f, 0.25f),
        Activated(ParameterizedRelu, 0.375f),
        Activated(ParametricSoftplus, 0.5f, 1.5f),
        Activated(Relu),
        Activated(ScaledElu, 1.5f, 1.25f),
        Activated(ScaledTanh, 1.75f, 0.5f),
        Activated(Sigmoid),
        Activated(Softplus, 2),
        Activated(Softsign),
        Activated(Tanh),
        Activated(ThresholdedRelu, 0.5f),
    };
    return All;
}

double Activate(const MetaCommandOptionalActivation& activation, double x) {
    using enum ActivationFunction;
    const double a = activation.First, b = activation.Second;
    switch (activation.IsNull != 0 ? None : static_cast<ActivationFunction>(activation.Function)) {
        case Elu:
            return x > 0 ? x : a * (std::exp(x) - 1);
        case HardSigmoid:
            return std::max(0.0, std::min(a * x + b, 1.0));
        case LeakyRelu:
        case ParameterizedRelu:
            return x > 0 ? x : a * x;
        case Linear:
            return a * x + b;
        case ParametricSoftplus:
            return a * std::log(1 + std::exp(b * x));
        case Relu:
            return std::max(x, 0.0);
        case ScaledElu:
            return x > 0 ? b * x : b * a * (std::exp(x) - 1);
        case ScaledTanh:
            return a * std::tanh(b * x);
        case Sigmoid:
            return 1 / (1 + std::exp(-x));
        case Softplus:
            return std::log(1 + std::exp(a * x)) / a;
        case Softsign:
            return x / (1 + std::abs(x));
        case Tanh:
            return std::tanh(x);
        case ThresholdedRelu:
            return x > a ? x : 0;
        default:
            return x;
    }
}

void ForEachIndex(const TensorShape& tensor, const std::function<void(const Index&)>& visit) {
    for (u64 n = 0; n < tensor.Size[0]; ++n) {
        for (u64 c = 0; c < tensor.Size[1]; ++c) {
            for (u64 h = 0; h < tensor.Size[2]; ++h) {
                for (u64 w = 0; w < tensor.Size[3]; ++w) visit({n, c, h, w});
            }
        }
    }
}

// Optimized, because the reference computations spend their time here.
[[gnu::optimize("O2"), gnu::flatten]] std::span<u8> TensorData::Element(const Index& index) const {
    const u64 size = tensor_.DataType == Half ? sizeof(f16) : sizeof(f32);
    const u64 *at = index.data(), *stride = tensor_.Stride.data();
    const u64 offset = size * (at[0] * stride[0] + at[1] * stride[1] + at[2] * stride[2] + at[3] * stride[3]);
    if (offset + size > memory_.size())
        throw std::out_of_range("The element is outside the tensor's memory.");
    return {memory_.data() + offset, size};
}

double TensorData::operator()(const Index& index) const {
    const u8* bytes = Element(index).data();
    return tensor_.DataType == Half ? static_cast<double>(base::Load<f16>(bytes)) : base::Load<f32>(bytes);
}

void TensorData::Set(const Index& index, double value) const {
    u8* bytes = Element(index).data();
    if (tensor_.DataType == Half) return base::Store<f16>(bytes, 0, static_cast<f16>(value));
    base::Store<f32>(bytes, 0, static_cast<f32>(value));
}

void TensorData::FillRandomly(u32 seed, const Range& values) const {
    std::mt19937 random(seed);
    const double step = (values.most - values.least) * 0x1p-32;
    ForEachIndex(tensor_, [&](const Index& index) { Set(index, values.least + random() * step); });
}

void Sum::Add(double term) {
    value_ += term;
    magnitude_ += std::abs(term);
    ++terms_;
}

void Sum::Add(const Sum& part) {
    value_ += part.value_;
    magnitude_ += part.magnitude_;
    ++terms_;
    termsOfLongestPart_ = std::max(termsOfLongestPart_, part.terms_);
}

// Optimized, like `Element`.
[[gnu::optimize("O2")]] void Sum::AddProducts(const double* left, const double* right, u64 count) {
    double value = 0, magnitude = 0;
    for (u64 i = 0; i < count; ++i) {
        value += left[i] * right[i];
        magnitude += __builtin_fabs(left[i] * right[i]);
    }
    value_ += value;
    magnitude_ += magnitude;
    terms_ += count;
}

// Each addition rounds once; the products and a scale that the kernel applies at the end round too.
Expected Sum::Result() const {
    return {value_,
            (static_cast<double>(terms_ + termsOfLongestPart_ + 2) * FloatEpsilon + termError_) * magnitude_};
}

Expected Sum::Through(const MetaCommandOptionalActivation& activation) const {
    const auto [sum, error] = Result();
    if (activation.IsNull != 0) return {sum, error};
    constexpr double OfTheFunction = 16 * FloatEpsilon;
    const double value = Activate(activation, sum);
    const double moved = std::max(std::abs(Activate(activation, sum - error) - value),
                                  std::abs(Activate(activation, sum + error) - value));
    return {value, moved + OfTheFunction * (1 + std::abs(value))};
}

void ExpectElements(const TensorData& data, const std::function<Expected(const Index&)>& reference) {
    constexpr u64 MaxReports = 3;
    const bool isHalf = data.Shape().DataType == Half;
    u64 wrong = 0;
    ForEachIndex(data.Shape(), [&](const Index& index) {
        const auto [value, tolerance] = reference(index);
        const double rounding =
            isHalf ? HalfEpsilon * std::abs(value) + SmallestHalf : FloatEpsilon * std::abs(value);
        if (std::abs(data(index) - value) <= tolerance + rounding || ++wrong > MaxReports) return;
        ADD_FAILURE() << "element " << testing::PrintToString(index) << " is " << data(index) << ", not "
                      << value;
    });
    EXPECT_EQ(wrong, 0u) << "elements differ";
}

}  // namespace ml_test
