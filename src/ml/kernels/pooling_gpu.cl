// Reduces one window of the input in each work-item: to its maximum, its average or its L2 norm. Padding is
// ignored, and a window that holds only padding gives 0.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable

#include "ml/kernels/indexing.clh"

#if MAX_POOLING
#define NOTHING (-INFINITY)
static float Join(float left, float right) { return fmax(left, right); }
#else
#define NOTHING 0.0f
static float Join(float left, float right) { return left + right; }
#endif

static float TermOf(float pixel) { return L2_POOLING ? pixel * pixel : pixel; }
static float Finish(float joined, float cells) {
    return AVG_POOLING ? joined / cells : L2_POOLING ? sqrt(joined) : joined;
}

__attribute__((reqd_work_group_size(LWG_WIDTH, LWG_HEIGHT, LWG_DEPTH)))
__kernel void pooling_gpu(const __global INPUT0_TYPE* input, __global OUTPUT_TYPE* output) {
#if OUTPUT_LAYOUT_BFYX || OUTPUT_LAYOUT_BYXF
    const uint x = get_global_id(0), y = get_global_id(1), plane = get_global_id(2);
    if (x >= OUTPUT_SIZE_X) return;
#else
    const uint plane = get_global_id(0), x = get_global_id(1), y = get_global_id(2);
#endif
    const uint batch = plane / OUTPUT_FEATURE_NUM, feature = plane % OUTPUT_FEATURE_NUM;

    int left = (int)x * STRIDE_SIZE_X - PADDING_SIZE_X, right = left + POOL_SIZE_X;
    int top = (int)y * STRIDE_SIZE_Y - PADDING_SIZE_Y, bottom = top + POOL_SIZE_Y;
#ifdef CHECK_BOUNDRY
    left = clamp(left, 0, INPUT0_SIZE_X);
    right = clamp(right, 0, INPUT0_SIZE_X);
    top = clamp(top, 0, INPUT0_SIZE_Y);
    bottom = clamp(bottom, 0, INPUT0_SIZE_Y);
#endif

    // Combines each row by itself first: in a single sum over a large window, the last pixels would be
    // rounded away.
    float result = NOTHING;
    for (int row = top; row < bottom; ++row) {
        float ofRow = NOTHING;
        for (int column = left; column < right; ++column)
            ofRow = Join(ofRow, TermOf(input[INDEX(INPUT0, batch, feature, row, column)]));
        result = Join(result, ofRow);
    }

    const int cellsInside = (right - left) * (bottom - top);
#ifdef DYNAMIC_KERNEL_DIVIDER
    const float cells = cellsInside;
#else
    const float cells = (float)POOL_SIZE_X * POOL_SIZE_Y;
#endif
    output[INDEX(OUTPUT, batch, feature, y, x)] = cellsInside != 0 ? Finish(result, cells) : 0.0f;
}
