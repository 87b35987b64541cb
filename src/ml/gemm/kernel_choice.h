#pragma once

#include <optional>

#include "ml/gemm/description.h"
#include "ml/record_kernel.h"
#include "shader/kernel_code.h"

// Chooses the kernel for a product, with its options, constants and thread groups. This is only arithmetic:
// nothing is compiled here. The texts are in kernels/gemm/. Operands are assumed to begin where their buffers
// do; for any other place, set the `offsets` of the constants.

namespace BRIVO {

// What is done to a sum before it is stored.
struct GemmEpilogue {
    Activation activation;
    bool hasC;
    f32 alpha;
    f32 beta;
};
GemmEpilogue EpilogueOf(const GemmCreateDesc& gemm);
std::string BuildGemmEpilogueOptions(const GemmEpilogue& epilogue);

// A value for each buffer of a kernel. For a GEMV kernel, `a` is the matrix and `b` the vector.
struct PerOperand {
    u32 a;
    u32 b;
    u32 c;
    u32 output;
};

// --- Tiled kernels: any product of two matrices ---

struct GemmTiling {
    u32 groupWidth;  // in work-items, and the size of a sub-group
    u32 groupHeight;
    u32 columnsPerItem;
    u32 rowsPerItem;

    ThreadGroups GroupsFor(u32 rows, u32 columns) const;
};

struct GemmOptionRecord {
    bool isHalf;
    u32 groupWidth;
    GemmEpilogue epilogue;
    bool repeatsCAlongRows;  // C has one value for each row
};
std::string FormatGemmKernelOptions(const GemmOptionRecord& record);

struct GemmRootConstants {
    u32 m;
    u32 n;
    u32 k;
    f32 alpha;
    f32 beta;
    PerOperand offsets;
    PerOperand rowPitches;
    u32 firstTerm;
    u32 termCount;
};
static_assert(sizeof(GemmRootConstants) == 15 * sizeof(u32));
GemmRootConstants BuildGemmKernelConstants(const GemmCreateDesc& gemm);

struct GemmKernelChoice {
    const KernelCode& code;
    ThreadGroups groups;
    GemmOptionRecord options;
    GemmRootConstants constants;
};

// `code` is the text of a tiled kernel.
const GemmTiling& TilingOfKernel(const KernelCode& code);
GemmKernelChoice PrepareTiledGemm(const KernelCode& code, const GemmCreateDesc& gemm);

// A convolution with a constant filter uses only the three kernels that are made for convolutions. If none of
// them suits the shape, SelectGemmGenericKernel returns nothing.
enum class GemmUse { MetaCommand, Convolution };
std::optional<GemmKernelChoice> SelectGemmGenericKernel(const GemmCreateDesc& gemm, GemmUse use);

// These return whether gemm_NN_2x16x4_ff, gemm_NN_2x16_ff and gemm_NN_1x16_ffx are worth using for a shape.
bool FitsGemm2x16x4Shape(u64 m, u64 n, u64 k);
// `maxColumns` is the limit for n if 64 <= m <= k <= n.
bool FitsGemm2x16Shape(u64 m, u64 n, u64 k, u64 maxColumns = 783);
bool FitsGemm1x16Shape(u64 m, u64 n, u64 k);
// Whether orvexblas_gemm_buffer_NN_sp can compute the shape at all.
bool FitsWholeTiles(u64 m, u64 n, u64 k);

// --- GEMV kernels: a matrix and a vector, or a batch of such pairs ---

inline constexpr u32 GemvGroupWidth = 16;

struct GemvTiling {
    u32 matrixRows;
    u32 vectors;
    u32 matrixColumns;
    bool swapsOperands;  // B is the matrix and A the vector
};

struct GemvRootConstants {
    u32 matrixRows;
    u32 vectors;
    u32 matrixColumns;
    f32 alpha;
    f32 beta;
    PerOperand offsets;
    PerOperand pitches;  // of the matrix's rows, and of the elements of the three vectors
    u32 channels;
    PerOperand channelPitches;
    PerOperand batchPitches;
    u32 firstTerm;
    u32 termCount;
};
static_assert(sizeof(GemvRootConstants) == 24 * sizeof(u32));
GemvRootConstants BuildGemvKernelConstants(const GemmCreateDesc& gemm, const GemvTiling& shape);

using GemvOptionRecord = GemmEpilogue;  // no group size: GEMV kernels define it in their text

struct GemvKernelChoice {
    const KernelCode& code;
    ThreadGroups groups;
    GemvOptionRecord options;
    GemvRootConstants constants;
    bool swapsOperands;
};

// Chooses the kernel for an untransposed A times a vector, or for a row times a transposed matrix; none for
// other products. Call FoldGemmVectorTranspose on the description first.
std::optional<GemvKernelChoice> SelectMlKernelSource(const GemmCreateDesc& gemm);

}  // namespace BRIVO
