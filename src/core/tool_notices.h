#pragma once

namespace BRIVO {

struct Device;

// Notifies the instrumentation tool of a new device, and both this tool and the performance tools of the
// device's destruction. They may still use the device at that time.
class ToolNotices {
  public:
    explicit ToolNotices(Device& device) : device_(device) {}
    ~ToolNotices();
    ToolNotices(const ToolNotices&) = delete;
    ToolNotices& operator=(const ToolNotices&) = delete;

    // Call it once the device's handle is valid.
    void AnnounceDevice();

  private:
    Device& device_;
    bool isAnnounced_ = false;
};

}  // namespace BRIVO
