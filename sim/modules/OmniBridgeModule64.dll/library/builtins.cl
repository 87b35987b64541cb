// The built-in functions of OpenCL C, as far as kernels have needed them. Those that a kernel calls become part
// of it, so their loads and stores are checked too. One that is missing shows as an undefined symbol.

#pragma OPENCL EXTENSION cl_khr_fp16 : enable
#define BUILTIN __attribute__((overloadable))

#define FOR_FLOATS(X, ...) X(float, ##__VA_ARGS__) X(half, ##__VA_ARGS__)
#define FOR_INTEGERS(X, ...)                                                                          \
    X(char, ##__VA_ARGS__) X(uchar, ##__VA_ARGS__) X(short, ##__VA_ARGS__) X(ushort, ##__VA_ARGS__) \
    X(int, ##__VA_ARGS__) X(uint, ##__VA_ARGS__) X(long, ##__VA_ARGS__) X(ulong, ##__VA_ARGS__)
#define FOR_TYPES(X, ...) FOR_FLOATS(X, ##__VA_ARGS__) FOR_INTEGERS(X, ##__VA_ARGS__)
#define FOR_WIDTHS(X, ...) \
    X(2, __VA_ARGS__) X(3, __VA_ARGS__) X(4, __VA_ARGS__) X(8, __VA_ARGS__) X(16, __VA_ARGS__)

// These define the vector forms of a function from its scalar form.
#define BY_COMPONENT(N, RESULT, CALL)                       \
    {                                                       \
        RESULT##N result;                                   \
        _Pragma("unroll") for (int i = 0; i < N; ++i) result[i] = CALL; \
        return result;                                      \
    }
#define VECTOR1(N, T, NAME) BUILTIN T##N NAME(T##N a) BY_COMPONENT(N, T, NAME(a[i]))
#define VECTOR2(N, T, NAME) BUILTIN T##N NAME(T##N a, T##N b) BY_COMPONENT(N, T, NAME(a[i], b[i]))
#define VECTOR3(N, T, NAME) BUILTIN T##N NAME(T##N a, T##N b, T##N c) BY_COMPONENT(N, T, NAME(a[i], b[i], c[i]))
#define UNARY(T, NAME, VALUE) BUILTIN T NAME(T a) { return VALUE; } FOR_WIDTHS(VECTOR1, T, NAME)
#define BINARY(T, NAME, VALUE) BUILTIN T NAME(T a, T b) { return VALUE; } FOR_WIDTHS(VECTOR2, T, NAME)
#define TERNARY(T, NAME, VALUE) BUILTIN T NAME(T a, T b, T c) { return VALUE; } FOR_WIDTHS(VECTOR3, T, NAME)
#define WITH_SCALAR(N, T, NAME) BUILTIN T##N NAME(T##N a, T b) { return NAME(a, (T##N)b); }

// --- Mathematics: half precision is calculated in single precision and rounded ---

#define FROM_HOST1(NAME) FOR_FLOATS(UNARY, NAME, __builtin_##NAME##f(a))
#define FROM_HOST2(NAME) FOR_FLOATS(BINARY, NAME, __builtin_##NAME##f(a, b))
FROM_HOST1(fabs) FROM_HOST1(floor) FROM_HOST1(ceil) FROM_HOST1(trunc) FROM_HOST1(round) FROM_HOST1(rint)
FROM_HOST1(sqrt) FROM_HOST1(exp) FROM_HOST1(exp2) FROM_HOST1(expm1) FROM_HOST1(log) FROM_HOST1(log2)
FROM_HOST1(log10) FROM_HOST1(log1p) FROM_HOST1(sin) FROM_HOST1(cos) FROM_HOST1(tan) FROM_HOST1(atan)
FROM_HOST1(sinh) FROM_HOST1(cosh) FROM_HOST1(tanh) FROM_HOST1(erf)
FROM_HOST2(pow) FROM_HOST2(fmin) FROM_HOST2(fmax) FROM_HOST2(fmod) FROM_HOST2(copysign) FROM_HOST2(hypot)

FOR_FLOATS(UNARY, rsqrt, 1 / __builtin_sqrtf(a))
FOR_FLOATS(UNARY, sign, a > 0 ? 1 : a < 0 ? -1 : 0)
FOR_FLOATS(BINARY, powr, pow(a, b))
FOR_FLOATS(BINARY, step, b < a ? 0 : 1)
FOR_FLOATS(TERNARY, mix, a + (b - a) * c)
UNARY(float, native_exp, exp(a))
UNARY(float, native_log, log(a))
UNARY(float, native_sqrt, sqrt(a))
UNARY(float, native_rsqrt, rsqrt(a))
UNARY(float, native_recip, 1 / a)
BINARY(float, native_divide, a / b)
BINARY(float, native_powr, pow(a, b))

// Inner loops call these, so they work on whole vectors at once.
#define MULTIPLY_ADD(N, T, NAME) BUILTIN T##N NAME(T##N a, T##N b, T##N c) { return a * b + c; }
#define MULTIPLY_ADDS(T, NAME) MULTIPLY_ADD(, T, NAME) FOR_WIDTHS(MULTIPLY_ADD, T, NAME)
FOR_FLOATS(MULTIPLY_ADDS, mad)
FOR_FLOATS(MULTIPLY_ADDS, fma)
MULTIPLY_ADDS(int, mad24)
MULTIPLY_ADDS(uint, mad24)
BINARY(int, mul24, a * b)
BINARY(uint, mul24, a * b)

#define DOT(T)                                                                         \
    BUILTIN T dot(T a, T b) { return a * b; }                                          \
    BUILTIN T dot(T##2 a, T##2 b) { return a.x * b.x + a.y * b.y; }                    \
    BUILTIN T dot(T##3 a, T##3 b) { return dot(a.xy, b.xy) + a.z * b.z; }              \
    BUILTIN T dot(T##4 a, T##4 b) { return dot(a.xy, b.xy) + dot(a.zw, b.zw); }
FOR_FLOATS(DOT)

#define CLAMP_TO_SCALARS(N, T) \
    BUILTIN T##N clamp(T##N a, T low, T high) { return clamp(a, (T##N)low, (T##N)high); }
#define LIMITS(T)                                                           \
    BINARY(T, min, b < a ? b : a) FOR_WIDTHS(WITH_SCALAR, T, min)           \
    BINARY(T, max, a < b ? b : a) FOR_WIDTHS(WITH_SCALAR, T, max)           \
    TERNARY(T, clamp, min(max(a, b), c)) FOR_WIDTHS(CLAMP_TO_SCALARS, T)
FOR_TYPES(LIMITS)
#define FLOAT_LIMITS(T) FOR_WIDTHS(WITH_SCALAR, T, fmin) FOR_WIDTHS(WITH_SCALAR, T, fmax)
FOR_FLOATS(FLOAT_LIMITS)

BUILTIN uint abs(int a) { return a < 0 ? -(uint)a : a; }

// --- Comparisons: true is 1 in a scalar and -1 in a vector. MASK is the integer type of the size of T ---

#define TEST1(N, T, RESULT, NAME, VALUE) BUILTIN RESULT##N NAME(T##N a) { return VALUE; }
#define TEST2(N, T, RESULT, NAME, VALUE) BUILTIN RESULT##N NAME(T##N a, T##N b) { return VALUE; }
#define TEST(FORM, T, MASK, NAME, VALUE) FORM(, T, int, NAME, VALUE) FOR_WIDTHS(FORM, T, MASK, NAME, VALUE)
#define TESTS(T, MASK)                                      \
    TEST(TEST1, T, MASK, isnan, a != a)                     \
    TEST(TEST1, T, MASK, isinf, fabs(a) == (T)INFINITY)     \
    TEST(TEST1, T, MASK, isfinite, fabs(a) < (T)INFINITY)   \
    TEST(TEST2, T, MASK, isequal, a == b)                   \
    TEST(TEST2, T, MASK, isnotequal, a != b)                \
    TEST(TEST2, T, MASK, isless, a < b)                     \
    TEST(TEST2, T, MASK, islessequal, a <= b)               \
    TEST(TEST2, T, MASK, isgreater, a > b)                  \
    TEST(TEST2, T, MASK, isgreaterequal, a >= b)
TESTS(float, int)
TESTS(half, short)

#define SELECT(N, T, MASK)                                                        \
    BUILTIN T##N select(T##N a, T##N b, MASK##N c) { return c ? b : a; }          \
    BUILTIN T##N select(T##N a, T##N b, u##MASK##N c) { return c ? b : a; }
#define SELECTS(T, MASK) SELECT(, T, MASK) FOR_WIDTHS(SELECT, T, MASK)
SELECTS(float, int) SELECTS(int, int) SELECTS(uint, int)
SELECTS(half, short) SELECTS(short, short) SELECTS(ushort, short)

// --- Conversions, with the default rounding ---

#define CONVERT_VECTOR(N, FROM, TO) \
    BUILTIN TO##N convert_##TO##N(FROM##N a) { return __builtin_convertvector(a, TO##N); }
#define CONVERT(FROM, TO) BUILTIN TO convert_##TO(FROM a) { return a; } FOR_WIDTHS(CONVERT_VECTOR, FROM, TO)
FOR_TYPES(CONVERT, float) FOR_TYPES(CONVERT, half) FOR_TYPES(CONVERT, int) FOR_TYPES(CONVERT, uint)
FOR_TYPES(CONVERT, short) FOR_TYPES(CONVERT, ushort) FOR_TYPES(CONVERT, char) FOR_TYPES(CONVERT, uchar)

// --- Vectors in memory, aligned as their components are ---

// A vector of three takes the room of four, so it goes component by component.
#define IN_MEMORY(N, T) typedef T##N __attribute__((aligned(sizeof(T)))) Loose_##T##N;
#define ALL_IN_MEMORY(T) FOR_WIDTHS(IN_MEMORY, T)
FOR_TYPES(ALL_IN_MEMORY)
#define LOAD(N, T, SPACE)                                                   \
    BUILTIN T##N vload##N(size_t index, const SPACE T* from) {              \
        if (N != 3) return *(const SPACE Loose_##T##N*)(from + index * N);  \
        BY_COMPONENT(N, T, from[index * N + i])                             \
    }
#define STORE(N, T, SPACE)                                             \
    BUILTIN void vstore##N(T##N value, size_t index, SPACE T* to) {    \
        if (N != 3) {                                                  \
            *(SPACE Loose_##T##N*)(to + index * N) = value;            \
        } else {                                                       \
            for (int i = 0; i < N; ++i) to[index * N + i] = value[i];  \
        }                                                              \
    }
#define LOAD_HALVES(N, SPACE)                                                \
    BUILTIN float##N vload_half##N(size_t index, const SPACE half* from) {   \
        return convert_float##N(vload##N(index, from));                      \
    }
#define STORE_HALVES(N, SPACE)                                                   \
    BUILTIN void vstore_half##N(float##N value, size_t index, SPACE half* to) {  \
        vstore##N(convert_half##N(value), index, to);                            \
    }
#define ALL_WIDTHS(T, FORM, SPACE) FOR_WIDTHS(FORM, T, SPACE)
#define READABLE(SPACE)                                                                       \
    FOR_TYPES(ALL_WIDTHS, LOAD, SPACE) FOR_WIDTHS(LOAD_HALVES, SPACE)                         \
    BUILTIN float vload_half(size_t index, const SPACE half* from) { return from[index]; }
#define WRITABLE(SPACE)                                                                       \
    READABLE(SPACE) FOR_TYPES(ALL_WIDTHS, STORE, SPACE) FOR_WIDTHS(STORE_HALVES, SPACE)       \
    BUILTIN void vstore_half(float value, size_t index, SPACE half* to) { to[index] = value; }
READABLE(__constant) WRITABLE(__global) WRITABLE(__local) WRITABLE(__private) WRITABLE(__generic)

// --- Work-items that wait for each other; see work_group.cpp ---

void OfferAndWait(bool inWorkGroup, ulong value);
ulong OfferOf(uint member);
BUILTIN size_t get_local_size(uint dimension);
BUILTIN size_t get_local_linear_id(void);
BUILTIN uint get_sub_group_size(void);
BUILTIN uint get_sub_group_local_id(void);

BUILTIN void barrier(cl_mem_fence_flags flags) { OfferAndWait(true, 0); }
BUILTIN void work_group_barrier(cl_mem_fence_flags flags) { OfferAndWait(true, 0); }
BUILTIN void sub_group_barrier(cl_mem_fence_flags flags) { OfferAndWait(false, 0); }
BUILTIN void mem_fence(cl_mem_fence_flags flags) {}

static uint MemberCount(bool inWorkGroup) {
    return inWorkGroup ? get_local_size(0) * get_local_size(1) * get_local_size(2) : get_sub_group_size();
}
static uint OwnPlace(bool inWorkGroup) {
    return inWorkGroup ? get_local_linear_id() : get_sub_group_local_id();
}

// Threads cannot read each other's registers, so a work-group exchanges values through local memory, where
// static variables are stored.
static ulong valuesOfGroup[1024];  // as many as the largest group has items

static void Offer(bool inWorkGroup, ulong value) {
    if (inWorkGroup) {
        barrier(0);  // others may still read the previous values
        valuesOfGroup[get_local_linear_id()] = value;
    }
    OfferAndWait(inWorkGroup, value);
}
static ulong Offered(bool inWorkGroup, uint member) {
    return inWorkGroup ? valuesOfGroup[member] : OfferOf(member);
}

#define EXCHANGE(T)                                                                        \
    typedef union { T value; ulong bits; } Offered_##T;                                    \
    static void Offer_##T(bool inWorkGroup, T value) {                                     \
        Offered_##T offered = {.bits = 0};                                                 \
        offered.value = value;                                                             \
        Offer(inWorkGroup, offered.bits);                                                  \
    }                                                                                      \
    static T OfferOf_##T(bool inWorkGroup, uint member) {                                  \
        return ((Offered_##T){.bits = Offered(inWorkGroup, member)}).value;                \
    }                                                                                      \
    static T Exchange_##T(bool inWorkGroup, T value, uint member) {                        \
        Offer_##T(inWorkGroup, value);                                                     \
        return OfferOf_##T(inWorkGroup, member);                                           \
    }                                                                                      \
    BUILTIN T sub_group_broadcast(T value, uint member) { return Exchange_##T(false, value, member); } \
    BUILTIN T sub_group_shuffle(T value, uint member) { return Exchange_##T(false, value, member); }   \
    BUILTIN T work_group_broadcast(T value, size_t member) { return Exchange_##T(true, value, member); }
FOR_TYPES(EXCHANGE)

// Joins the values of the first COUNT members.
#define FOLD(T, NAME, IN_WORK_GROUP, COUNT, START, JOIN)             \
    BUILTIN T NAME(T value) {                                        \
        Offer_##T(IN_WORK_GROUP, value);                             \
        T a = START;                                                 \
        for (uint member = 0, count = COUNT; member < count; ++member) { \
            const T b = OfferOf_##T(IN_WORK_GROUP, member);          \
            a = JOIN;                                                \
        }                                                            \
        return a;                                                    \
    }
#define FOLDS(T, GROUP, IS_WORK_GROUP)                                                                         \
    FOLD(T, GROUP##_reduce_add, IS_WORK_GROUP, MemberCount(IS_WORK_GROUP), 0, a + b)                           \
    FOLD(T, GROUP##_reduce_min, IS_WORK_GROUP, MemberCount(IS_WORK_GROUP), value, min(a, b))                   \
    FOLD(T, GROUP##_reduce_max, IS_WORK_GROUP, MemberCount(IS_WORK_GROUP), value, max(a, b))                   \
    FOLD(T, GROUP##_scan_inclusive_add, IS_WORK_GROUP, OwnPlace(IS_WORK_GROUP) + 1, 0, a + b)                  \
    FOLD(T, GROUP##_scan_exclusive_add, IS_WORK_GROUP, OwnPlace(IS_WORK_GROUP), 0, a + b)
#define GROUP_FUNCTIONS(GROUP, IS_WORK_GROUP)                                     \
    FOR_TYPES(FOLDS, GROUP, IS_WORK_GROUP)                                        \
    FOLD(int, GROUP##_all, IS_WORK_GROUP, MemberCount(IS_WORK_GROUP), 1, a && b)  \
    FOLD(int, GROUP##_any, IS_WORK_GROUP, MemberCount(IS_WORK_GROUP), 0, a || b)
GROUP_FUNCTIONS(sub_group, false)
GROUP_FUNCTIONS(work_group, true)
