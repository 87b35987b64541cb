// Copies a filter of any pitches into the layout that the build options name, one weight in each work-item.
// The output channels that fill up the last slice get zeros.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

#include "ml/kernels/convolution/weight_layouts.clh"

static uint PlaceOfWeight(uint k, uint c, uint y, uint x) {
#if defined(OUTPUT_LAYOUT_OS_IYX_OSV16)
    return SlicedWeight(k, c, y, x, INPUT0_FEATURE_NUM, OUTPUT_SIZE_Y, OUTPUT_SIZE_X);
#elif defined(OUTPUT_LAYOUT_IY_XS_OS_XSV2_OSV8__AO32) || defined(OUTPUT_LAYOUT_IY_XS_OS_XSV2_OSV16__AO32)
    return InterleavedWeight(k, c, y, x, OUTPUT_X_PITCH, OUTPUT_SIZE_Y, OUTPUT_SIZE_X, SUB_GROUP_SIZE);
#else
#error No kernel reads weights in this layout.
#endif
}

__attribute__((reqd_work_group_size(SUB_GROUP_SIZE, 1, 1)))
__kernel void reorder_weights(const __global INPUT0_TYPE* input, __global OUTPUT_TYPE* output) {
    const uint k = get_global_id(0), c = get_global_id(1);
    const uint y = (uint)get_global_id(2) / INPUT0_SIZE_X, x = (uint)get_global_id(2) % INPUT0_SIZE_X;
    const uint source =
        INPUT0_OFFSET + k * INPUT0_OFM_PITCH + c * INPUT0_IFM_PITCH + y * INPUT0_Y_PITCH + x * INPUT0_X_PITCH;
    output[OUTPUT_OFFSET + PlaceOfWeight(k, c, y, x)] = k < OUTPUT_FEATURE_NUM ? (OUTPUT_TYPE)input[source] : 0;
}
