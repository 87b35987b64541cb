#include <gtest/gtest.h>

#include <thread>

#include "ml/mlss/buffer_plan.h"
#include "tests/ml/mlss/selecting.h"

namespace ml_test {
namespace {

TEST(MlssThreads, SelectFromOneRegistryAtOnce) {
    const Selecting selecting;
    const auto selectAll = [&] {
        const Operator descriptions[] = {Layer{}, Layer{.input = LargeImage, .filters = 64, .layout = Nhwc},
                                         DescribeGemm(), DescribeGemm({.n = 1})};
        std::string texts;
        for (const Operator& description : descriptions) {
            const MlssShaderHandle shader = selecting.Select(description);
            std::visit([&](const auto& each) { PlanMlssShaderResources(*shader, each.Tensors()); },
                       description);
            texts += shader->GetBuildOptions();
        }
        return texts;
    };
    std::array<std::string, 8> results;
    {
        std::vector<std::jthread> threads;
        for (std::string& result : results) {
            threads.emplace_back([&] {
                for (int i = 0; i < 20; ++i) result = selectAll();
            });
        }
    }
    for (const std::string& result : results) EXPECT_EQ(result, selectAll());
}

}  // namespace
}  // namespace ml_test
