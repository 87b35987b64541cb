// A * B for convolutions: a work-item takes two pixels through 16 filters.

#define KERNEL_NAME gemm_NN_2x16_ff
#define LWG_HEIGHT 1
#define TILE_ROWS 16
#define TILE_COLUMNS 2

#include "ml/kernels/gemm/tiles.clh"
