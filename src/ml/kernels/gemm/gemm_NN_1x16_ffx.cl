// A * B for convolutions that do not suit gemm_NN_2x16_ff: a work-item computes one pixel in 16 channels.

#define KERNEL_NAME gemm_NN_1x16_ffx
#define LWG_HEIGHT 1
#define TILE_ROWS 16
#define TILE_COLUMNS 1

#include "ml/kernels/gemm/tiles.clh"
