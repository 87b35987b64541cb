// A * B for convolutions of odd sizes: a work-item takes one pixel through 16 filters.

#define KERNEL_NAME gemm_NN_1x16_ffx
#define LWG_HEIGHT 1
#define TILE_ROWS 16
#define TILE_COLUMNS 1

#include "ml/kernels/gemm/tiles.clh"
