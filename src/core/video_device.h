#pragma once

#include <string>

#include "siblings/video.h"

namespace BRIVO {

struct Device;

// The video module's share of the private memory of a device.
constexpr std::size_t GetVideoDevicePrivateSize() {
    return 5544;
}

// What a device provides for the video module, which finds it through the second word of the device's handle.
class VideoDevice {
  public:
    explicit VideoDevice(const Device& device);
    ~VideoDevice();
    VideoDevice(const VideoDevice&) = delete;
    VideoDevice& operator=(const VideoDevice&) = delete;

    void SetOption(u64 value) { context_.option = value; }

  private:
    void SetVideoRegistryPath(const ddi::FrontEndAdapterBlock& block);

    HandleRecord* const handle_;
    std::string registryPath_;
    siblings::VideoDeviceContext context_{};
};

}  // namespace BRIVO
