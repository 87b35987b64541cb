#pragma once

#include <initializer_list>

#include "ml/build_options.h"

// Build options that describe tensors to kernels; see kernels/indexing.clh.

namespace BRIVO {

struct IndexedTensor {
    struct Axes {
        u64 x, y, feature, batch;
        bool operator==(const Axes&) const = default;
    };
    Axes size;
    Axes pitch;  // in elements, like the offset
    u64 offset = 0;

    // Takes the width as x, the height as y and the channels as features.
    static IndexedTensor Of(const TensorShape& tensor);
};

enum class TensorOption { PlaneSize, FeatureCount, BatchCount, Pitches, Offset };

// Defines "-DNAME_SIZE_X=..." and so on, for the options in `which` and in their order.
void DefineIndexedTensor(BuildOptions& options, std::string_view name, const IndexedTensor& tensor,
                         std::initializer_list<TensorOption> which);
// Defines the size of a work-group that is one row of `width` work-items.
void DefineWorkGroupRow(BuildOptions& options, u32 width);
void DefineUnitType(BuildOptions& options, TensorDataType type);
// Defines "-DNAME_TYPE=float" or "-DNAME_TYPE=half" for each name.
void DefineElementTypes(BuildOptions& options, std::initializer_list<std::string_view> names,
                        TensorDataType type);
// Defines nothing for a layout other than NCHW and NHWC.
void DefineOutputLayout(BuildOptions& options, TensorLayout layout);

}  // namespace BRIVO
