// A * B for convolutions: a work-item computes two pixels in 16 channels.

#define KERNEL_NAME gemm_NN_2x16_ff
#define LWG_HEIGHT 1
#define TILE_ROWS 16
#define TILE_COLUMNS 2

#include "ml/kernels/gemm/tiles.clh"
