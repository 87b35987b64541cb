#include "ml/tensor_options.h"

namespace BRIVO {

IndexedTensor IndexedTensor::Of(const TensorShape& tensor) {
    const auto axesOf = [](const PerDimension& values) {
        return Axes{values[Axis::Width], values[Axis::Height], values[Axis::Channel], values[Axis::Batch]};
    };
    return {axesOf(tensor.Size), axesOf(tensor.Stride)};
}

void DefineIndexedTensor(BuildOptions& options, std::string_view name, const IndexedTensor& tensor,
                         std::initializer_list<TensorOption> which) {
    const auto define = [&](std::string_view suffix, u64 value) {
        options.Define(name).Append(suffix).Append("=").Append(std::to_string(value));
    };
    for (const TensorOption option : which) {
        switch (option) {
            case TensorOption::PlaneSize:
                define("_SIZE_X", tensor.size.x);
                define("_SIZE_Y", tensor.size.y);
                break;
            case TensorOption::FeatureCount:
                define("_FEATURE_NUM", tensor.size.feature);
                break;
            case TensorOption::BatchCount:
                define("_BATCH_NUM", tensor.size.batch);
                break;
            case TensorOption::Pitches:
                define("_X_PITCH", tensor.pitch.x);
                define("_Y_PITCH", tensor.pitch.y);
                define("_FEATURE_PITCH", tensor.pitch.feature);
                define("_BATCH_PITCH", tensor.pitch.batch);
                break;
            case TensorOption::Offset:
                define("_OFFSET", tensor.offset);
                break;
        }
    }
}

void DefineWorkGroupRow(BuildOptions& options, u32 width) {
    options.Define("LWG_WIDTH", width).Define("LWG_HEIGHT", 1).Define("LWG_DEPTH", 1);
}

void DefineUnitType(BuildOptions& options, TensorDataType type) {
    if (type == TensorDataType::Float16) options.Define("FP16_UNIT_USED", 1);
    options.Define("UNIT_TYPE", KernelFloatType(type));
}

void DefineElementTypes(BuildOptions& options, std::initializer_list<std::string_view> names,
                        TensorDataType type) {
    for (const std::string_view name : names)
        options.Define(name).Append("_TYPE=").Append(KernelFloatType(type));
}

void DefineOutputLayout(BuildOptions& options, TensorLayout layout) {
    if (layout != TensorLayout::Nchw && layout != TensorLayout::Nhwc) return;
    options.Define("OUTPUT_LAYOUT_BFYX", layout == TensorLayout::Nchw)
        .Define("OUTPUT_LAYOUT_BYXF", layout == TensorLayout::Nhwc)
        .Define("OUTPUT_LAYOUT_YXFB", 0);
}

}  // namespace BRIVO
