#pragma once

// The KZ language, as far as the stand-in has it: OpenCL C in which a work-item is a whole hardware thread.
// The options give the size of a group, as LWS_SIZE_X, LWS_SIZE_Y and LWS_SIZE_Z.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

#define KZ_KERNEL __kernel void

// An untyped buffer, addressed in bytes.
typedef __global uchar* kz_buffer;

#define kz_group_id(dimension) ((uint)get_group_id(dimension))
#define kz_local_id(dimension) ((uint)get_local_id(dimension))
