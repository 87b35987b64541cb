#include "blt/builtin_kernels.h"

#include "blt/kernel_placeholder.h"

// This is the place for the kernels' machine code. Until there is some, each binary is a KernelPlaceholder
// with the kernel's number, which tells the simulated GPU what to do.

namespace BRIVO {

namespace {

using enum DispatchWidthCode;

template <u32 Index>
constexpr auto Binary =
    std::bit_cast<std::array<std::byte, sizeof(KernelPlaceholder)>>(KernelPlaceholder{.index = Index});

template <u32 Index>
constexpr BuiltinKernelRecord Record(DispatchWidthCode width) {
    const u8 grfStart = width == Pixels8 ? 4 : width == Pixels16 ? 6 : 11;
    return {Binary<Index>, width, grfStart};
}

using Table = std::array<BuiltinKernelRecord, BuiltinKernelCount>;

template <u32... Indices>
constexpr void Add(Table& table, DispatchWidthCode width) {
    ((table[Indices] = Record<Indices>(width)), ...);
}

template <u32... Groups>
constexpr void AddResolves(Table& table, std::integer_sequence<u32, Groups...>) {
    Add<BuiltinKernel::FirstResolve + 4 * Groups...>(table, Pixels8);
    Add<BuiltinKernel::FirstResolve + 4 * Groups + 1 ...>(table, Pixels16);
    Add<BuiltinKernel::FirstResolve + 4 * Groups + 3 ...>(table, Pixels32);
}

}  // namespace

constinit const Table BuiltinKernelTable = [] {
    using K = BuiltinKernel;
    Table table{};
    Add<K::ClearTiled, K::ClearLinear, K::Copy, K::CopyShiftedBytes, K::CopySamples, K::CopySamplesToBuffer,
        K::CopySamplesFromBuffer, K::CopyFromVolume>(table, Pixels16);
    AddResolves(table, std::make_integer_sequence<u32, (K::LastResolve + 1 - K::FirstResolve) / 4>());
    return table;
}();

}  // namespace BRIVO
