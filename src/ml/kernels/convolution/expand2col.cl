// Turns a packed NCHW image into a matrix: a column for each window, a row for each weight of a filter. A
// work-item copies one channel of one window.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

__attribute__((reqd_work_group_size(SUB_GROUP_SIZE, 1, 1)))
__kernel void expand2col(const __global UNIT_TYPE* input, __global UNIT_TYPE* output,
                         uint channels, uint height, uint width, uint filterHeight, uint filterWidth,
                         uint paddingY, uint paddingX, uint strideY, uint strideX, uint dilationY, uint dilationX,
                         uint outputChannels, uint outputHeight, uint outputWidth,
                         uint inputOffset, uint outputOffset) {
    const uint windows = outputHeight * outputWidth;
    const uint c = (uint)get_global_id(0) / windows, window = (uint)get_global_id(0) % windows;
    if (c >= channels) return;

    // Before the start of the image, x and y wrap around to values beyond its end.
    const uint top = window / outputWidth * strideY - paddingY, left = window % outputWidth * strideX - paddingX;
    for (uint tapY = 0; tapY < filterHeight; ++tapY) {
        for (uint tapX = 0; tapX < filterWidth; ++tapX) {
            const uint y = top + tapY * dilationY, x = left + tapX * dilationX;
            const uint row = (c * filterHeight + tapY) * filterWidth + tapX;
            output[outputOffset + row * windows + window] =
                y < height && x < width ? input[inputOffset + (c * height + y) * width + x] : 0;
        }
    }
}
