// A * B for convolutions with many filters: a work-item computes two pixels in 16 channels, a group in 64.

#define KERNEL_NAME gemm_NN_2x16x4_ff
#define LWG_HEIGHT 4
#define TILE_ROWS 16
#define TILE_COLUMNS 2

#include "ml/kernels/gemm/tiles.clh"
