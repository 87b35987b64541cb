// transpose(A) * B.

#define KERNEL_NAME orvexblas_gemm_buffer_TN
#define LWG_HEIGHT 4
#define TILE_ROWS 8
#define TILE_COLUMNS 4
#define TRANSPOSED_A 1

#include "ml/kernels/gemm/tiles.clh"
