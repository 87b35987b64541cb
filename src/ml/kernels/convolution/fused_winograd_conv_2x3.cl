// The Winograd convolution, with tiles of four rows. It reads the same transformed weights as with six.

#define KERNEL_NAME fused_winograd_conv_2x3
#define TILE_HEIGHT 4

#include "ml/kernels/convolution/winograd.clh"
