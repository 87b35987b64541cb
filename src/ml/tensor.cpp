#include "ml/tensor.h"

namespace BRIVO {

namespace {

// The dimensions of a layout, outermost first. Four-dimensional tensors use the first four places.
using Order = std::array<u8, MaxTensorDimensions>;

struct LayoutOrders {
    TensorLayout layout;
    Order four;
    Order five;
    Order fiveFilled;  // in which missing strides are worked out
};

// A tensor that fits several layouts has the first of them.
constexpr LayoutOrders Layouts[] = {
    {TensorLayout::Nchw, {0, 1, 2, 3}, {0, 1, 2, 3, 4}, {0, 1, 2, 3, 4}},
    {TensorLayout::Nhwc, {0, 2, 3, 1}, {0, 2, 3, 4, 1}, {0, 2, 3, 4, 1}},
    {TensorLayout::Nhcw, {0, 2, 1, 3}, {0, 2, 3, 1, 4}, {0, 3, 2, 1, 4}},
};

// Five dimensions are compared in pairs of neighbours: behind a unit dimension any stride will do.
bool HasDescendingNeighbours(const TensorShape& tensor, const Order& order) {
    std::size_t place = 0;
    while (place + 1 < order.size() && IsUnitDimension(tensor, order[place])) ++place;
    for (u64 outer = tensor.Stride[order[place]]; place + 1 < order.size(); ++place) {
        if (IsUnitDimension(tensor, order[place])) continue;
        const u64 inner = tensor.Stride[order[place + 1]];
        if (inner > outer) return false;
        outer = inner;
    }
    return true;
}

const LayoutOrders* FindLayout(const TensorShape& tensor) {
    if (IsTensorBroadcasted(tensor)) return nullptr;
    for (const LayoutOrders& orders : Layouts) {
        if (tensor.DimensionCount == 4 && HasDescendingStrides(tensor, orders.layout)) return &orders;
        if (tensor.DimensionCount == 5 && HasDescendingNeighbours(tensor, orders.five)) return &orders;
    }
    return nullptr;
}

}  // namespace

u64 TensorMaxExtent(const TensorShape& tensor) {
    u64 extent = tensor.DimensionCount != 0;
    ForEachDimension(tensor,
                     [&](std::size_t i) { extent = std::max(extent, tensor.Size[i] * tensor.Stride[i]); });
    return extent;
}

u64 TensorDenseBytes(const TensorShape& tensor) {
    return TensorElementCount(tensor) * TensorDataTypeSize(tensor.DataType);
}

bool TensorHasStrides(const TensorShape& tensor) {
    return AnyDimension(tensor, [&](std::size_t i) { return tensor.Stride[i] != 0; });
}

std::span<const u8> DimensionOrder(const TensorShape& tensor, TensorLayout layout) {
    const LayoutOrders& orders = *std::ranges::find(Layouts, layout, &LayoutOrders::layout);
    return std::span(tensor.DimensionCount == 4 ? orders.four : orders.fiveFilled).first(tensor.Dimensions());
}

bool HasDescendingStrides(const TensorShape& tensor, TensorLayout layout) {
    return HasDescendingStrides(tensor, DimensionOrder(tensor, layout));
}

void CompleteStrides(TensorShape& tensor, TensorLayout layout) {
    CompleteStrides(tensor, DimensionOrder(tensor, layout));
}

TensorLayout GetTensorLayout(const TensorShape& tensor) {
    const LayoutOrders* orders = FindLayout(tensor);
    return orders != nullptr ? orders->layout : TensorLayout::Other;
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
