#include "sim/buffer.h"
#include "sim/command_list.h"
#include "sim/testing.h"

namespace {

constexpr u32 WriteCount = 1000;  // more than one chunk of command memory

// Records and executes a list. Returns all failures that the driver reports, including repeated ones.
std::vector<HRESULT> RunFrame(sim::Runtime& runtime, const sim::FrontEnd& frontEnd,
                              const sim::Buffer& buffer) {
    const auto failed = [](const auto& object) { return object.Result() != S_OK; };
    sim::Adapter adapter(runtime, frontEnd);
    if (failed(adapter)) return {adapter.Result()};
    const sim::Device device(adapter);
    if (failed(device)) return {device.Result()};
    const sim::CommandQueue queue(device);
    if (failed(queue)) return {queue.Result()};
    const sim::CommandAllocator allocator(device);
    if (failed(allocator)) return {allocator.Result()};
    const sim::CommandPool pool(device, allocator);
    if (failed(pool)) return {pool.Result()};
    const sim::CommandList list(device, pool);
    if (failed(list)) return {list.Result()};

    std::vector<HRESULT> failures = list.TakeErrors();
    if (!failures.empty()) {
        list.WriteImmediate(buffer.Address(), 1);
        EXPECT_THAT(list.TakeErrors(), testing::ElementsAre(E_INVALIDARG)) << "the list is not open";
        return failures;
    }
    for (u32 i = 0; i < WriteCount; ++i) list.WriteImmediate(buffer.Address() + 4 * i, i + 1);
    list.Close();
    failures = list.TakeErrors();
    if (failures.empty()) {
        queue.Execute({&list});
        failures = runtime.TakeErrors(device.RuntimeHandle());
    }
    return failures;
}

u32 CountWrites(const sim::Buffer& buffer) {
    u32 right = 0;
    for (u32 i = 0; i < WriteCount; ++i) right += buffer.At<u32>(4 * i) == i + 1;
    return right;
}

TEST(Failures, AreReportedOnceAndLeaveNothing) {
    const sim::Machine machine;
    const auto scenario = [](const sim::FrontEnd& frontEnd) {
        return [frontEnd](sim::Runtime& runtime) {
            const sim::Buffer buffer(runtime, 4096);
            const std::vector<HRESULT> failures = RunFrame(runtime, frontEnd, buffer);
            if (failures.empty()) {
                EXPECT_EQ(CountWrites(buffer), WriteCount) << "an unreported failure";
            } else {
                EXPECT_THAT(failures, testing::ElementsAre(testing::AnyOf(E_OUTOFMEMORY, E_FAIL)));
            }
        };
    };
    sim::ForEachFailingCall(scenario({}));
    sim::ForEachFailingCall(
        scenario(sim::FrontEnd().With(sim::Switch::HardwareQueues).With(sim::Switch::SystemRoutine)));
    sim::ForEachFailingAllocation(scenario({}));
}

}  // namespace
