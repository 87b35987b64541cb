// A * B in half precision.

#define KERNEL_NAME GemmGenericNN_4x4x8_hhx
#define LWG_HEIGHT 4
#define TILE_ROWS 8
#define TILE_COLUMNS 4
#define HALF_ELEMENTS 1

#include "ml/kernels/gemm/tiles.clh"
