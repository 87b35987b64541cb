// A * transpose(B). Each column of the output reads its own row of B.

#define KERNEL_NAME orvexblas_gemm_buffer_NT
#define LWG_HEIGHT 16
#define TILE_ROWS 8
#define TILE_COLUMNS 1
#define TRANSPOSED_B 1

#include "ml/kernels/gemm/tiles.clh"
