#pragma once

#include <string>

#include "ml/convolution/record.h"

// The build options of the main kernels.

namespace BRIVO {

std::string FormatDefaultConvOptions(const ConvolutionRecord& record, const ConvMemoryLayout& memory,
                                     bool hasMask);
std::string FormatGemmLikeConvOptions(const ConvolutionRecord& record, const ConvMemoryLayout& memory);
std::string FormatWinogradConvOptions(const ConvolutionRecord& record, const ConvMemoryLayout& memory);
// The type's name in OpenCL C; "unknown" for an unknown type.
std::string_view GetOclTypeName(TensorDataType type);
std::string BuildKzCompileOptions(const ConvolutionRecord& record, const ConvMemoryLayout& memory);

}  // namespace BRIVO
