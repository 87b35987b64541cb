#include <map>

#include "sim/modules/kernel_compiler_control.h"
#include "tests/ml/convolutions.h"

namespace ml_test {
namespace {

using Call = sim::KernelCompilerControl::Call;

class MetaCommandDestructionTest : public MlTest {
  protected:
    // The names of the operator's kernels in the order of their release. The first release fails.
    template <class Description>
    std::string ReleasesOf(const ddi::Guid& id, const Description& description) {
        std::map<u64, std::string> names;
        std::string released;
        compiler.onKernel = [&](const siblings::KernelBinaryRecord& kernel, const auto&) {
            names[kernel.program.head.moduleProgram] = NameOfLastKernel();
        };
        compiler.onCall = [&](Call call) {
            if (call != Call::Release) return;
            const bool isFirst = released.empty();
            released += (isFirst ? "" : " ") + names.at(reinterpret_cast<u64>(compiler.last.released));
            if (isFirst) throw std::runtime_error("The module fails.");
        };
        EXPECT_EQ(Create(id, description).Result(), S_OK);
        compiler.onKernel = nullptr;
        compiler.onCall = nullptr;
        EXPECT_THAT(runtime.TakeErrors(app->device.RuntimeHandle()), testing::ElementsAre(E_FAIL));
        return released;
    }

  private:
    // Adds a '+' for an LSTM's kernel that starts from the states of an earlier step.
    std::string NameOfLastKernel() const {
        constexpr std::string_view Keyword = "__kernel void ";
        const std::string &code = compiler.last.code, &options = compiler.last.options;
        const std::size_t start = code.find(Keyword) + Keyword.size();
        const bool isLater =
            options.find("HIDDEN_TERM=1") != options.npos || options.find("CELL_TERM=1") != options.npos;
        return code.substr(start, code.find('(', start) - start) + (isLater ? "+" : "");
    }

    sim::KernelCompilerControl& compiler = sim::KernelCompiler();
};

TEST_F(MetaCommandDestructionTest, ReleasesAllKernelsInOrderAndReportsAFailure) {
    GemmCreateDesc gemm = DescribeGemm();
    gemm.BDesc.Flags = TensorFlags::Managed;
    EXPECT_EQ(ReleasesOf(sim::guid::Gemm, gemm), "KERNEL_NAME copy");
    EXPECT_EQ(ReleasesOf(sim::guid::Convolution, DescribeLayer({.bias = TensorFlags::Managed})),
              "convolution_gpu_bfyx_os_iyx_osv16 reorder_weights padding copy");
    EXPECT_EQ(ReleasesOf(sim::guid::Pooling, DescribePooling()), "pooling_gpu");
    EXPECT_EQ(ReleasesOf(sim::guid::Mvn, DescribeMvn()), "mvn_gpu_bfyx_opt");
    EXPECT_EQ(ReleasesOf(sim::guid::Lstm, DescribeLstm()), "lstm_gemm lstm_gemm+ lstm_elt lstm_elt+");
}

}  // namespace
}  // namespace ml_test
