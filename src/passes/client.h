#pragma once

#include <mutex>
#include <span>

#include "ddi/callbacks.h"
#include "passes/reported_failure.h"
#include "passes/tables.h"

namespace BRIVO::passes {

// What both passes get from the driver.
struct Host {
    Handle device;
    u64 runtimeDevice;
    const ddi::KernelCallbacks* kernel;
    u64 pagingQueue;  // the device's own
    u32 pagingFence;
    Tables tables;
};

// Calls the entries of a device and of its lists, as the runtime does.
class Client {
  public:
    explicit Client(const Host& host) : host_(host) {}

    // Throws if the entry reports a failure. If it returns one, the caller must check that.
    template <class Result, class... Parameters>
    [[nodiscard]] Result Call(DeviceSlot<Result(Parameters...)> slot,
                              std::type_identity_t<Parameters>... arguments) const {
        auto* entry =
            reinterpret_cast<Result (*)(Handle, Parameters...)>(host_.tables.deviceCore[slot.number]);
        const ReportedFailure reported;
        if constexpr (std::is_void_v<Result>) {
            entry(host_.device, arguments...);
            ThrowIfFailed(reported.Result());
        } else {
            const Result result = entry(host_.device, arguments...);
            ThrowIfFailed(reported.Result());
            return result;
        }
    }

    // A failure makes the whole list fail, unless a ReportedFailure catches it.
    template <class... Parameters>
    void Record(Handle list, ListSlot<void(Parameters...)> slot,
                std::type_identity_t<Parameters>... arguments) const {
        reinterpret_cast<void (*)(Handle, Parameters...)>(host_.tables.commandList[slot.number])(
            list, arguments...);
    }

    // The format of the views through which kernels write an image.
    ddi::Format StorageFormat(ddi::Format format) const;

    // Returns when the objects are resident. If it throws, they are not.
    void MakeResident(std::span<const ddi::TypedHandle> objects) const;
    void Evict(std::span<const ddi::TypedHandle> objects) const noexcept;

    // Held while objects are made resident: several lists may present one image at once, and each object must
    // be made resident only once.
    mutable std::mutex residencyMutex;

  private:
    const Host host_;
};

}  // namespace BRIVO::passes
