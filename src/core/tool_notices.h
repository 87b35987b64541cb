#pragma once

namespace BRIVO {

struct Device;

// Tells the instrumentation tool of a new device, and both kinds of tools of its end. They may still use the
// device when they hear of that.
class ToolNotices {
  public:
    explicit ToolNotices(Device& device) : device_(device) {}
    ~ToolNotices();
    ToolNotices(const ToolNotices&) = delete;
    ToolNotices& operator=(const ToolNotices&) = delete;

    // The device's handle is good by now.
    void AnnounceDevice();

  private:
    Device& device_;
    bool isAnnounced_ = false;
};

}  // namespace BRIVO
