#include "shader/shader_compiler.h"

#include <gtest/gtest.h>

#include "platform/control.h"
#include "sim/modules.h"

namespace BRIVO {
namespace {

HRESULT Open() {
    return Guard([] { ShaderCompiler(ddi::FrontEndAdapterBlock{}, 0, false); });
}

class ShaderCompilerTest : public testing::Test {
  protected:
    void SetUp() override { sim::InstallModules(); }
    void TearDown() override { platform::control::Reset(); }
};

TEST_F(ShaderCompilerTest, OpensWhenItsModuleIsThere) {
    EXPECT_EQ(Open(), S_OK);
    platform::control::Reset();
    EXPECT_EQ(Open(), E_FAIL);
}

}  // namespace
}  // namespace BRIVO
