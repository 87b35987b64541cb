#include <numeric>

#include "tests/ml/kernel_test.h"

// Tests how the simulated GPU runs kernels from source. All numeric tests of operators rely on it.

namespace BRIVO {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class KernelExecutionTest : public KernelTest {
  protected:
    KernelExecutionTest() { buffers.heap.Bind(list); }

    sim::KernelBuffers buffers{app->device};
    const sim::CommandList list = NewList();
};

TEST_F(KernelExecutionTest, EveryWorkItemRunsOnce) {
    // 30 items: the last sub-group is not full.
    const MlKernel kernel = Build(R"(
        __attribute__((reqd_work_group_size(5, 3, 2)))
        __kernel void count(__global uint* output) {
            const uint place =
                (get_global_id(2) * get_global_size(1) + get_global_id(1)) * get_global_size(0) + get_global_id(0);
            output[place] += get_sub_group_size() * 100 + get_sub_group_id() * 10 + get_sub_group_local_id();
        })",
                                  " -DSUB_GROUP_SIZE=8");
    const auto output = buffers.AddZeros(10 * 9 * 8);
    Record(list, kernel, {output}, {}, {2, 3, 4});
    Run(list);

    std::vector<u32> expected;
    for (u32 place = 0; place < output.dwords.size(); ++place) {
        const u32 item = (place / 90 % 2 * 3 + place / 10 % 3) * 5 + place % 5;
        expected.push_back((item < 24 ? 800 : 600) + item / 8 * 10 + item % 8);
    }
    EXPECT_EQ(output.Read(), expected);
}

TEST_F(KernelExecutionTest, MoreArgumentsThanRegistersArriveInTheirOrder) {
    const MlKernel kernel = Build(R"(
        #define PAIR(n) uint i##n, float f##n
        #define PUT(n) output[2 * n] = i##n, output[2 * n + 1] = as_uint(f##n)
        __kernel void echo(const __global uint* input, __global uint* output, PAIR(0), PAIR(1), PAIR(2), PAIR(3),
                           PAIR(4), PAIR(5), PAIR(6), PAIR(7), PAIR(8), PAIR(9)) {
            PUT(0), PUT(1), PUT(2), PUT(3), PUT(4), PUT(5), PUT(6), PUT(7), PUT(8), PUT(9);
            output[20] = *input;
        })");
    std::vector<u32> values(20);
    std::iota(values.begin(), values.end(), 0xC0000000);
    const auto input = buffers.Add({0xC0000014}), output = buffers.AddZeros(21);
    Record(list, kernel, {input, output}, values);
    Run(list);
    values.push_back(0xC0000014);
    EXPECT_EQ(output.Read(), values);
}

TEST_F(KernelExecutionTest, WorkItemsWaitForEachOther) {
    const MlKernel kernel = Build(R"(
        #pragma OPENCL EXTENSION cl_khr_fp16 : enable
        __attribute__((reqd_work_group_size(32, 1, 1)))
        __kernel void meet(__global uint* restrict output) {
            __local half tile[32];
            __local uint last;
            const uint item = get_local_id(0);
            const bool wasFresh = isnan(tile[item]);
            tile[item] = (half)2048 + (half)item;  // rounds to even
            if (item == 31) last = get_group_id(0) + 7;
            barrier(CLK_LOCAL_MEM_FENCE);
            const uint next = sub_group_broadcast(item, 3), sum = sub_group_reduce_add(item);
            vstore8((uint8)(wasFresh, (uint)tile[31 - item], last, next, sum, sub_group_scan_exclusive_add(1u),
                            work_group_reduce_max(item), sub_group_shuffle(item, 15 - item % 16)),
                    get_global_id(0), output);
        })");
    const auto output = buffers.AddZeros(64 * 8);
    Record(list, kernel, {output}, {}, {2, 1, 1});
    Run(list);
    EXPECT_THAT(output.dwords.subspan(0, 8), ElementsAre(1, 2080, 7, 3, 120, 0, 31, 15));
    EXPECT_THAT(output.dwords.subspan((32 + 18) * 8, 8), ElementsAre(1, 2060, 8, 19, 376, 2, 31, 29));
}

TEST_F(KernelExecutionTest, AKernelThatBreaksTheRulesEndsTheBatch) {
    const MlKernel kernel = Build(R"(
        typedef struct { uint words[40]; } Block;
        __attribute__((reqd_work_group_size(4, 1, 1)))
        __kernel void stray(__global uint* data, uint what, int place) {
            __local uint tile[4];
            if (what == 0) data[0] = ((__global uchar*)data)[place];
            if (what == 1) data[place] = 1;
            if (what == 2) vstore8(vload8(0, data + place) + 1, 0, data);
            if (what == 3) *(__global Block*)(data + place) = (Block){};
            if (what == 4) tile[place] = 1, data[0] = tile[get_local_id(0)];
            if (what == 5 && get_local_id(0) != place) barrier(CLK_LOCAL_MEM_FENCE);
            if (what == 6) data[0] = sub_group_broadcast(what, place);
        })");
    const auto data = buffers.AddZeros(64);
    const struct {
        u32 what;
        i32 lastGood, firstBad;
        const char* problem;
    } cases[] = {
        {0, 255, 256, "reads 1 bytes at offset 256 of buffer 0, which has 256"},
        {1, 0, -1, "writes 4 bytes at offset -4 of buffer 0"},
        {2, 56, 57, "reads 32 bytes at offset 228"},
        {3, 24, 25, "writes 160 bytes at offset 100"},
        {4, 3, 4, "writes 4 bytes"},
        {5, 4, 2, "item (2, 0, 0) of group (0, 0, 0) does not reach the barrier"},
        {6, 3, 4, "an item that does not exist"},
    };
    for (const auto& [what, lastGood, firstBad, problem] : cases) {
        const sim::CommandList good = NewList(), bad = NewList();
        for (const auto* each : {&good, &bad}) buffers.heap.Bind(*each);
        Record(good, kernel, {data}, {what, static_cast<u32>(lastGood)});
        Run(good);
        Record(bad, kernel, {data}, {what, static_cast<u32>(firstBad)});
        bad.Close();
        app->Execute({&bad});
        EXPECT_THAT(runtime.TakeProblems(), ElementsAre(HasSubstr(problem)));
    }
}

TEST_F(KernelExecutionTest, AccessesOfKzSourceAreCheckedToo) {
    const MlKernel kernel(DriverDevice(),
                          Code(R"(
        #include <kz/kztl.h>
        KZ_KERNEL narrow(kz::Buffer data, uint from, uint to) {
            kz::StoreFloats<half, 8>(data, to, kz::LoadFloats<float, 8>(data, from));
        })",
                               MlKernelCodeKind::KzSource),
                          "");
    const auto data = buffers.AddZeros(64);
    const auto problemsOf = [&](u32 from, u32 to) {
        const sim::CommandList own = NewList();
        buffers.heap.Bind(own);
        Record(own, kernel, {data}, {from, 0, to});  // each argument has 8 bytes
        own.Close();
        app->Execute({&own});
        return runtime.TakeProblems();
    };
    EXPECT_THAT(problemsOf(224, 240), testing::IsEmpty());
    EXPECT_THAT(problemsOf(228, 240), ElementsAre(HasSubstr("reads 32 bytes at offset 228")));
    EXPECT_THAT(problemsOf(224, 242), ElementsAre(HasSubstr("writes 16 bytes at offset 242")));
}

}  // namespace
}  // namespace BRIVO
