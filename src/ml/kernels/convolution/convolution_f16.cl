// The GEMM-like convolution in half precision.

#define KERNEL_NAME convolution_f16
#define PIXELS_PER_ITEM 1

#include "ml/kernels/convolution/gemm_like.clh"
