#pragma once

#include <concepts>
#include <string>

#include "core/program_memory.h"
#include "gpu/compute_state.h"
#include "shader/kernel_code.h"

namespace BRIVO {

struct Device;
struct KernelProgram;

// One kernel of a meta-command: compiled, placed in GPU memory, with its commands ready to be copied. It
// never changes once it is built, so any number of lists may record it at once.
class MlKernel {
  public:
    static constexpr u32 MaxSurfaces = 6;

    struct DispatchState {
        ComputeKernel commands;
        // A block of constants holds the arguments, then the payload that the compiler has made.
        u32 argumentBytes = 0;
        std::span<const u8> payload;
        // The offsets of the surfaces in the block, and that of the first constant after them.
        u32 argumentCount = 0;
        std::array<u16, MaxSurfaces + 1> argumentOffsets{};
    };

    // A kernel that the operator does not need, or builds later.
    MlKernel() = default;

    // `key` identifies all that the options depend on. `makeOptions` returns their text, and is not called if
    // the runtime's shader cache has the kernel from OpenCL C. Throws E_FAIL if OpenCL C gives no kernel, and
    // DXGI_ERROR_UNSUPPORTED if KZ source or a binary gives none.
    template <std::invocable MakeOptions>
    MlKernel(Device& device, const KernelCode& code, std::span<const u8> key, MakeOptions&& makeOptions) {
        Build(device, code, key, makeOptions);
    }
    // Builds a kernel that is not built yet, as the constructor does.
    template <std::invocable MakeOptions>
    void Build(Device& device, const KernelCode& code, std::span<const u8> key, MakeOptions&& makeOptions) {
        if (!PrepareMlKernelDispatch(device, code, key)) CompileMlKernel(device, code, key, makeOptions());
    }
    // Uses the text of the options as the key.
    MlKernel(Device& device, const KernelCode& code, const std::string& options)
        : MlKernel(device, code, KeyOf(options), [&] { return options; }) {}

    // The bytes of a record. Any padding in it must be 0.
    template <class Record>
    static std::span<const u8> KeyOf(const Record& record) {
        static_assert(std::is_trivially_copyable_v<Record>);
        return {reinterpret_cast<const u8*>(&record), sizeof record};
    }
    static std::span<const u8> KeyOf(const std::string& text) {
        return {reinterpret_cast<const u8*>(text.data()), text.size()};
    }

    // Releases the kernel, which then counts as not built. Returns E_FAIL if the compiler module fails to
    // release its program.
    HRESULT ReleaseMlKernelObject();

    bool IsBuilt() const { return code_.block != nullptr; }
    // The number by which the instrumentation tool knows the kernel. Only kernels from OpenCL C have one.
    u64 KernelId() const { return kernelId_; }
    const DispatchState& State() const { return state_; }

  private:
    bool PrepareMlKernelDispatch(Device& device, const KernelCode& code, std::span<const u8> key);
    void CompileMlKernel(Device& device, const KernelCode& code, std::span<const u8> key,
                         std::string options);
    void TakeOpenClProgram(Device& device, const KernelProgram& program);
    void BuildKernelOptions(Device& device, const KernelCode& code, std::string options);
    void InitMlKernelHardwareState(Device& device, const KernelProgram& program);

    DispatchState state_;
    u64 kernelId_ = 0;
    std::shared_ptr<const void> programMemory_;  // holds the payload
    ProgramMemory::Place code_;
    GpuPool::Owned scratch_{nullptr, {}};
};

// Releases all kernels in this order, even if some fail. Null pointers are skipped.
HRESULT ReleaseMlKernels(std::initializer_list<MlKernel*> kernels);

}  // namespace BRIVO
