#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "base/failure.h"
#include "siblings/compiler_adapter.h"

namespace BRIVO {

struct KernelProgram;
template <class Record>
struct Program;

// The compiler adapter module, as one adapter uses it: each of its two interfaces is opened by the first
// compile that needs it. Any number of threads may compile at once. Whatever the module throws is E_FAIL, and
// so is an interface that refuses to be initialised.
class CompilerAdapter {
  public:
    CompilerAdapter(const ddi::FrontEndAdapterBlock& block, u8* status, bool isInstrumented);
    CompilerAdapter(const CompilerAdapter&) = delete;  // the module knows the holders' addresses
    CompilerAdapter& operator=(const CompilerAdapter&) = delete;
    ~CompilerAdapter();

    // Nothing without the module, and when it makes no kernel that the driver can dispatch. `isOpenClSource`
    // asks for a kernel that takes its buffers as views.
    std::optional<Program<KernelProgram>> CompileOpenClKernelSource(std::span<const u8> code,
                                                                    const std::string& options,
                                                                    bool isOpenClSource);
    // Null when the module makes no program; throws E_FAIL without the module.
    std::shared_ptr<const siblings::KzKernelDescription> CompileKzSource(std::span<const u8> source,
                                                                         const std::string& options);

    u32 PlatformCode() const { return openCl_.platform.platformCode; }

  private:
    // Both are false without the module.
    bool OpenCompilerOclModule();
    bool OpenCompilerSprvModule();

    const ddi::FrontEndAdapterBlock& block_;
    const bool isInstrumented_;
    std::mutex mutex_;  // held while an interface is opened: others need it too
    siblings::OclCompilerHolder openCl_;
    siblings::SprvCompilerHolder spirV_;
};

// Lets go of a kernel's memory, whether it is the module's or came from a cache. Unlike just dropping it,
// this tells when the module fails to take it back.
HRESULT ReleaseKernelProgram(std::shared_ptr<const void> memory);

}  // namespace BRIVO
