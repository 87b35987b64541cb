#pragma once

#include <initializer_list>

#include "ddi/command_list.h"
#include "sim/device.h"

namespace sim {

// An object that the driver keeps behind a handle in private memory. The entries stand at fixed slots of the
// device-core table: private size, creation, destruction.
class DeviceObject {
  public:
    DeviceObject(const DeviceObject&) = delete;
    DeviceObject& operator=(const DeviceObject&) = delete;
    ~DeviceObject();

    HRESULT Result() const { return result_; }  // of the creation
    BRIVO::HandleRecord* Handle() const { return memory_.Handle(); }

  protected:
    // `arguments` stand between the device and the new handle, `runtimeHandle` behind it.
    template <class Arguments, class... RuntimeHandle>
    DeviceObject(const Device& device, u32 sizeSlot, const Arguments& arguments,
                 RuntimeHandle... runtimeHandle)
        : device_(device),
          destroySlot_(sizeSlot + 2),
          memory_(device.core.Entry<std::size_t(BRIVO::HandleRecord*, const void*)>(sizeSlot)(device.Handle(),
                                                                                              &arguments)) {
        using Create = HRESULT(BRIVO::HandleRecord*, const void*, BRIVO::HandleRecord*, RuntimeHandle...);
        result_ =
            device.core.Entry<Create>(sizeSlot + 1)(device.Handle(), &arguments, Handle(), runtimeHandle...);
    }

    const Device& device_;

  private:
    u32 destroySlot_;
    PrivateMemory memory_;
    HRESULT result_;
};

// What command lists record into: an allocator, and a pool that a list takes from it.
class CommandAllocator : public DeviceObject {
  public:
    explicit CommandAllocator(const Device& device);
    void Reset();
};

class CommandPool : public DeviceObject {
  public:
    CommandPool(const Device& device, const CommandAllocator& allocator);
};

// A command list or a bundle, ready to record.
class CommandList {
  public:
    CommandList(const Device& device, const CommandPool& pool,
                ddi::CommandListType type = ddi::CommandListType::Commands);

    HRESULT Result() const { return object_.Result(); }
    BRIVO::HandleRecord* Handle() const { return object_.Handle(); }
    // What the driver reported for the list since the last call.
    std::vector<HRESULT> TakeErrors() const;

    // Calls an entry of the list's table behind the handle: list.Call<u32, u32, u32, u32>(2, 3, 1, 0, 0).
    template <class... Parameters>
    void Call(u32 slot, std::type_identity_t<Parameters>... arguments) const {
        Table().Entry<void(BRIVO::HandleRecord*, Parameters...)>(slot)(Handle(), arguments...);
    }

    void Reset(const CommandPool& pool) const;
    void Close() const;
    void WriteImmediate(u64 address, u32 value) const;

  private:
    struct Object : DeviceObject {
        Object(const Device& device, const ddi::CreateCommandListArguments& arguments, u64 runtimeHandle)
            : DeviceObject(device, 36, arguments, runtimeHandle) {}
    };
    // The one that the driver told the runtime to use for this list.
    const FunctionTable& Table() const;

    const Device& device_;
    u64 runtimeHandle_;
    Object object_;
};

class CommandQueue {
  public:
    explicit CommandQueue(const Device& device);

    HRESULT Result() const { return object_.Result(); }
    BRIVO::HandleRecord* Handle() const { return object_.Handle(); }
    void Execute(std::initializer_list<const CommandList*> lists) const;

  private:
    struct Arguments {
        u32 flags;
        u32 reserved;
        u32 creationFlags;
    };
    struct Object : DeviceObject {
        Object(const Device& device, u64 runtimeHandle)
            : DeviceObject(device, 26, Arguments{}, runtimeHandle) {}
    };

    const Device& device_;
    Object object_;
};

}  // namespace sim
