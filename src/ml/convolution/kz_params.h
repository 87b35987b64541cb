#pragma once

#include "ml/convolution/shape.h"
#include "ml/record_kernel.h"

namespace BRIVO {

// How the kernels in kernels/convolution/kz/ divide the output: a work-group computes a block of pixels, and
// each of its threads one block of channels of these pixels.
struct KzConvolutionParams {
    static constexpr u32 DpasDepth = 8;  // the matrix engine's input words and output channels in one step
    static constexpr u32 HalvesPerWord = 2;
    static constexpr u32 IcBlock = DpasDepth * HalvesPerWord;
    static constexpr u32 LargestGroup = 64;

    u32 ocBlock;
    u32 channelBlocks;
    u32 blockWidth;
    u32 blockHeight;
    u32 blockWidthChunk;     // the columns of one step
    u32 blockWidthLeftover;  // the columns of the last block; 0 if it is whole
    u32 maskWidth;           // the mask covers whole blocks and their windows
    u32 maskHeight;
    ThreadGroups groups;

    // The mask has a flag for each of its columns, followed by one for each of its rows.
    u32 KzConvPaddedWidth() const { return maskWidth; }                // the flags of the columns
    u32 KzConvPaddedExtent() const { return maskWidth + maskHeight; }  // all flags
};
// Supports only 1 x 1 and 3 x 3 filters.
KzConvolutionParams KzConvolutionParamsOf(const ConvolutionShape& shape);

}  // namespace BRIVO
