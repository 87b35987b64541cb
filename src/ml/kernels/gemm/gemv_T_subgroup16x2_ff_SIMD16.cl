// transpose(matrix) * vector.

#define KERNEL_NAME gemv_T_subgroup16x2_ff_SIMD16
#define RESULTS_PER_GROUP 2
#define TRANSPOSED_MATRIX 1

#include "ml/kernels/gemm/vectors.clh"
