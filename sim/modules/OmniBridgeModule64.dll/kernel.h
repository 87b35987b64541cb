#pragma once

#include <atomic>
#include <string_view>
#include <vector>

#include "siblings/compiler_adapter.h"
#include "sim/gpu/opencl/kernel_binary.h"

namespace sim::opencl {

// Where the arguments lie in a kernel's constants.
enum class ArgumentLayout {
    Packed,  // the compiler's own choice, which it reports to the driver
    Fixed,   // 8 bytes for each, after the driver's values
    First,   // 8 bytes for each, before the driver's values
};

struct KernelForm {
    Addressing addressing;
    ArgumentLayout layout;
    bool isKz = false;
};

// Both throw CompileError.
KernelBinary MakeBinary(std::string_view text, std::string_view options, KernelForm form,
                        std::atomic<unsigned>& clangRuns);
KernelBinary ReadBinary(std::string_view bytes);

// All that the module holds for one kernel, and the records that point into it.
class CompiledKernel {
  public:
    explicit CompiledKernel(const KernelBinary& binary);
    CompiledKernel(const CompiledKernel&) = delete;
    CompiledKernel& operator=(const CompiledKernel&) = delete;
    ~CompiledKernel();

    void Describe(siblings::KernelBinaryRecord& record, siblings::SignatureProgram& signature,
                  u32 maximumThreads) const;
    siblings::KzKernelDescription& DescribeKz();

    siblings::KzCompileResult kzResult{};

  private:
    u32 SimdWidth() const;
    u32 ThreadCount() const;
    u32 ArgumentBytes() const;
    void MakePayload();
    void MakePatchTokens();

    KernelBinary binary_;
    u32 localMemoryBytes_;
    std::vector<u8> payload_;
    std::vector<u64> argumentOffsets_;
    std::vector<u8> patchTokens_;
    std::vector<siblings::KzArgument> kzArguments_;
    siblings::KzKernelDescription kzDescription_{};
};

}  // namespace sim::opencl
