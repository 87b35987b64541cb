#pragma once

#include <optional>

#include "ml/gemm/description.h"
#include "ml/record_kernel.h"
#include "shader/kernel_code.h"

// Which kernel computes a product, and with what options, constants and thread groups. Only arithmetic:
// nothing is compiled here. The texts stand in kernels/gemm/. All operands are taken to begin where their
// buffers do: who places them elsewhere sets the constants' `offsets`.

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

// A value for each buffer of a kernel. To a GEMV kernel, `a` is the matrix and `b` the vector.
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

// Convolutions with constant filters have kernels of their own, or none.
enum class GemmUse { MetaCommand, Convolution };
std::optional<GemmKernelChoice> SelectGemmGenericKernel(const GemmCreateDesc& gemm, GemmUse use);

// The shapes at which those kernels pay.
bool FitsGemm2x16x4Shape(u64 m, u64 n, u64 k);
// `mostColumns` bounds the products of 64 rows and more.
bool FitsGemm2x16Shape(u64 m, u64 n, u64 k, u64 mostColumns = 783);
bool FitsGemm1x16Shape(u64 m, u64 n, u64 k);
// Not tuning: orvexblas_gemm_buffer_NN_sp takes no other shapes.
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

using GemvOptionRecord = GemmEpilogue;  // the work-group of a GEMV kernel is fixed in its text

struct GemvKernelChoice {
    const KernelCode& code;
    ThreadGroups groups;
    GemvOptionRecord options;
    GemvRootConstants constants;
    bool swapsOperands;
};

// Chooses the kernel for a product of a matrix and a vector; none for other products. Takes descriptions
// whose transposed vectors are folded.
std::optional<GemvKernelChoice> SelectMlKernelSource(const GemmCreateDesc& gemm);

}  // namespace BRIVO
