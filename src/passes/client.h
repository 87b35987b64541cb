#pragma once

#include <mutex>
#include <span>

#include "ddi/callbacks.h"
#include "passes/reported_failure.h"
#include "passes/tables.h"

namespace BRIVO::passes {

// All that a pass gets of the driver.
struct Host {
    Handle device;
    u64 runtimeDevice;
    const ddi::KernelCallbacks* kernel;
    u64 pagingQueue;  // the device's own
    u32 pagingFence;
    Tables tables;
};

// Uses a device as the runtime does.
class Client {
  public:
    explicit Client(const Host& host) : host_(host) {}

    // Throws the failure that the entry reports. One that it returns is the caller's to look at.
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

    // A failure is one of the list, unless a ReportedFailure takes it.
    template <class... Parameters>
    void Record(Handle list, ListSlot<void(Parameters...)> slot,
                std::type_identity_t<Parameters>... arguments) const {
        reinterpret_cast<void (*)(Handle, Parameters...)>(host_.tables.commandList[slot.number])(
            list, arguments...);
    }

    // The format of the views through which kernels write an image.
    ddi::Format StorageFormat(ddi::Format format) const;

    // Returns when they are resident. When it throws, they are not.
    void MakeResident(std::span<const ddi::TypedHandle> objects) const;
    void Evict(std::span<const ddi::TypedHandle> objects) const noexcept;

    // Several lists may present one image at once, and each object is to be made resident once.
    mutable std::mutex residencyMutex;

  private:
    const Host host_;
};

}  // namespace BRIVO::passes
