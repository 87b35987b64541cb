#pragma once

#include <algorithm>
#include <array>
#include <limits>
#include <span>
#include <utility>

#include "base/types.h"

// How applications describe a tensor, and what follows from such a description. Nothing here fails or reads
// more than the five dimensions that a description has room for.

namespace BRIVO {

// Also the precision of an operator.
enum class TensorDataType : u64 { Float32, Float16, Uint32, Int32, Uint16, Int16, Uint8, Int8 };

enum class TensorFlags : u64 {
    None,
    Static,   // the same contents in every execution
    Managed,  // handed over at initialization and kept in the persistent resource
};

// The order of the dimensions in memory, outermost first.
enum class TensorLayout : u64 { Nchw, Nhcw, Nhwc, Other };

// The dimensions of a four-dimensional tensor, the only sort that operators take.
namespace Axis {
inline constexpr std::size_t Batch = 0, Channel = 1, Height = 2, Width = 3;
}
inline constexpr std::size_t OperatorDimensions = 4;
inline constexpr std::size_t MaxTensorDimensions = 5;

using PerDimension = std::array<u64, MaxTensorDimensions>;

// Strides, paddings and sizes of a window that moves over an image.
namespace Spatial {
inline constexpr std::size_t Y = 0, X = 1;
}
using PerSpatialAxis = std::array<u64, 3>;

// A tensor in a capability query, and the head of one at creation.
struct MetaCommandQueryTensorDesc {
    TensorDataType DataType;
    TensorFlags Flags;
    u64 DimensionCount;
    PerDimension Size;
    PerDimension Stride;  // in elements; 0 repeats one element along the dimension

    std::size_t Dimensions() const { return std::min<u64>(DimensionCount, MaxTensorDimensions); }
    bool IsManaged() const { return Flags == TensorFlags::Managed; }
};
using TensorShape = MetaCommandQueryTensorDesc;

struct MetaCommandTensorDesc : TensorShape {
    PerDimension StrideAlignment;
    u64 BaseAlignmentInBytes;
    u64 PhysicalSizeInElements;
};

// A tensor of the operators' first GUIDs.
struct LegacyTensorDesc {
    TensorDataType DataType;
    u64 Layout;
    TensorFlags Flags;
    u64 DimensionCount;
    PerDimension Size;
    PerDimension Stride;
};

// The description of an absent tensor may hold anything.
template <class Tensor>
struct OptionalTensor : Tensor {
    u64 IsNull;

    bool IsPresent() const { return IsNull == 0; }
    bool IsManaged() const { return IsPresent() && this->Flags == TensorFlags::Managed; }
    const Tensor* OrNull() const { return IsPresent() ? this : nullptr; }
};
using MetaCommandOptionalTensorDesc = OptionalTensor<MetaCommandTensorDesc>;
using MetaCommandQueryOptionalTensorDesc = OptionalTensor<MetaCommandQueryTensorDesc>;
using LegacyOptionalTensorDesc = OptionalTensor<LegacyTensorDesc>;

static_assert(sizeof(MetaCommandQueryTensorDesc) == 104 && sizeof(MetaCommandQueryOptionalTensorDesc) == 112);
static_assert(sizeof(MetaCommandTensorDesc) == 160 && sizeof(MetaCommandOptionalTensorDesc) == 168);
static_assert(sizeof(LegacyTensorDesc) == 112 && sizeof(LegacyOptionalTensorDesc) == 120);

// Every operator asks all of this for each of its tensors, so these rules are inline and their loops unrolled.
template <class Test>
[[gnu::always_inline]] inline bool AnyDimension(const TensorShape& tensor, Test test) {
#pragma GCC unroll 5
    for (std::size_t i = 0; i < MaxTensorDimensions; ++i) {
        if (i == tensor.DimensionCount) break;
        if (test(i)) return true;
    }
    return false;
}

template <class Visit>
[[gnu::always_inline]] inline void ForEachDimension(const TensorShape& tensor, Visit visit) {
#pragma GCC unroll 5
    for (std::size_t i = 0; i < MaxTensorDimensions; ++i) {
        if (i == tensor.DimensionCount) break;
        visit(i);
    }
}

// A dimension that says nothing of the layout.
inline bool IsUnitDimension(const TensorShape& tensor, std::size_t dimension) {
    return tensor.Size[dimension] == 1 && tensor.Stride[dimension] == 0;
}

// Bytes of an element; 0 for what is no type.
inline u64 TensorDataTypeSize(TensorDataType type) {
    using enum TensorDataType;
    switch (type) {
        case Float32:
        case Uint32:
        case Int32:
            return 4;
        case Float16:
        case Uint16:
        case Int16:
            return 2;
        case Uint8:
        case Int8:
            return 1;
    }
    return 0;
}

// These are 0 for a tensor without dimensions.
inline u64 TensorElementCount(const TensorShape& tensor) {
    u64 count = tensor.DimensionCount != 0;
    ForEachDimension(tensor, [&](std::size_t i) { count *= tensor.Size[i]; });
    return count;
}
// From the first element to the last.
inline u64 TensorSpanInElements(const TensorShape& tensor) {
    u64 span = tensor.DimensionCount != 0;
    ForEachDimension(tensor, [&](std::size_t i) { span += (tensor.Size[i] - 1) * tensor.Stride[i]; });
    return span;
}
inline u64 TensorSpanBytes(const TensorShape& tensor) {
    return TensorSpanInElements(tensor) * TensorDataTypeSize(tensor.DataType);
}
inline u64 OptionalSpanBytes(const MetaCommandOptionalTensorDesc& tensor) {
    return tensor.IsPresent() ? TensorSpanBytes(tensor) : 0;
}
u64 TensorMaxExtent(const TensorShape& tensor);   // the largest size times stride, 1 at least
u64 TensorDenseBytes(const TensorShape& tensor);  // of the elements without gaps

bool TensorHasStrides(const TensorShape& tensor);

inline bool IsTensorBroadcasted(const TensorShape& tensor) {
    return AnyDimension(tensor, [&](std::size_t i) { return tensor.Stride[i] == 0 && tensor.Size[i] != 1; });
}

inline bool IsTensorStrideAligned(const MetaCommandTensorDesc& tensor) {
    return !AnyDimension(tensor, [&](std::size_t i) {
        const u64 alignment = tensor.StrideAlignment[i];
        return alignment == 0 || (alignment != 1 && tensor.Stride[i] % alignment != 0);  // a division is slow
    });
}

// Of the dimensions of size 1 that have a stride, no outer one has a smaller stride than an inner one.
inline bool AreUnitSizeStridesAscending(const TensorShape& tensor) {
    u64 outer = std::numeric_limits<u64>::max();
    return !AnyDimension(tensor, [&](std::size_t i) {
        return tensor.Size[i] == 1 && tensor.Stride[i] != 0 && tensor.Stride[i] > std::exchange(outer, tensor.Stride[i]);
    });
}

// Kernels count elements in 32-bit integers. False for a tensor that is too large for them, in its elements
// or in the memory that it covers; for all others none of the products above overflows.
inline bool IsTensorAddressable(const TensorShape& tensor) {
    constexpr u64 Most = std::numeric_limits<i32>::max();
    u64 count = 1, span = 1;
    u64 allBits = 0;  // a product can only overflow when one of its factors has left a high bit here
    ForEachDimension(tensor, [&](std::size_t i) {
        const u64 size = tensor.Size[i], stride = tensor.Stride[i];
        count *= size;
        span += size * stride - stride;
        allBits |= size | stride | size * stride | count;
    });
    return (allBits | span) <= Most;
}

// `order` lists the dimensions, outermost first. Strides of 0 do not count.
inline bool HasDescendingStrides(const TensorShape& tensor, std::span<const u8> order) {
    u64 outer = std::numeric_limits<u64>::max();
#pragma GCC unroll 5
    for (const u8 dimension : order) {
        if (tensor.Stride[dimension] == 0) continue;
        if (tensor.Stride[dimension] > outer) return false;
        outer = tensor.Stride[dimension];
    }
    return true;
}

// Gives dimensions of size 1 that came without a stride the one that they have in a packed tensor.
inline void CompleteStrides(TensorShape& tensor, std::span<const u8> order) {
    u64 packed = 1;
#pragma GCC unroll 5
    for (std::size_t place = order.size(); place > 0; --place) {
        const u8 dimension = order[place - 1];
        if (IsUnitDimension(tensor, dimension)) tensor.Stride[dimension] = packed;
        packed = tensor.Stride[dimension] * tensor.Size[dimension];
    }
}

// These three take a layout other than `Other`, and a tensor of four or five dimensions.
std::span<const u8> DimensionOrder(const TensorShape& tensor, TensorLayout layout);  // outermost first
bool HasDescendingStrides(const TensorShape& tensor, TensorLayout layout);
void CompleteStrides(TensorShape& tensor, TensorLayout layout);

TensorLayout GetTensorLayout(const TensorShape& tensor);

// Of nearly all tensors: what asks for it needs no search through the layouts.
inline constexpr u8 FourDimensionalNchw[] = {Axis::Batch, Axis::Channel, Axis::Height, Axis::Width};

inline bool IsFourDimensional(const TensorShape& tensor) {
    return tensor.DimensionCount == OperatorDimensions;
}
inline bool IsNchw(const TensorShape& tensor) {
    if (!IsFourDimensional(tensor)) return GetTensorLayout(tensor) == TensorLayout::Nchw;
    return !IsTensorBroadcasted(tensor) && HasDescendingStrides(tensor, FourDimensionalNchw);
}

// `CompleteStrides` in the tensor's own layout, if it has one.
inline void FillPackedTensorStrides(TensorShape& tensor) {
    if (IsFourDimensional(tensor) && IsNchw(tensor)) return CompleteStrides(tensor, FourDimensionalNchw);
    const TensorLayout layout = GetTensorLayout(tensor);
    if (layout != TensorLayout::Other) CompleteStrides(tensor, layout);
}

MetaCommandTensorDesc ConvertLegacyTensorDesc(const LegacyTensorDesc& legacy);
MetaCommandOptionalTensorDesc ConvertLegacyOptionalTensorDesc(const LegacyOptionalTensorDesc& legacy);

}  // namespace BRIVO
