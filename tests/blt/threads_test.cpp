#include <barrier>
#include <thread>

#include "tests/blt/model_test.h"

namespace sim {
namespace {

using BuiltInKernelThreads = ModelTest;

TEST_F(BuiltInKernelThreads, ShareOneCopyOfTheCode) {
    constexpr u32 Count = 4;
    std::deque<CommandAllocator> allocators;
    std::deque<CommandPool> pools;
    std::deque<CommandList> lists;
    ModelResource &from = NewBuffer(64), &to = NewBuffer(64);
    for (u32 i = 0; i < Count; ++i)
        lists.emplace_back(app->device,
                           pools.emplace_back(app->device, allocators.emplace_back(app->device)));
    {
        std::barrier start(Count);
        std::vector<std::jthread> threads;
        for (u32 i = 0; i < Count; ++i) {
            threads.emplace_back([&, i] {
                start.arrive_and_wait();
                CopyBytes(lists[i], to, 16 * i, from, 0, 16);
            });
        }
    }
    Run({&lists[0], &lists[1], &lists[2], &lists[3]});
    ExpectModels();
    const std::vector<KeptCommand> shaders = CommandsNamed("CmdPixelShader");
    ASSERT_EQ(shaders.size(), Count);
    for (const KeptCommand& shader : shaders) EXPECT_EQ(shader->Address(1), shaders[0]->Address(1));
}

}  // namespace
}  // namespace sim
