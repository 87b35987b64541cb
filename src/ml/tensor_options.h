#pragma once

#include <initializer_list>

#include "ml/build_options.h"

// How kernels are told of their tensors; see kernels/indexing.clh.

namespace BRIVO {

struct IndexedTensor {
    struct Axes {
        u64 x, y, feature, batch;
        bool operator==(const Axes&) const = default;
    };
    Axes size;
    Axes pitch;  // in elements, like the offset
    u64 offset = 0;

    // With the width for x, the height for y and the channels for features.
    static IndexedTensor Of(const TensorShape& tensor);
};

enum class TensorOption { PlaneSize, FeatureCount, BatchCount, Pitches, Offset };

// "-DNAME_SIZE_X=..." and so on: those that `which` lists, in its order.
void DefineIndexedTensor(BuildOptions& options, std::string_view name, const IndexedTensor& tensor,
                         std::initializer_list<TensorOption> which);
// For a work-group that is one row of `width` work-items.
void DefineWorkGroupRow(BuildOptions& options, u32 width);
void DefineUnitType(BuildOptions& options, TensorDataType type);
// "-DNAME_TYPE=float" or half, for each name.
void DefineElementTypes(BuildOptions& options, std::initializer_list<std::string_view> names,
                        TensorDataType type);
// Nothing for a layout other than NCHW and NHWC.
void DefineOutputLayout(BuildOptions& options, TensorLayout layout);

}  // namespace BRIVO
