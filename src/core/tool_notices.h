#pragma once

namespace BRIVO {

struct Device;

// Notifies the instrumentation tool when a device is created, and all tools when it is destroyed. They may
// still use the device then.
class ToolNotices {
  public:
    explicit ToolNotices(Device& device) : device_(device) {}
    ~ToolNotices();
    ToolNotices(const ToolNotices&) = delete;
    ToolNotices& operator=(const ToolNotices&) = delete;

    // The device's handle must be valid, because the tool may use it.
    void AnnounceDevice();

  private:
    Device& device_;
    bool isAnnounced_ = false;
};

}  // namespace BRIVO
