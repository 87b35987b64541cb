#include "core/video_module.h"

#include <algorithm>
#include <mutex>

#include "base/handle_member.h"
#include "core/adapter.h"
#include "core/video_caps.h"
#include "siblings/load.h"

namespace BRIVO {

namespace {

// Held while a video module is loaded: other adapters wait for that.
std::mutex loading;

}  // namespace

VideoModule::VideoModule() {
    entries.GetCaps = VideoGetCaps;
    services.ObjectOfHandle[0] = services.ObjectOfHandle[1] = GetHandleObjectMember;
}

void VideoModule::LoadVideoModule(Adapter& adapter, HandleRecord* adapterHandle, std::size_t deviceCoreSize) {
    std::lock_guard lock(loading);
    if (module_) return;
    platform::Module module = siblings::LoadDriverStoreLibrary(adapter.block, "qrd12dxva64.dll");
    auto* open = module.Entry<siblings::OpenDxva12Entry>("OpenDxva12");
    if (open == nullptr) return;

    module_ = std::move(module);
    open(&entries, adapter.version.load().word);
    if (entries.FillDdiTable == nullptr) return;
    DeviceCoreTable<void*> filled{};
    entries.FillDdiTable(adapterHandle, ddi::DeviceCoreTableType, filled.data(), deviceCoreSize, 0, 0);
    std::ranges::copy(filled, deviceCore.begin());
}

u32 VideoModule::NumberOf(u64 protectedSession) const {
    if (protectedSession == 0 || entries.TranslateProtectedSession == nullptr) return 0;
    return CallOutside([&] { return entries.TranslateProtectedSession(protectedSession); });
}

}  // namespace BRIVO
