// The first half of an LSTM's step: each work-item computes the sum that one gate of one cell takes, from an
// element of the sequence, the hidden state and the bias.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

#include "ml/kernels/indexing.clh"

__attribute__((reqd_work_group_size(LWG_WIDTH, LWG_HEIGHT, LWG_DEPTH)))
__kernel void lstm_gemm(const __global INPUT0_TYPE* input, const __global WEIGHTS_TYPE* weights,
#if BIAS_TERM
                        const __global BIAS_TYPE* biases,
#endif
#if HIDDEN_TERM
                        const __global RECURRENT_TYPE* recurrent, const __global HIDDEN_TYPE* hidden,
#endif
                        __global OUTPUT_TYPE* output, uint element, uint hiddenElement, uint direction) {
    const uint gate = get_global_id(0), batch = get_global_id(1);
    if (gate >= OUTPUT_SIZE_X) return;

    float sum = 0.0f;
    for (uint i = 0; i < SIZE; ++i)
        sum += (float)input[INDEX(INPUT0, batch, element, 0, i)] * weights[INDEX(WEIGHTS, 0, direction, gate, i)];
#if HIDDEN_TERM
    for (uint i = 0; i < HIDDEN_SIZE_X; ++i) {
        sum += (float)hidden[INDEX(HIDDEN, batch, hiddenElement, direction, i)] *
               recurrent[INDEX(RECURRENT, 0, direction, gate, i)];
    }
#endif
#if BIAS_TERM
    // A row holds the biases of the weights and then those of the recurrence, or their sums.
    for (uint i = gate; i < BIAS_SIZE_X; i += OUTPUT_SIZE_X) sum += biases[INDEX(BIAS, 0, 0, direction, i)];
#endif
    output[INDEX(OUTPUT, batch, direction, 0, gate)] = sum;
}
