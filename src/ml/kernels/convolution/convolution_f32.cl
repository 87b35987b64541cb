// The GEMM-like convolution in single precision.

#define KERNEL_NAME convolution_f32
#define PIXELS_PER_ITEM 2

#include "ml/kernels/convolution/gemm_like.clh"
