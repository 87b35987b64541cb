// Copies the input into a larger, packed tensor and fills the rest with zeros, one element of the output in
// each work-item. The sizes come as constants or, when INPUT0_WIDTH is defined, as build options.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

__attribute__((reqd_work_group_size(16, 1, 1)))
__kernel void padding(const __global INPUT0_TYPE* input, __global OUTPUT_TYPE* output, uint inputOffset,
#ifdef INPUT0_WIDTH
                      uint outputOffset) {
    const uint inputWidth = INPUT0_WIDTH, inputHeight = INPUT0_HEIGHT;
    const uint inputXPitch = INPUT0_PITCH_X, inputYPitch = INPUT0_PITCH_Y;
    const uint inputFeaturePitch = INPUT0_FEATURE_PITCH, inputBatchPitch = INPUT0_BATCH_PITCH;
    const uint width = OUTPUT_WIDTH, height = OUTPUT_HEIGHT, features = OUTPUT_FEATURE, images = OUTPUT_BATCH;
    const uint xPitch = OUTPUT_PITCH_X, yPitch = OUTPUT_PITCH_Y;
    const uint featurePitch = OUTPUT_FEATURE_PITCH, batchPitch = OUTPUT_BATCH_PITCH;
    const uint left = OUTPUT_OFFSET_X, top = OUTPUT_OFFSET_Y;
#else
                      uint inputWidth, uint inputHeight,
                      uint inputXPitch, uint inputYPitch, uint inputFeaturePitch, uint inputBatchPitch,
                      uint outputOffset, uint width, uint height, uint xPitch, uint yPitch, uint featurePitch,
                      uint left, uint top, uint features, uint images, uint batchPitch, uint isChannelsLast) {
#endif
    const uint place = get_global_id(0), image = place / batchPitch;
    if (image >= images) return;
    // The order of the dimensions follows from the pitches. Before the start of the input, x and y wrap
    // around to values beyond its end.
    const uint c = place / featurePitch % features;
    const uint y = place / yPitch % height - top, x = place / xPitch % width - left;
    const uint source = inputOffset + image * inputBatchPitch + c * inputFeaturePitch + y * inputYPitch + x * inputXPitch;
    output[outputOffset + place] = x < inputWidth && y < inputHeight ? (OUTPUT_TYPE)input[source] : 0;
}
