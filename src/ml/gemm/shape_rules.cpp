#include "ml/gemm/kernel_choice.h"

// The limits are only tuning: each of these kernels is correct for any shape.

namespace BRIVO {

namespace {

bool SuitsTwoColumns(u64 n, u64 k) {
    return n % 16 == 0 && k % 4 == 0;
}

// If m > k, the kernels that compute two columns per work-item are worth using only if n is small and two of
// the three sizes are equal.
bool IsTallAndNarrow(u64 m, u64 n, u64 k) {
    return k <= n && n < 512 && k >= 64 && (m == n || k == n);
}

}  // namespace

bool FitsGemm2x16x4Shape(u64 m, u64 n, u64 k) {
    if (!SuitsTwoColumns(n, k)) return false;
    if (m > k) return IsTallAndNarrow(m, n, k) && m >= 1024;
    if (k > n) return n >= 512 && k > 1024 && m >= 512;
    return n >= 784 && k >= 64 && m >= 64 && !(m == 64 && k == 192 && n == 784);
}

bool FitsGemm2x16Shape(u64 m, u64 n, u64 k, u64 maxColumns) {
    if (!SuitsTwoColumns(n, k)) return false;
    if (m > k) return IsTallAndNarrow(m, n, k) && m >= 256 && m < 1024;
    if (k > n) return n >= 64 && k >= 1536 && m >= 384;
    if (n >= 768) return k >= 64 && (m < 64 ? n >= 784 : n <= maxColumns);
    return n >= 512 ? m == k : n >= 256;
}

bool FitsGemm1x16Shape(u64 m, u64 n, u64 k) {
    if (SuitsTwoColumns(n, k)) return false;
    if (m > k) return k > n ? n >= 32 && k >= 256 && m >= 720 : n >= 196 && k >= 48 && m >= 64;
    if (k <= n) return n >= 720 && k >= 64 && m >= 64;
    return n >= 196 && ((n >= 289 && k >= 1024 && m >= 128) || (m == k && m >= 512));
}

}  // namespace BRIVO
