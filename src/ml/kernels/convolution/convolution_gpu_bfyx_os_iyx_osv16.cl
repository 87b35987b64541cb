// The direct convolution, for any strides, dilations and pitches. A work-item keeps the sums of a block of
// pixels in one output channel; the 16 of a sub-group read the same input and neighboring weights.
//
// Coordinates in the input count from the corner of its padding. Without MASK_TERM the input is a padded
// copy, or needs no padding; with it, the mask tells which columns and rows are the input's own.

#include "ml/kernels/convolution/epilogue.clh"
#include "ml/kernels/convolution/weight_layouts.clh"

#ifndef INPUT0_OFFSET
#define INPUT0_OFFSET 0
#endif

#if MASK_TERM
#define MASK_PARAMETER const __global MASK_TYPE* mask,
#define HAS_COLUMN(x) (mask[x] != 0)
#define HAS_ROW(y) (mask[INPUT_PADDED_WIDTH + (y)] != 0)
#define COLUMN_OFFSET(x) (((x) - PADDING_SIZE_X) * INPUT_ORIG_X_PITCH)
#define ROW_OFFSET(y) (((y) - PADDING_SIZE_Y) * INPUT_ORIG_Y_PITCH)
#define PLANE_OFFSET(image, c) ((image) * INPUT_ORIG_BATCH_PITCH + (c) * INPUT_ORIG_FEATURE_PITCH)
#else
#define MASK_PARAMETER
#define HAS_COLUMN(x) true
#define HAS_ROW(y) true
#define COLUMN_OFFSET(x) ((x) * INPUT0_X_PITCH)
#define ROW_OFFSET(y) ((y) * INPUT0_Y_PITCH)
#define PLANE_OFFSET(image, c) ((image) * INPUT0_BATCH_PITCH + (c) * INPUT0_FEATURE_PITCH)
#endif

#define SLICES ((FILTER_OFM_NUM + SLICE - 1) / SLICE)

__attribute__((reqd_work_group_size(1, 1, SLICE)))
__kernel void convolution_gpu_bfyx_os_iyx_osv16(const __global UNIT_TYPE* input, __global UNIT_TYPE* output,
                                                const __global UNIT_TYPE* weights, BIAS_PARAMETER MASK_PARAMETER
                                                uint split_idx) {
    const uint left = get_global_id(0) * OUTPUT_BLOCK_WIDTH, top = get_global_id(1) * OUTPUT_BLOCK_HEIGHT;
    const uint image = (uint)get_group_id(2) / SLICES;
    const uint k = (uint)get_group_id(2) % SLICES * SLICE + get_local_id(2);
    if (k >= FILTER_OFM_NUM) return;
    const uint columns = min((uint)OUTPUT_BLOCK_WIDTH, OUTPUT_SIZE_X - left);
    const uint rows = min((uint)OUTPUT_BLOCK_HEIGHT, OUTPUT_SIZE_Y - top);

    float sums[OUTPUT_BLOCK_HEIGHT][OUTPUT_BLOCK_WIDTH] = {{0.0f}};
    for (uint c = 0; c < FILTER_IFM_NUM; ++c) {
        const uint plane = INPUT0_OFFSET + PLANE_OFFSET(image, c);
        for (uint tap = 0; tap < FILTER_SIZE_Y * FILTER_SIZE_X; ++tap) {
            const uint tapY = tap / FILTER_SIZE_X, tapX = tap % FILTER_SIZE_X;
            const float weight =
                weights[FILTER_OFFSET + SlicedWeight(k, c, tapY, tapX, FILTER_IFM_NUM, FILTER_SIZE_Y, FILTER_SIZE_X)];
            for (uint row = 0; row < rows; ++row) {
                const uint y = (top + row) * STRIDE_SIZE_Y + tapY * DILATION_SIZE_Y;
                if (!HAS_ROW(y)) continue;
                for (uint column = 0; column < columns; ++column) {
                    const uint x = (left + column) * STRIDE_SIZE_X + tapX * DILATION_SIZE_X;
                    if (HAS_COLUMN(x))
                        sums[row][column] += weight * (float)input[plane + ROW_OFFSET(y) + COLUMN_OFFSET(x)];
                }
            }
        }
    }

    const float offset = BIAS_OF(k);
    for (uint row = 0; row < rows; ++row) {
        for (uint column = 0; column < columns; ++column)
            StoreSum(output, image, k, top + row, left + column, sums[row][column], offset);
    }
}
