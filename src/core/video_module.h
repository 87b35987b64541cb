#pragma once

#include <array>
#include <atomic>

#include "platform/module.h"
#include "siblings/video.h"

namespace BRIVO {

struct Adapter;

template <class Entry>
using DeviceCoreTable = std::array<Entry, 122>;

// The video module of an adapter. It is loaded when the runtime first asks for a video table. If it is
// missing, its tables stay empty, and `entries` holds only the driver's own GetCaps. The tables live as long
// as the adapter: devices call through them.
class VideoModule {
  public:
    VideoModule();

    // Loads the module once, if there is one, and lets it fill a device-core table of `deviceCoreSize` bytes.
    void LoadVideoModule(Adapter& adapter, HandleRecord* adapterHandle, std::size_t deviceCoreSize);
    // The module's number for a protected session; 0 without a session or without the module.
    u32 NumberOf(u64 protectedSession) const;

    siblings::VideoEntries entries{};
    // The module's table, to which the driver's entries pass calls on. Atomic, because other devices may use
    // it while it is being filled.
    DeviceCoreTable<std::atomic<void*>> deviceCore{};
    DeviceCoreTable<void*> ownDeviceCore{};  // the driver's entries that the module may call
    siblings::DriverServices services{};

  private:
    platform::Module module_;
};

}  // namespace BRIVO
