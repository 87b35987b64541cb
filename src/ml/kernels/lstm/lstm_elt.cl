// The second half of an LSTM's step: each work-item applies the gates of one cell, updates its state and
// writes the hidden state.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

#include "ml/kernels/activation.clh"
#include "ml/kernels/indexing.clh"

DEFINE_ACTIVATION(ActivateGate, ACTIVATION_1_, ACTIVATION1_ALPHA, ACTIVATION1_BETA)
DEFINE_ACTIVATION(ActivateCandidate, ACTIVATION_2_, ACTIVATION2_ALPHA, ACTIVATION2_BETA)
DEFINE_ACTIVATION(ActivateState, ACTIVATION_3_, ACTIVATION3_ALPHA, ACTIVATION3_BETA)

static float Clip(float x) {
#if USE_CLIP_THRESHOLD
    return fmin(fmax(x, (float)(NEG_CLIP_THRESHOLD)), (float)(POS_CLIP_THRESHOLD));
#else
    return x;
#endif
}

#define SUM_OF(GATE) Clip(input[INDEX(INPUT0, batch, direction, 0, GEMM_OFFSET_##GATE + x)])

__attribute__((reqd_work_group_size(LWG_WIDTH, LWG_HEIGHT, LWG_DEPTH)))
__kernel void lstm_elt(const __global INPUT0_TYPE* input,
#if OUTPUT_SEQUENCE_ENABLED
                       __global OUTPUT_TYPE* sequenceOutput,
#endif
#if OUTPUT_SINGLE_ENABLED
                       __global OUTPUT_TYPE* singleOutput,
#endif
                       __global OUTPUT_TYPE* cellOutput,
#if CELL_TERM
                       const __global OUTPUT_TYPE* cell,
#endif
                       uint element, uint direction) {
    const uint x = get_global_id(0), batch = get_global_id(1);
    if (x >= OUTPUT_SIZE_X) return;

    const float inputGate = ActivateGate(SUM_OF(I));
    float state = inputGate * ActivateCandidate(SUM_OF(Z));
#if CELL_TERM
    const float forgetGate = INPUT_FORGET ? 1.0f - inputGate : ActivateGate(SUM_OF(F));
    state += forgetGate * cell[INDEX(CELL, batch, 0, direction, x)];
#endif
    const float hidden = ActivateGate(SUM_OF(O)) * ActivateState(state);

    // Each step overwrites the single outputs, so they end up with the values of the last step.
    cellOutput[INDEX(OUTPUT_CELL, batch, 0, direction, x)] = state;
#if OUTPUT_SEQUENCE_ENABLED
    sequenceOutput[INDEX(OUTPUT, batch, element, direction, x)] = hidden;
#endif
#if defined(OUTPUT_SINGLE_OFFSET)  // its pitches are not those of the sequence
    singleOutput[INDEX(OUTPUT_SINGLE, batch, 0, direction, x)] = hidden;
#elif OUTPUT_SINGLE_ENABLED
    singleOutput[INDEX(OUTPUT, batch, 0, direction, x)] = hidden;
#endif
}
