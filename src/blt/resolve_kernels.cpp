#include "blt/resolve_kernels.h"

#include "gpu/sample_count.h"

namespace BRIVO {

namespace {

// The kernels are grouped by format (those for floats also by whether there is multisample control) and
// operation, then by the number of samples, then by width.
constexpr u32 PerSampleCount = 4, PerOperation = 4 * PerSampleCount;
constexpr u32 Floats = BuiltinKernel::FirstResolve;
constexpr u32 WithMultisampleControl = Floats + 3 * PerOperation;
constexpr u32 IntegerMaximum = WithMultisampleControl + 3 * PerOperation;
constexpr u32 IntegerMinimum = IntegerMaximum + PerOperation;
constexpr u32 Depth24 = IntegerMinimum + PerOperation;
static_assert(Depth24 + 3 * PerOperation == BuiltinKernel::LastResolve + 1);

u32 InBlock(u32 block, u32 sampleCount, DispatchWidthCode width, bool alternate) {
    const u32 samples = SampleCountCode(sampleCount);
    if (samples == 0) return BuiltinKernel::None;
    const u32 ofWidth = width == DispatchWidthCode::Pixels8    ? 0
                        : width == DispatchWidthCode::Pixels16 ? 1 + alternate
                                                               : 3;
    return block + (samples - 1) * PerSampleCount + ofWidth;
}

u32 BlockOf(u32 first, ResolveOperation operation) {
    return first + static_cast<u32>(operation) * PerOperation;
}

}  // namespace

u32 SelectResolveKernel(u32 sampleCount, ResolveOperation operation, DispatchWidthCode width,
                        bool hasMultisampleControl, bool alternate) {
    return InBlock(BlockOf(hasMultisampleControl ? WithMultisampleControl : Floats, operation), sampleCount,
                   width, alternate);
}

u32 SelectIntegerResolveKernel(u32 sampleCount, ResolveOperation operation, DispatchWidthCode width,
                               bool alternate) {
    if (operation == ResolveOperation::Average) return BuiltinKernel::None;
    return InBlock(operation == ResolveOperation::Minimum ? IntegerMinimum : IntegerMaximum, sampleCount,
                   width, alternate);
}

u32 SelectDepthResolveKernel(u32 sampleCount, ResolveOperation operation, DispatchWidthCode width,
                             bool alternate) {
    return InBlock(BlockOf(Depth24, operation), sampleCount, width, alternate);
}

}  // namespace BRIVO
