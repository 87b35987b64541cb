#pragma once

#include <array>
#include <atomic>

#include "platform/module.h"
#include "siblings/video.h"

namespace BRIVO {

struct Adapter;

template <class Entry>
using DeviceCoreTable = std::array<Entry, 122>;

// The video module of an adapter. It is loaded when the runtime first asks for a video table; without it all
// its tables and entries stay empty. The tables live as long as the adapter: devices call through them.
class VideoModule {
  public:
    VideoModule();

    // Loads the module once, if there is one, and lets it fill a device-core table of that many bytes.
    void LoadVideoModule(Adapter& adapter, HandleRecord* adapterHandle, std::size_t deviceCoreSize);
    // The module's number of a protected session; 0 without a session or without the module.
    u32 NumberOf(u64 protectedSession) const;

    siblings::VideoEntries entries{};
    // The module's own table, called after the driver's entries: on other devices also while it is filled.
    DeviceCoreTable<std::atomic<void*>> deviceCore{};
    DeviceCoreTable<void*> ownDeviceCore{};  // what the module may call of the driver
    siblings::DriverServices services{};

  private:
    platform::Module module_;
};

}  // namespace BRIVO
