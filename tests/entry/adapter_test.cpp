#include <gtest/gtest.h>

#include "sim/adapter.h"
#include "sim/machine.h"

namespace {

TEST(Adapter, OpensClosesAndOpensAgain) {
    sim::Machine machine;
    sim::Runtime runtime;
    for (int i = 0; i < 2; ++i) {
        sim::Adapter adapter(runtime);
        ASSERT_EQ(adapter.Result(), S_OK);
    }
    EXPECT_EQ(runtime.Alive(), "");
}

}  // namespace
