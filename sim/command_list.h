#pragma once

#include <initializer_list>
#include <optional>

#include "ddi/command_list.h"
#include "sim/device.h"

namespace sim {

// An object that the driver keeps in private memory. Some entries take other arguments in earlier interfaces:
// the derived classes call the form that belongs to the device's interface, as the runtime does.
class DeviceObject {
  public:
    DeviceObject(const DeviceObject&) = delete;
    DeviceObject& operator=(const DeviceObject&) = delete;
    ~DeviceObject();

    HRESULT Result() const { return result_; }  // of the creation
    BRIVO::HandleRecord* Handle() const { return memory_.Handle(); }

  protected:
    // `arguments` are passed before the new handle, `runtimeHandle` after it.
    template <class Creation, class Arguments, class... RuntimeHandle>
    DeviceObject(const Device& device, slot::PrivateSizeSlot size, slot::DeviceSlot<Creation> create,
                 slot::DestroySlot destroy, const Arguments& arguments, RuntimeHandle... runtimeHandle)
        : device_(device),
          destroy_(destroy),
          memory_(device.Call(size, &arguments)),
          result_(device.Call(create, &arguments, Handle(), runtimeHandle...)) {}
    // `create(handle)` calls the driver's creation entry.
    template <class Create>
    DeviceObject(const Device& device, std::size_t size, slot::DestroySlot destroy, const Create& create)
        : device_(device), destroy_(destroy), memory_(size), result_(create(Handle())) {}

    const Device& device_;

  private:
    slot::DestroySlot destroy_;
    PrivateMemory memory_;
    HRESULT result_;
};

// Owns the memory that command lists record into.
class CommandAllocator : public DeviceObject {
  public:
    explicit CommandAllocator(const Device& device);
    void Reset();
};

// The pool that a list records with; it points to an allocator. Up to interface 30 there are no pools: the
// handle is then the allocator's.
class CommandPool {
  public:
    CommandPool(const Device& device, const CommandAllocator& allocator);

    HRESULT Result() const { return object_ ? object_->Result() : S_OK; }
    BRIVO::HandleRecord* Handle() const { return object_ ? object_->Handle() : allocator_; }

  private:
    struct Object : DeviceObject {
        explicit Object(const Device& device);
    };

    BRIVO::HandleRecord* allocator_;
    std::optional<Object> object_;
};

// A command list or a bundle, ready to record.
class CommandList {
  public:
    CommandList(const Device& device, const CommandPool& pool,
                ddi::CommandListType type = ddi::CommandListType::Commands,
                u32 engines = ddi::CommandListEngines::Graphics);

    HRESULT Result() const { return object_.Result(); }
    BRIVO::HandleRecord* Handle() const { return object_.Handle(); }
    // Returns and clears the errors that the driver has reported for the list.
    std::vector<HRESULT> TakeErrors() const;

    // Calls an entry of the list's table with the list's handle first: list.Call(slot::Dispatch, 2, 3, 4).
    template <class... Parameters>
    void Call(slot::ListSlot<void(Parameters...)> slot, std::type_identity_t<Parameters>... arguments) const {
        Table().Entry<void(slot::Handle, Parameters...)>(slot.number)(Handle(), arguments...);
    }

    void Reset(const CommandPool& pool) const;
    void Close() const;
    void WriteImmediate(u64 address, u32 value) const;

  private:
    struct Object : DeviceObject {
        Object(const Device& device, ddi::OlderCreateCommandListArguments arguments);
    };
    // The table that the driver has chosen for this list.
    const FunctionTable& Table() const;
    void ClearState() const;

    const Device& device_;
    u64 runtimeHandle_;
    u32 engines_;  // 0 for a bundle
    Object object_;
};

class CommandQueue {
  public:
    explicit CommandQueue(const Device& device);

    HRESULT Result() const { return object_.Result(); }
    BRIVO::HandleRecord* Handle() const { return object_.Handle(); }
    // Calls an entry of the queue's table with the queue's handle first.
    template <class... Parameters>
    void Call(slot::QueueSlot<void(Parameters...)> slot,
              std::type_identity_t<Parameters>... arguments) const {
        device_.Entry(slot)(Handle(), arguments...);
    }
    void Execute(std::initializer_list<const CommandList*> lists) const;

  private:
    struct Object : DeviceObject {
        Object(const Device& device, u64 runtimeHandle);
    };

    const Device& device_;
    Object object_;
};

}  // namespace sim
