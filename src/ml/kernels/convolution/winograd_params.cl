// Stores the Winograd kernel's parameters at `offset`, which counts elements of OUTPUT_TYPE. The last four
// come as constants or, when ACTIVATION_FUNCTION is defined, as build options.

#include "ml/kernels/convolution/winograd_block.clh"

__attribute__((reqd_work_group_size(16, 1, 1)))
__kernel void winograd_params(__global OUTPUT_TYPE* output, uint inputDepth, uint outputDepth, uint outputWidth,
                              uint inputOffsetX, uint inputOffsetY, uint inputFeatureSlice,
                              uint outputOffsetX, uint outputOffsetY, uint outputFeatureSlice
#ifdef ACTIVATION_FUNCTION
) {
    const uint offset = OUTPUT_OFFSET, activation = ACTIVATION_FUNCTION;
    const float activationA = ACTIVATION_PARAM_A, activationB = ACTIVATION_PARAM_B;
#else
                              , uint offset, uint activation, float activationA, float activationB) {
#endif
    if (get_global_id(0) != 0) return;
    *(__global WinogradBlock*)(output + offset) =
        (WinogradBlock){inputDepth, outputDepth, outputWidth, inputOffsetX, inputOffsetY, inputFeatureSlice,
                        outputOffsetX, outputOffsetY, outputFeatureSlice, offset, activation, activationA, activationB};
}
