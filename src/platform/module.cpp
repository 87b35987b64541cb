#include "platform/module.h"

#include <dlfcn.h>
#include <link.h>
#include <sys/stat.h>

#include <algorithm>
#include <span>

#include "platform/machine.h"
#include "platform/path.h"

namespace platform {

namespace {

// The host path of the first loaded module, apart from the program, that `isWanted` takes; empty for none.
template <class Test>
std::string FindLoadedFile(Test isWanted) {
    struct Search {
        Test& isWanted;
        std::string found;
    } search{isWanted, {}};
    dl_iterate_phdr(
        [](dl_phdr_info* info, std::size_t, void* context) {
            auto& [test, found] = *static_cast<Search*>(context);
            const std::string_view file = info->dlpi_name != nullptr ? info->dlpi_name : "";
            if (file.empty() || !test(file)) return 0;
            found = file;
            return 1;
        },
        &search);
    return search.found;
}

// The file system is not asked about a module that is loaded already.
bool IsModuleFile(const std::string& path) {
    if (!FindLoadedFile([&](std::string_view file) { return file == path; }).empty()) return true;
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode);
}

// Empty when there is none.
std::string FindModuleFile(std::string_view nameOrPath) {
    if (nameOrPath.find('\\') != nameOrPath.npos) {
        std::string file = HostPath(nameOrPath);
        return IsModuleFile(file) ? file : std::string();
    }
    const std::string& program = HostExecutablePath();
    std::vector<std::string> folders = WithMachine([](const Machine& m) { return m.moduleFolders; });
    folders.insert(folders.begin(), program.substr(0, program.find_last_of('/')));
    for (const std::string& folder : folders) {
        if (std::string file = folder + '/' + std::string(nameOrPath); IsModuleFile(file)) return file;
    }
    return {};
}

bool HasBaseName(std::string_view path, std::string_view name) {
    const std::string_view own = FileName(path);
    return own.size() == name.size() && Lower(own) == Lower(name);
}

}  // namespace

Module Module::Load(std::string_view nameOrPath) {
    const std::string file = FindModuleFile(nameOrPath);
    return Module(!file.empty() ? dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL) : nullptr);
}

Module Module::FindLoaded(std::string_view name) {
    const std::string file =
        FindLoadedFile([name](std::string_view each) { return HasBaseName(each, name); });
    return Module(!file.empty() ? dlopen(file.c_str(), RTLD_NOW | RTLD_NOLOAD) : nullptr);
}

void* Module::Symbol(const char* name) const {
    return handle_ != nullptr ? dlsym(handle_, name) : nullptr;
}

std::string Module::Path() const {
    link_map* map = nullptr;
    if (handle_ == nullptr || dlinfo(handle_, RTLD_DI_LINKMAP, &map) != 0) return {};
    return SystemPath(map->l_name);
}

void Module::Release() {
    if (void* handle = std::exchange(handle_, nullptr)) dlclose(handle);
}

bool IsModuleLoaded(std::string_view name) {
    const std::vector<std::string> paths = LoadedModulePaths();
    return std::any_of(paths.begin(), paths.end(),
                       [&](const std::string& path) { return HasBaseName(path, name); });
}

std::vector<std::string> LoadedModulePaths() {
    constexpr std::size_t UsualCount = 32;
    std::vector<std::string> paths;
    paths.reserve(UsualCount);
    paths.push_back(ExecutablePath());
    FindLoadedFile([&paths](std::string_view file) {
        paths.emplace_back(file);
        return false;
    });
    for (std::string& path : std::span(paths).subspan(1)) path = SystemPath(path);
    const auto pretended = WithMachine([](const Machine& m) { return m.pretendedModules; });
    paths.insert(paths.end(), pretended.begin(), pretended.end());
    return paths;
}

std::string FolderOfModuleAt(const void* address) {
    Dl_info info;
    if (dladdr(address, &info) == 0 || info.dli_fname == nullptr) return {};
    const std::string path = SystemPath(info.dli_fname);
    return path.substr(0, path.find_last_of('\\') + 1);
}

}  // namespace platform
