#pragma once

#include <functional>

#include "base/bytes.h"
#include "base/failure.h"
#include "ml/tensor.h"

// What the descriptions of all operators have in common. Each is a template over the type of its tensors, so
// that one structure serves creation, the capability query and, except for pooling, the operator's first
// GUID, whose tensors have an older form. A description consists of its tensors, followed by `Attributes`.
// `Tensors()` lists the tensors in their order, with null for the absent ones.

namespace BRIVO {

template <class Tensor, std::size_t Count>
using TensorList = std::array<const Tensor*, Count>;

// The size of a description in the application's memory, where it has no padding at its end.
template <class Description>
constexpr std::size_t PackedSize() {
    if constexpr (requires { sizeof(Description::Attributes); }) {
        return sizeof(Description) - sizeof(Description::Attributes) % alignof(Description);
    } else {
        return sizeof(Description);
    }
}

// A given size of 0 means that the caller did not state it.
constexpr bool IsTooSmall(std::size_t givenSize, std::size_t neededSize) {
    return givenSize != 0 && givenSize < neededSize;
}

template <class Description>
Description ReadDescription(const void* bytes) {
    Description description{};
    std::memcpy(static_cast<void*>(&description), bytes, PackedSize<Description>());
    return description;
}

// Whether the test holds for any of the tensors. AnyTensor and AllTensors skip absent tensors.
template <class Tensor, std::size_t Count, class Test>
bool AnyTensor(const TensorList<Tensor, Count>& tensors, Test test) {
    return std::ranges::any_of(tensors,
                               [&](const Tensor* tensor) { return tensor && std::invoke(test, *tensor); });
}
template <class Tensor, std::size_t Count, class Test>
bool AllTensors(const TensorList<Tensor, Count>& tensors, Test test) {
    return !AnyTensor(tensors, std::not_fn(test));
}

template <class Description>
void FillAllPackedStrides(Description& description) {
    for (const MetaCommandTensorDesc* tensor : description.Tensors()) {
        if (tensor != nullptr) FillPackedTensorStrides(const_cast<MetaCommandTensorDesc&>(*tensor));
    }
}

// Rules that several operators have.

inline bool IsEmptyTensor(const TensorShape& tensor) {
    return TensorElementCount(tensor) == 0;
}
inline bool IsFourDimensional(const TensorShape& tensor) {
    return tensor.DimensionCount == OperatorDimensions;
}
inline bool IsNchw(const TensorShape& tensor) {
    return GetTensorLayout(tensor) == TensorLayout::Nchw;
}

// Whether the type is one of the two that kernels can compute with.
constexpr bool IsFloatingPoint(TensorDataType type) {
    return type == TensorDataType::Float32 || type == TensorDataType::Float16;
}

// Whether all tensors have four dimensions and the operator's precision, and kernels support that precision.
template <class Description>
bool HasUniformTensors(const Description& description) {
    const TensorDataType precision = description.Attributes.Precision;
#pragma GCC unroll 4
    for (const TensorShape* tensor : description.Tensors()) {
        if (tensor != nullptr && (tensor->DataType != precision || !IsFourDimensional(*tensor))) return false;
    }
    return IsFloatingPoint(precision);
}

// Whether the strides rule out the tensor. At creation it must not be broadcast. In a query it must have no
// strides at all, because the query's result says which ones are allowed.
inline bool HasRefusedStrides(const MetaCommandQueryTensorDesc& tensor) {
    return TensorHasStrides(tensor);
}
inline bool HasRefusedStrides(const MetaCommandTensorDesc& tensor) {
    return IsTensorBroadcasted(tensor);
}

// Validation functions return an HRESULT and do not throw: "not supported" is an ordinary result of a query.
constexpr HRESULT SupportedIf(bool isSupported) {
    return isSupported ? S_OK : DXGI_ERROR_UNSUPPORTED;
}
inline void RefuseUnless(bool isSupported) {
    ThrowIfFailed(SupportedIf(isSupported));
}

}  // namespace BRIVO
