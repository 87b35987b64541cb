#include "core/tool_notices.h"

#include "core/adapter.h"
#include "core/device.h"

namespace BRIVO {

void ToolNotices::AnnounceDevice() {
    if (const auto tell = device_.adapter.instrumentation.Tool().DeviceCreated) tell(&device_);
    isAnnounced_ = true;
}

ToolNotices::~ToolNotices() {
    device_.performance.Close();
    const auto tell = device_.adapter.instrumentation.Tool().DeviceDestroyed;
    if (isAnnounced_ && tell != nullptr) static_cast<void>(Guard([&] { tell(&device_); }));
}

}  // namespace BRIVO
