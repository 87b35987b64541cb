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

// One adapter's access to the compiler adapter module. Each of the module's two interfaces is opened by the
// first compile that needs it. Any number of threads may compile at once. Throws E_FAIL if the module throws
// or an interface cannot be initialized.
class CompilerAdapter {
  public:
    CompilerAdapter(const ddi::FrontEndAdapterBlock& block, u8* status, bool isInstrumented);
    CompilerAdapter(const CompilerAdapter&) = delete;  // the module knows the members' addresses
    CompilerAdapter& operator=(const CompilerAdapter&) = delete;
    ~CompilerAdapter();

    // Returns nothing if the module is missing or makes no kernel that the driver can dispatch.
    // `takesViews`: the kernel gets its buffers as views, not as addresses.
    std::optional<Program<KernelProgram>> CompileOpenClKernelSource(std::span<const u8> code,
                                                                    const std::string& options,
                                                                    bool takesViews);
    // Returns null if the module makes no program. Throws E_FAIL if the module is missing.
    std::shared_ptr<const siblings::KzKernelDescription> CompileKzSource(std::span<const u8> source,
                                                                         const std::string& options);

    u32 PlatformCode() const { return openCl_.platform.platformCode; }

  private:
    // Both return false if the module is missing.
    bool OpenCompilerOclModule();
    bool OpenCompilerSprvModule();

    const ddi::FrontEndAdapterBlock& block_;
    const bool isInstrumented_;
    std::mutex mutex_;  // held while an interface is opened, so that other threads wait for it
    siblings::OclCompilerHolder openCl_;
    siblings::SprvCompilerHolder spirV_;
};

// Releases a kernel's memory, which belongs to the module or came from a cache. Returns the module's result,
// which would be lost if the pointer were simply dropped.
HRESULT ReleaseKernelProgram(std::shared_ptr<const void> memory);

}  // namespace BRIVO
