// A * B, of any shape.

#define KERNEL_NAME orvexblas_gemm_buffer_NN
#define LWG_HEIGHT 4
#define TILE_ROWS 8
#define TILE_COLUMNS 4

#include "ml/kernels/gemm/tiles.clh"
