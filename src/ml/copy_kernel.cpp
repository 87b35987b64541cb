#include "ml/copy_kernel.h"

#include "base/bytes.h"
#include "ml/build_options.h"
#include "ml/kernels/kernel_texts.h"

namespace BRIVO {

MlKernel PrepareTensorCopyKernel(Device& device, TensorDataType type) {
    const std::string_view name = KernelFloatType(type);
    return {device, kernel_text::copy(),
            BuildOptions().Define("INPUT0_TYPE", name).Define("OUTPUT_TYPE", name).Text()};
}

void RecordTensorCopy(CommandList& list, const MlKernel& kernel, const TensorShape& tensor, u32 source,
                      u32 destination, u32 offset) {
    constexpr u32 GroupWidth = 16, SourceOffset = 0;
    const auto count = static_cast<u32>(TensorSpanInElements(tensor));
    const u32 surfaces[] = {source, destination};
    const u32 constants[] = {count, SourceOffset, offset};
    RecordMlKernelDispatch(list, kernel, {surfaces, constants, {base::DivideUp(count, GroupWidth)}});
}

}  // namespace BRIVO
