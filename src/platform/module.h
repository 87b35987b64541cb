#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/export.h"

// Modules of the process. Names and paths have the system's form, with drive letters and backslashes. Case is
// ignored, except in `Module::Load`.

namespace platform {

// A reference to a loaded module; the module is unloaded with the last reference.
class PLATFORM_API Module {
  public:
    Module() = default;
    Module(Module&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
    Module& operator=(Module&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }
    ~Module() { Release(); }

    // A bare name is searched for in the program's folder, then in the system's; a path is used as it is.
    // Empty if there is no such module.
    static Module Load(std::string_view nameOrPath);
    // A module that is already in the process, by its base name; never loads.
    static Module FindLoaded(std::string_view name);

    explicit operator bool() const { return handle_ != nullptr; }
    void* Symbol(const char* name) const;
    template <class Function>
    Function* Entry(const char* name) const {
        return reinterpret_cast<Function*>(Symbol(name));
    }
    void Release();
    // For modules that must stay loaded until the process ends.
    void KeepLoaded() { handle_ = nullptr; }

  private:
    friend class SignedFile;
    explicit Module(void* handle) : handle_(handle) {}
    void* handle_ = nullptr;
};

PLATFORM_API bool IsModuleLoaded(std::string_view name);
PLATFORM_API bool IsModuleLoadedWithAnyExtension(std::string_view stem);
// By its base name; empty when no such module is in the process.
PLATFORM_API std::string PathOfLoadedModule(std::string_view name);
PLATFORM_API std::vector<std::string> LoadedModulePaths();
// The folder, with its last backslash, of the module that holds `address`.
PLATFORM_API std::string FolderOfModuleAt(const void* address);

}  // namespace platform
