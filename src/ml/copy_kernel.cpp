#include "ml/copy_kernel.h"

#include "base/bytes.h"
#include "ml/build_options.h"
#include "ml/kernels/kernel_texts.h"

namespace BRIVO {

CopyConstants CopyConstants::Of(const TensorShape& tensor, u32 outputOffset) {
    return {.count = static_cast<u32>(TensorSpanInElements(tensor)), .outputOffset = outputOffset};
}

ThreadGroups CopyConstants::Groups() const {
    return {base::DivideUp(count, GroupWidth)};
}

MlKernel PrepareTensorCopyKernel(Device& device, TensorDataType type) {
    const std::string_view name = KernelFloatType(type);
    return {device, kernel_text::copy(),
            BuildOptions().Define("INPUT0_TYPE", name).Define("OUTPUT_TYPE", name).Text()};
}

void RecordTensorCopy(CommandList& list, const MlKernel& kernel, const TensorShape& tensor, u32 source,
                      u32 destination, u32 offset) {
    const CopyConstants copy = CopyConstants::Of(tensor, offset);
    const u32 surfaces[] = {source, destination};
    const auto constants = std::bit_cast<std::array<u32, 3>>(copy);
    RecordMlKernelDispatch(list, kernel, {surfaces, constants, copy.Groups()});
}

}  // namespace BRIVO
