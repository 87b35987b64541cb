// Brings a packed filter into the order of the KZ kernels. From the outside in: blocks of input channels, the
// taps of the window, tiles of `depth` output channels, and in a tile the weights that the matrix engine
// takes in one step: for each group of `packing` input channels, one word for each output channel of the
// tile. A work-item reorders one block of output channels.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

__attribute__((reqd_work_group_size(1, 1, 1)))
__kernel void Reorder_weights_kz(const __global INPUT_TYPE* input, __global OUTPUT_TYPE* output, uint outputOffset,
                                 uint inputs, uint outputs, uint outputBlock, uint side, uint inputBlock, uint packing,
                                 uint depth) {
    const uint taps = side * side, first = get_global_id(2) * outputBlock;
    for (uint k = first; k < min(first + outputBlock, outputs); ++k) {
        for (uint c = 0; c < inputs; ++c) {
            const uint inTile = (c % inputBlock / packing * depth + k % depth) * packing + c % packing;
            for (uint tap = 0; tap < taps; ++tap) {
#ifdef INPUT_CHANNELS_LAST
                const uint source = (k * taps + tap) * inputs + c;
#else
                const uint source = (k * inputs + c) * taps + tap;
#endif
                const uint tile = ((c / inputBlock * taps + tap) * outputs + k) / depth;
                output[outputOffset + tile * depth * inputBlock + inTile] = (OUTPUT_TYPE)input[source];
            }
        }
    }
}
