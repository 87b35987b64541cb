// matrix * vector.

#define KERNEL_NAME gemv_N_subgroup1x64_ff_SIMD16
#define RESULTS_PER_GROUP 1

#include "ml/kernels/gemm/vectors.clh"
