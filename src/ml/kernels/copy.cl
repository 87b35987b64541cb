// Copies `count` elements, one in each work-item.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

__attribute__((reqd_work_group_size(16, 1, 1)))
__kernel void copy(const __global INPUT0_TYPE* input, __global OUTPUT_TYPE* output,
                   uint count, uint inputOffset, uint outputOffset) {
    const uint i = get_global_id(0);
    if (i < count) output[outputOffset + i] = input[inputOffset + i];
}
