#pragma once

#include <array>

#include "platform/module.h"
#include "siblings/video.h"

namespace BRIVO {

struct Adapter;

using DeviceCoreTable = std::array<void*, 122>;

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
    DeviceCoreTable deviceCore{};     // the module's own table, called after the driver's entries
    DeviceCoreTable ownDeviceCore{};  // what the module may call of the driver
    siblings::DriverServices services{};

  private:
    platform::Module module_;
};

}  // namespace BRIVO
