#include "ml/tensor.h"

#include <limits>
#include <ranges>

namespace BRIVO {

namespace {

// The dimensions of a layout, outermost first. Four-dimensional tensors use the first four places.
using Order = std::array<u8, MaxTensorDimensions>;

struct LayoutOrders {
    TensorLayout layout;
    Order four;
    Order five;
    Order fiveFilled;  // the order for filling in missing strides
};

// A tensor that fits several layouts counts as the first of them.
constexpr LayoutOrders Layouts[] = {
    {TensorLayout::Nchw, {0, 1, 2, 3}, {0, 1, 2, 3, 4}, {0, 1, 2, 3, 4}},
    {TensorLayout::Nhwc, {0, 2, 3, 1}, {0, 2, 3, 4, 1}, {0, 2, 3, 4, 1}},
    {TensorLayout::Nhcw, {0, 2, 1, 3}, {0, 2, 3, 1, 4}, {0, 3, 2, 1, 4}},
};

// Whether the dimension has size 1 and no stride yet.
bool IsUnit(const TensorShape& tensor, std::size_t dimension) {
    return tensor.Size[dimension] == 1 && tensor.Stride[dimension] == 0;
}

// Every operator runs these functions on each of its tensors, so the loops over dimensions are unrolled.
template <class Test>
bool AnyDimension(const TensorShape& tensor, Test test) {
#pragma GCC unroll 5
    for (std::size_t i = 0; i < MaxTensorDimensions; ++i) {
        if (i == tensor.DimensionCount) break;
        if (test(i)) return true;
    }
    return false;
}

template <class Visit>
void ForEachDimension(const TensorShape& tensor, Visit visit) {
#pragma GCC unroll 5
    for (std::size_t i = 0; i < MaxTensorDimensions; ++i) {
        if (i == tensor.DimensionCount) break;
        visit(i);
    }
}

// Whether no stride is smaller than the next one. Skips leading unit dimensions. After one in the middle,
// whose stride is 0, the next stride is not checked, and all later ones must be 0.
bool HasDescendingNeighbors(const TensorShape& tensor, const Order& order) {
    std::size_t place = 0;
    while (place + 1 < order.size() && IsUnit(tensor, order[place])) ++place;
    for (u64 outer = tensor.Stride[order[place]]; place + 1 < order.size(); ++place) {
        if (IsUnit(tensor, order[place])) continue;
        const u64 inner = tensor.Stride[order[place + 1]];
        if (inner > outer) return false;
        outer = inner;
    }
    return true;
}

[[gnu::flatten]] const LayoutOrders* FindLayout(const TensorShape& tensor) {
    if (IsTensorBroadcasted(tensor)) return nullptr;
#pragma GCC unroll 3
    for (const LayoutOrders& orders : Layouts) {
        if (tensor.DimensionCount == 4 && HasDescendingStrides(tensor, orders.layout)) return &orders;
        if (tensor.DimensionCount == 5 && HasDescendingNeighbors(tensor, orders.five)) return &orders;
    }
    return nullptr;
}

}  // namespace

u64 TensorDataTypeSize(TensorDataType type) {
    constexpr u8 Sizes[] = {4, 2, 4, 4, 2, 2, 1, 1};  // in the order of the types
    const auto index = static_cast<u64>(type);
    return index < std::size(Sizes) ? Sizes[index] : 0;
}

u64 TensorElementCount(const TensorShape& tensor) {
    u64 count = tensor.DimensionCount != 0;
    ForEachDimension(tensor, [&](std::size_t i) { count *= tensor.Size[i]; });
    return count;
}

u64 TensorMaxExtent(const TensorShape& tensor) {
    u64 extent = tensor.DimensionCount != 0;
    ForEachDimension(tensor,
                     [&](std::size_t i) { extent = std::max(extent, tensor.Size[i] * tensor.Stride[i]); });
    return extent;
}

u64 TensorSpanInElements(const TensorShape& tensor) {
    u64 span = tensor.DimensionCount != 0;
    ForEachDimension(tensor, [&](std::size_t i) { span += (tensor.Size[i] - 1) * tensor.Stride[i]; });
    return span;
}

[[gnu::flatten]] u64 TensorSpanBytes(const TensorShape& tensor) {
    return TensorSpanInElements(tensor) * TensorDataTypeSize(tensor.DataType);
}

u64 TensorDenseBytes(const TensorShape& tensor) {
    return TensorElementCount(tensor) * TensorDataTypeSize(tensor.DataType);
}

bool TensorHasStrides(const TensorShape& tensor) {
    return AnyDimension(tensor, [&](std::size_t i) { return tensor.Stride[i] != 0; });
}

bool IsTensorBroadcasted(const TensorShape& tensor) {
    return AnyDimension(tensor, [&](std::size_t i) { return tensor.Stride[i] == 0 && tensor.Size[i] != 1; });
}

bool IsTensorStrideAligned(const MetaCommandTensorDesc& tensor) {
    return !AnyDimension(tensor, [&](std::size_t i) {
        const u64 alignment = tensor.StrideAlignment[i];
        return alignment == 0 || (alignment != 1 && tensor.Stride[i] % alignment != 0);  // a division is slow
    });
}

bool AreUnitSizeStridesAscending(const TensorShape& tensor) {
    u64 inner = 0;
    for (std::size_t i = tensor.Dimensions(); i-- > 0;) {
        if (tensor.Size[i] != 1 || tensor.Stride[i] == 0) continue;
        if (tensor.Stride[i] < inner) return false;
        inner = tensor.Stride[i];
    }
    return true;
}

[[gnu::flatten]] bool IsTensorAddressable(const TensorShape& tensor) {
    constexpr u64 Max = std::numeric_limits<i32>::max();
    u64 count = 1, span = 1;
    u64 allBits = 0;  // all factors and products, ORed: a product overflows only if a factor exceeds Max
    ForEachDimension(tensor, [&](std::size_t i) {
        const u64 size = tensor.Size[i], stride = tensor.Stride[i];
        count *= size;
        span += size * stride - stride;
        allBits |= size | stride | size * stride | count;
    });
    return (allBits | span) <= Max;
}

std::span<const u8> DimensionOrder(const TensorShape& tensor, TensorLayout layout) {
    const LayoutOrders& orders = *std::ranges::find(Layouts, layout, &LayoutOrders::layout);
    return std::span(tensor.DimensionCount == 4 ? orders.four : orders.fiveFilled).first(tensor.Dimensions());
}

bool HasDescendingStrides(const TensorShape& tensor, TensorLayout layout) {
    u64 outer = std::numeric_limits<u64>::max();
#pragma GCC unroll 5
    for (const u8 dimension : DimensionOrder(tensor, layout)) {
        if (tensor.Stride[dimension] == 0) continue;
        if (tensor.Stride[dimension] > outer) return false;
        outer = tensor.Stride[dimension];
    }
    return true;
}

void CompleteStrides(TensorShape& tensor, TensorLayout layout) {
    u64 packed = 1;
    for (const u8 dimension : DimensionOrder(tensor, layout) | std::views::reverse) {
        if (IsUnit(tensor, dimension)) tensor.Stride[dimension] = packed;
        packed = tensor.Stride[dimension] * tensor.Size[dimension];
    }
}

TensorLayout GetTensorLayout(const TensorShape& tensor) {
    const LayoutOrders* orders = FindLayout(tensor);
    return orders != nullptr ? orders->layout : TensorLayout::Other;
}

[[gnu::flatten]] void FillPackedTensorStrides(TensorShape& tensor) {
    if (const LayoutOrders* orders = FindLayout(tensor)) CompleteStrides(tensor, orders->layout);
}

MetaCommandTensorDesc ConvertLegacyTensorDesc(const LegacyTensorDesc& legacy) {
    constexpr PerDimension AnyStride{1, 1, 1, 1, 1};
    constexpr u64 BaseAlignment = 4;
    const TensorShape shape{legacy.DataType, legacy.Flags, legacy.DimensionCount, legacy.Size, legacy.Stride};
    return {shape, AnyStride, BaseAlignment, TensorMaxExtent(shape)};
}

MetaCommandOptionalTensorDesc ConvertLegacyOptionalTensorDesc(const LegacyOptionalTensorDesc& legacy) {
    return {ConvertLegacyTensorDesc(legacy), legacy.IsNull};
}

}  // namespace BRIVO
