// Transforms each column of a 3 x 3 filter for Winograd's F(6, 3), whose points are 0, 1, -1, 2, -2, 1/2,
// -1/2 and infinity. A work-item transforms one column for one pair of an input and an output channel.
//
// The sizes come as constants or, when SEP_TYPE is defined, as build options. The output's offset counts
// elements of INPUT0_TYPE, like all offsets of the convolution, although the output may be narrower.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

#include "ml/kernels/convolution/weight_layouts.clh"

#define GROUP_SIZE 32

static float8 TransformWeights(float top, float middle, float bottom) {
    const float8 ofTop = (float8)(1.0f, -2.0f / 9, -2.0f / 9, 1.0f / 90, 1.0f / 90, 32.0f / 45, 32.0f / 45, 0.0f);
    const float8 ofMiddle = (float8)(0.0f, -2.0f / 9, 2.0f / 9, 1.0f / 45, -1.0f / 45, 16.0f / 45, -16.0f / 45, 0.0f);
    const float8 ofBottom = (float8)(0.0f, -2.0f / 9, -2.0f / 9, 2.0f / 45, 2.0f / 45, 8.0f / 45, 8.0f / 45, 1.0f);
    return top * ofTop + middle * ofMiddle + bottom * ofBottom;
}

#ifdef SEP_TYPE
#if SEP_TYPE != WINOGRAD_POINTS
#error No kernel reads weights of this separation.
#endif
__attribute__((reqd_work_group_size(GROUP_SIZE, 1, 1)))
__kernel void reorder_weights_winograd(const __global INPUT0_TYPE* input, __global INPUT0_TYPE* output) {
    const uint inputs = INPUT0_FEATURE_NUM, outputs = OUTPUT_FEATURE_NUM, outputOffset = OUTPUT_OFFSET;
    const uint ofmPitch = INPUT0_OFM_PITCH, ifmPitch = INPUT0_IFM_PITCH;
    const uint xPitch = INPUT0_X_PITCH, yPitch = INPUT0_Y_PITCH;
    input += INPUT0_OFFSET;
#else
__attribute__((reqd_work_group_size(1, 1, GROUP_SIZE)))
__kernel void reorder_weights_winograd(const __global INPUT0_TYPE* input, __global INPUT0_TYPE* output,
                                       uint separation, uint inputs, uint ofmPitch, uint ifmPitch, uint xPitch,
                                       uint yPitch, uint outputOffset, uint outputs, uint width, uint height) {
#endif
    const uint pair = get_group_id(2) * GROUP_SIZE + get_local_id(0) + get_local_id(2);
    if (pair >= inputs * outputs) return;
    const uint k = pair % outputs, c = pair / outputs, x = get_group_id(1);

    const __global INPUT0_TYPE* column = input + k * ofmPitch + c * ifmPitch + x * xPitch;
    float values[WINOGRAD_POINTS];
    vstore8(TransformWeights(column[0], column[yPitch], column[2 * yPitch]), 0, values);
    __global OUTPUT_TYPE* to = (__global OUTPUT_TYPE*)(output + outputOffset) + WinogradColumn(k, c, x, outputs);
    for (uint i = 0; i < WINOGRAD_POINTS; ++i) to[i] = (OUTPUT_TYPE)values[i];
}
