#pragma once

#include "ml/convolution/shape.h"
#include "ml/record_kernel.h"

// How the main kernels in kernels/convolution/ divide the output among their work-items.

namespace BRIVO {

// convolution_gpu_bfyx_os_iyx_osv16: a work-item computes a block of pixels in one channel.
struct BfyxDispatch {
    static constexpr u32 SubGroupSize = 16;  // also the depth of a work-group

    u32 outputBlockWidth;
    u32 outputBlockHeight;
    u32 prefetch;
    u64 inputBlockWidth;
    u64 inputBlockArraySize;
    u32 leftovers;  // how many work-items of the last group have no channel
    ThreadGroups groups;
};
BfyxDispatch ComputeBfyxDispatch(const ConvolutionShape& shape);

// convolution_f32 and convolution_f16: a work-item computes one or two pixels in 32 channels.
struct GemmLikeDispatch {
    static constexpr u32 ChannelsPerItem = 32;

    u32 subGroupSize;  // also the height of a work-group
    u32 pixelsPerItem;
    u32 alignedChannels;
    bool hasLeftovers;  // the last group has work-items without pixels
    ThreadGroups groups;
};
GemmLikeDispatch ComputeGemmLikeDispatch(const ConvolutionShape& shape);

// fused_winograd_conv_6x3: a work-group computes a tile of pixels in 16 channels.
struct WinogradBlocking {
    static constexpr u32 SubGroupSize = 8;  // the width and the depth of a work-group
    static constexpr u32 TileWidth = 14, TileHeight = 6, TileChannels = 16;
};
ThreadGroups WinogradGroups(const ConvolutionShape& shape, u32 tileHeight = WinogradBlocking::TileHeight);

// Whether the Winograd kernel is the faster choice for a padded 3 x 3 convolution of this size.
bool IsWinogradWorthwhile(u64 inputChannels, u64 outputChannels, u64 height, u64 width);

}  // namespace BRIVO
