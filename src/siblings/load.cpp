#include "siblings/load.h"

#include <string>

#include "platform/path.h"

namespace siblings {

namespace {

std::string PathInDriverFolder(std::string_view name) {
    static const char inThisModule = 0;
    return platform::FolderOfModuleAt(&inThisModule) + std::string(name);
}

}  // namespace

bool AreInDriverFolder(const ddi::FrontEndAdapterBlock& block) {
    return (block.moduleSwitches & ddi::ModuleSwitches::InDriverFolder) != 0;
}

platform::Module LoadDriverStoreLibrary(const ddi::FrontEndAdapterBlock& block, std::string_view name) {
    return platform::Module::Load(AreInDriverFolder(block) ? PathInDriverFolder(name) : std::string(name));
}

i64 GetModuleFileStamp(const ddi::FrontEndAdapterBlock& block, std::string_view name) {
    return platform::ModificationTime(AreInDriverFolder(block) ? PathInDriverFolder(name)
                                                               : platform::PathOfLoadedModule(name));
}

}  // namespace siblings
