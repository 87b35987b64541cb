#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <thread>

#include "address_space.h"
#include "siblings/skm.h"

namespace layout {

// The module's object for one adapter.
class Client : public siblings::SkmClient {
  public:
    explicit Client(const siblings::InitializeSkmArguments& arguments);
    ~Client();
    Client(const Client&) = delete;
    Client& operator=(const Client&) = delete;

    const siblings::SkmPlatformRecord& Platform() const { return platform_; }
    const siblings::SkmFeatureTable& Features() const { return features_; }
    const siblings::SkmContext& Context() const { return *context_; }

    void BindDevice(siblings::SkmBindDescription& description);
    // The callbacks of the device with this paging queue; null when none is bound.
    const siblings::SkmDeviceBinding* BindingOfQueue(u32 pagingQueue);
    // The callbacks of the device that this thread bound last: the one it is creating.
    const siblings::SkmDeviceBinding* BindingOfThread();

  private:
    siblings::SkmPlatformRecord platform_{};
    siblings::SkmFeatureTable features_{};
    std::unique_ptr<siblings::SkmContext> context_;
    AddressSpace addressSpace_ = MakeAddressSpace();

    std::mutex mutex_;
    std::map<u32, siblings::SkmDeviceBinding> bindings_;  // by paging queue
    std::map<std::thread::id, u32> boundByThread_;
};

}  // namespace layout
