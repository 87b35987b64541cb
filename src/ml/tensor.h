#pragma once

#include <algorithm>
#include <array>
#include <span>

#include "base/types.h"

// How applications describe a tensor, and functions that derive values from such a description. None of them
// fails, or reads more than the five dimensions that a description has room for.

namespace BRIVO {

// The type of a tensor's elements, or the precision of an operator.
enum class TensorDataType : u64 { Float32, Float16, Uint32, Int32, Uint16, Int16, Uint8, Int8 };

enum class TensorFlags : u64 {
    None,
    Static,   // the same contents in every execution
    Managed,  // copied into the persistent resource at initialization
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

// The axes of an image, for the strides, paddings and sizes of a window that moves over it.
namespace Spatial {
inline constexpr std::size_t Y = 0, X = 1;
}
using PerSpatialAxis = std::array<u64, 3>;

// A tensor as a capability query describes it. The description at creation begins with the same fields.
struct MetaCommandQueryTensorDesc {
    TensorDataType DataType;
    TensorFlags Flags;
    u64 DimensionCount;
    PerDimension Size;
    PerDimension Stride;  // in elements; 0 if not given, or to repeat one element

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

// The size of an element in bytes; 0 for an unknown type.
u64 TensorDataTypeSize(TensorDataType type);

// These are 0 for a tensor without dimensions.
u64 TensorElementCount(const TensorShape& tensor);
u64 TensorMaxExtent(const TensorShape& tensor);       // the largest product size * stride, at least 1
u64 TensorSpanInElements(const TensorShape& tensor);  // from the first element to the last
u64 TensorSpanBytes(const TensorShape& tensor);
u64 TensorDenseBytes(const TensorShape& tensor);  // of the elements without gaps
inline u64 OptionalSpanBytes(const MetaCommandOptionalTensorDesc& tensor) {
    return tensor.IsPresent() ? TensorSpanBytes(tensor) : 0;
}

bool TensorHasStrides(const TensorShape& tensor);
bool IsTensorBroadcasted(const TensorShape& tensor);
bool IsTensorStrideAligned(const MetaCommandTensorDesc& tensor);
// Whether the strides of dimensions of size 1 never decrease from the inside out. Missing ones are ignored.
bool AreUnitSizeStridesAscending(const TensorShape& tensor);
// Whether kernels, which count elements in 32-bit integers, can address the tensor: its elements and the
// memory that it covers. If so, none of the sizes above overflows.
bool IsTensorAddressable(const TensorShape& tensor);

// These three take a layout other than `Other`, and a tensor of four or five dimensions.
std::span<const u8> DimensionOrder(const TensorShape& tensor, TensorLayout layout);  // outermost first
bool HasDescendingStrides(const TensorShape& tensor, TensorLayout layout);  // ignores strides that are 0
void CompleteStrides(TensorShape& tensor, TensorLayout layout);             // as FillPackedTensorStrides does

TensorLayout GetTensorLayout(const TensorShape& tensor);
// Fills in the missing strides of dimensions of size 1, as in a packed tensor, unless the layout is `Other`.
void FillPackedTensorStrides(TensorShape& tensor);

MetaCommandTensorDesc ConvertLegacyTensorDesc(const LegacyTensorDesc& legacy);
MetaCommandOptionalTensorDesc ConvertLegacyOptionalTensorDesc(const LegacyOptionalTensorDesc& legacy);

}  // namespace BRIVO
