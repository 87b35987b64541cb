// matrix * vector in half precision, for rows of any length.

#define KERNEL_NAME gemv_N_subgroup1x64Odd_hh_SIMD16
#define RESULTS_PER_GROUP 1
#define HALF_ELEMENTS 1

#include "ml/kernels/gemm/vectors.clh"
