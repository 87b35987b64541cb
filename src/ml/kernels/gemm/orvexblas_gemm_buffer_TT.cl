// transpose(A) * transpose(B).

#define KERNEL_NAME orvexblas_gemm_buffer_TT
#define LWG_HEIGHT 4
#define TILE_ROWS 8
#define TILE_COLUMNS 4
#define TRANSPOSED_A 1
#define TRANSPOSED_B 1

#include "ml/kernels/gemm/tiles.clh"
