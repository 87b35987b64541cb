// A * B, for outputs that the work-groups cover exactly.

#define KERNEL_NAME orvexblas_gemm_buffer_NNsp
#define LWG_HEIGHT 4
#define TILE_ROWS 8
#define TILE_COLUMNS 4
#define WHOLE_TILES 1

#include "ml/kernels/gemm/tiles.clh"
