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

// The host path of the first loaded module, apart from the program, for which `isWanted` is true; empty if
// there is none.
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

// Whether `path` is `name` in `folder`.
bool IsFileIn(std::string_view path, std::string_view folder, std::string_view name) {
    return path.size() == folder.size() + 1 + name.size() && path.ends_with(name) &&
           path.starts_with(folder) && path[folder.size()] == '/';
}

bool IsOrdinaryFile(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode);
}

// Returns the host path of the module to load; empty if there is none. As in the system, a module that is
// already loaded is preferred, without a search for files.
std::string FindModuleFile(std::string_view nameOrPath) {
    if (nameOrPath.find('\\') != nameOrPath.npos) {
        std::string file = HostPath(nameOrPath);
        const bool isLoaded = !FindLoadedFile([&](std::string_view each) { return each == file; }).empty();
        return isLoaded || IsOrdinaryFile(file) ? file : std::string();
    }
    const std::string& program = HostExecutablePath();
    std::vector<std::string> folders = WithMachine([](const Machine& m) { return m.moduleFolders; });
    folders.insert(folders.begin(), program.substr(0, program.find_last_of('/')));
    std::string loaded = FindLoadedFile([&](std::string_view file) {
        return std::ranges::any_of(folders,
                                   [&](const auto& folder) { return IsFileIn(file, folder, nameOrPath); });
    });
    if (!loaded.empty()) return loaded;
    for (const std::string& folder : folders) {
        if (std::string file = folder + '/' + std::string(nameOrPath); IsOrdinaryFile(file)) return file;
    }
    return {};
}

bool HasBaseName(std::string_view path, std::string_view name) {
    if (path.size() < name.size()) return false;
    const std::size_t start = path.size() - name.size();
    return (start == 0 || path[start - 1] == '/' || path[start - 1] == '\\') &&
           base::SameInAnyCase(path.substr(start), name);
}

std::string LoadedFileNamed(std::string_view name) {
    return FindLoadedFile([name](std::string_view file) { return HasBaseName(file, name); });
}

// `isWanted` gets paths of both forms, the host's and the system's.
template <class Test>
bool IsAnyLoaded(Test isWanted) {
    return isWanted(ExecutablePath()) || !FindLoadedFile(isWanted).empty() ||
           WithMachine([&](const Machine& m) { return std::ranges::any_of(m.simulatedModules, isWanted); });
}

}  // namespace

Module Module::Load(std::string_view nameOrPath) {
    const std::string file = FindModuleFile(nameOrPath);
    return Module(!file.empty() ? dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL) : nullptr);
}

Module Module::FindLoaded(std::string_view name) {
    const std::string file = LoadedFileNamed(name);
    return Module(!file.empty() ? dlopen(file.c_str(), RTLD_NOW | RTLD_NOLOAD) : nullptr);
}

void* Module::Symbol(const char* name) const {
    return handle_ != nullptr ? dlsym(handle_, name) : nullptr;
}

void Module::Release() {
    if (void* handle = std::exchange(handle_, nullptr)) dlclose(handle);
}

bool IsModuleLoaded(std::string_view name) {
    return IsAnyLoaded([name](std::string_view path) { return HasBaseName(path, name); });
}

bool IsModuleLoadedWithAnyExtension(std::string_view stem) {
    return IsAnyLoaded([stem](std::string_view path) { return base::SameInAnyCase(FileStem(path), stem); });
}

std::string PathOfLoadedModule(std::string_view name) {
    const std::string file = LoadedFileNamed(name);
    return !file.empty() ? SystemPath(file) : file;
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
    const auto simulated = WithMachine([](const Machine& m) { return m.simulatedModules; });
    paths.insert(paths.end(), simulated.begin(), simulated.end());
    return paths;
}

std::string FolderOfModuleAt(const void* address) {
    Dl_info info;
    if (dladdr(address, &info) == 0 || info.dli_fname == nullptr) return {};
    const std::string path = SystemPath(info.dli_fname);
    return path.substr(0, path.find_last_of('\\') + 1);
}

}  // namespace platform
