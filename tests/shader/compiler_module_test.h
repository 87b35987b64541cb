#pragma once

#include <gtest/gtest.h>

#include "sim/machine.h"
#include "sim/modules/compiler_control.h"

namespace BRIVO {

// A machine with the stand-in compiler module. In the end the driver has given back all that the module made.
class CompilerModuleTest : public testing::Test {
  protected:
    void SetUp() override { sim::Compiler().Forget(); }
    void TearDown() override {
        EXPECT_EQ(sim::Compiler().Complaints(), "");
        sim::Compiler().Forget();
    }

    sim::Machine machine_;
};

}  // namespace BRIVO
