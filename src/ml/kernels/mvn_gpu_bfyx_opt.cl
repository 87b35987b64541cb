// Normalizes one plane, the data set, in each work-group, then scales and shifts it and applies the
// activation. The work-items take the elements in turn: ITEMS_NUM each, and one more for each of the first
// LEFTOVERS work-items.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

#include "ml/kernels/activation.clh"
#include "ml/kernels/indexing.clh"

#define ELEMENT(T, i) INDEX(T, batch, feature, (i) / T##_SIZE_X, (i) % T##_SIZE_X)

// The scale and the bias repeat along their dimensions of size 1.
#define ALONG(size, place) ((size) == 1 ? 0 : (place))
#define REPEATED(T, i)                                                \
    INDEX(T, ALONG(T##_BATCH_NUM, batch), ALONG(T##_FEATURE_NUM, feature), \
          T##_PER_ELEM ? ALONG(T##_SIZE_Y, (i) / OUTPUT_SIZE_X) : 0,  \
          T##_PER_ELEM ? ALONG(T##_SIZE_X, (i) % OUTPUT_SIZE_X) : 0)

__attribute__((reqd_work_group_size(LWS, 1, 1)))
__kernel void mvn_gpu_bfyx_opt(const __global UNIT_TYPE* input, __global UNIT_TYPE* output
#if BIAS_USED
                               , const __global UNIT_TYPE* bias
#endif
#if SCALE_USED
                               , const __global UNIT_TYPE* scale
#endif
) {
    const uint dataSet = get_group_id(1);
    const uint batch = dataSet / OUTPUT_FEATURE_NUM, feature = dataSet % OUTPUT_FEATURE_NUM;
    const uint first = get_local_id(0);
    const uint end = first + LWS * (ITEMS_NUM + (first < LEFTOVERS ? 1u : 0u));

    float sum = 0.0f;
    for (uint i = first; i < end; i += LWS) sum += input[ELEMENT(INPUT, i)];
    const float mean = work_group_reduce_add(sum) / DATA_SET_SIZE;

    float factor = 1.0f;
#if NORMALIZE_VARIANCE
    // The variance needs a pass of its own: if the mean is large, the mean of the squares less the square of
    // the mean cancels to noise, or below 0.
    float squares = 0.0f;
    for (uint i = first; i < end; i += LWS) {
        const float deviation = input[ELEMENT(INPUT, i)] - mean;
        squares += deviation * deviation;
    }
    factor = rsqrt(work_group_reduce_add(squares) / DATA_SET_SIZE + (float)(EPSILON));
#endif

    for (uint i = first; i < end; i += LWS) {
        float value = (input[ELEMENT(INPUT, i)] - mean) * factor;
#if SCALE_USED
        value *= scale[REPEATED(SCALE, i)];
#endif
#if BIAS_USED
        value += bias[REPEATED(BIAS, i)];
#endif
        output[ELEMENT(OUTPUT, i)] = Activate(value);
    }
}
