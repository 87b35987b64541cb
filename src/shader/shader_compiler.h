#pragma once

#include <type_traits>

#include "base/failure.h"
#include "siblings/compiler.h"

namespace BRIVO {

using siblings::ShaderCompilerEntryTable;

// The open shader-compiler module of one adapter, shared by all of its devices and threads.
class ShaderCompiler {
  public:
    ShaderCompiler(const ddi::FrontEndAdapterBlock& block, u32 profileFlags, bool isInstrumented,
                   const void* adapter = nullptr);
    ShaderCompiler(const ShaderCompiler&) = delete;  // the module knows the object's address
    ShaderCompiler& operator=(const ShaderCompiler&) = delete;
    ~ShaderCompiler();

    // Calls an entry of the module, as in
    // `CallCompilerEntry<&ShaderCompilerEntryTable::ReleaseSignatureProgram>(&program)`. Passes the
    // compiler's handle first to the entries that take it. Throws E_FAIL if the module throws or lacks the
    // entry.
    template <auto Entry, class... Arguments>
    auto CallCompilerEntry(Arguments... arguments) const {
        const auto entry = object_.entries.*Entry;
        return CallOutside([&] {
            if constexpr (std::is_invocable_v<decltype(entry), siblings::CompilerHandle, Arguments...>) {
                return Require(entry)(object_.handle, arguments...);
            } else {
                return Require(entry)(arguments...);
            }
        });
    }

    // A byte for the two compiler modules' own use. The driver only passes on its address.
    u8* CompilerStatusByte() { return &status_; }

  private:
    void InitPlatform(const ddi::FrontEndAdapterBlock& block, u32 profileFlags, bool isInstrumented);

    u8 status_ = 0;
    siblings::CompilerObject object_;
};

}  // namespace BRIVO
