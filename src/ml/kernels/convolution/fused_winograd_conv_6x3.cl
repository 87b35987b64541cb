// The Winograd convolution, with all six rows of a tile.

#define KERNEL_NAME fused_winograd_conv_6x3
#define TILE_HEIGHT 6

#include "ml/kernels/convolution/winograd.clh"
