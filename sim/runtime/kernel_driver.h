#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <variant>
#include <vector>

#include "ddi/callbacks.h"
#include "sim/gpu/address_space.h"
#include "sim/gpu/gpu.h"

namespace siblings {
struct SkmMappingOperation;
}

namespace sim {

// The record that signals one fence after the work of one context. It points to the arguments.
ddi::SignalFromGpuArguments SignalOf(const u32& fence, const u64& context, const u64& value);
ddi::SignalFromGpuArguments SignalOf(const u32& fence, const u64& context, u64&& value) = delete;

// The kernel-mode driver: allocations with real memory, GPU addresses, fences, and the contexts and hardware
// queues whose work it runs in order. Its operations take the records of the driver's callbacks and throw
// BRIVO::Exception when they refuse; each is called with `mutex` held.
class KernelDriver final : public GpuMemory {
  public:
    struct FencePoint {
        u32 fence;
        u64 value;
    };
    struct Allocation {
        u8* memory;
        u64 size;
        bool ownsMemory;
        std::vector<u8> privateData;
        u64 runtimeResource;
        u32 priority;
        u32 flags;
        bool isResident = true;
        bool hasGpuAddress = false;
        bool sharesAddress = false;  // the GPU reaches it under the processor's address
        FencePoint usableFrom{};     // the GPU may use it once this paging fence has this value
    };

    KernelDriver();
    ~KernelDriver();
    KernelDriver(const KernelDriver&) = delete;
    KernelDriver& operator=(const KernelDriver&) = delete;

    template <class Description>
    HRESULT Allocate(ddi::AllocateArguments<Description>* arguments);
    // Opens the same memory for another device.
    u32 OpenAllocation(u32 handle, u64 runtimeResource);
    HRESULT Deallocate(const ddi::DeallocateArguments* arguments);
    HRESULT Lock(ddi::LockArguments* arguments);
    HRESULT Unlock(const ddi::UnlockArguments* arguments);
    HRESULT MakeResident(ddi::MakeResidentArguments* arguments);
    HRESULT Evict(ddi::EvictArguments* arguments);
    HRESULT Offer(const ddi::OfferArguments* arguments);
    HRESULT Reclaim(u32 pagingQueue, ddi::ReclaimArguments* arguments);
    HRESULT UpdateAllocationProperty(ddi::UpdateAllocationPropertyArguments* arguments);

    HRESULT ReserveGpuAddress(ddi::ReserveGpuAddressArguments* arguments);
    HRESULT MapGpuAddress(ddi::MapGpuAddressArguments* arguments);
    HRESULT FreeGpuAddress(const ddi::FreeGpuAddressArguments* arguments);
    HRESULT UpdateGpuAddress(const ddi::UpdateGpuAddressArguments* arguments);
    // Returns the mapping operation in an escape, or null. The driver sends such escapes if the kernel-mode
    // driver itself keeps the page tables of tiles.
    static siblings::SkmMappingOperation* MappingOperationIn(const ddi::EscapeArguments& escape);
    HRESULT CarryOut(siblings::SkmMappingOperation& operation);

    HRESULT CreatePagingQueue(ddi::CreatePagingQueueArguments* arguments);
    HRESULT DestroyPagingQueue(const ddi::DestroyPagingQueueArguments* arguments);
    HRESULT CreateFence(ddi::CreateFenceArguments* arguments);
    HRESULT DestroyFence(const ddi::DestroyFenceArguments* arguments);
    HRESULT WaitFromCpu(const ddi::WaitFromCpuArguments* arguments);

    HRESULT CreateContext(ddi::CreateContextArguments* arguments);
    HRESULT DestroyContext(const ddi::DestroyContextArguments* arguments);
    HRESULT Submit(const ddi::SubmitArguments* arguments);
    HRESULT WaitFromGpu(const ddi::WaitFromGpuArguments* arguments);
    HRESULT SignalFromGpu(const ddi::SignalFromGpuArguments* arguments);

    HRESULT CreateHardwareQueue(ddi::CreateHardwareQueueArguments* arguments);
    HRESULT HardwareSubmit(const ddi::HardwareSubmitArguments* arguments);
    HRESULT HardwareWait(const ddi::HardwareWaitArguments* arguments);
    HRESULT HardwareSignal(const ddi::HardwareSignalArguments* arguments);
    HRESULT ReportHardwareMarkers(const ddi::HardwareMarkerArguments* arguments);

    // Lists what the driver has not released: "2 allocations, 1 fence". Empty if there is nothing.
    std::string Alive() const;
    const Allocation& FindAllocation(u32 handle);
    // Records what the driver did wrong, and refuses the call.
    [[noreturn]] void Refuse(std::string problem);
    // Refuses the call if a reserved word of its record is not 0.
    void RefuseUnlessZero(const char* what, std::initializer_list<u64> reserved);
    void RefuseFlags(const char* what, u32 flags, u32 known);

    Run Reach(u64 address) override;
    void FinishPaging();
    void RunGpu();

    std::mutex mutex;
    AddressSpace addresses;
    Gpu gpu{*this};
    std::vector<std::string> problems;
    u32 runtimePagingQueue;     // the one that the driver knows as Runtime::PagingQueueHandle
    u8 freshMemory = 0;         // the value of each byte of a new allocation
    bool isPagingSlow = false;  // paging finishes only when something waits for it
    bool isGpuPaused = false;   // batches run only when the processor waits for a fence

  private:
    struct Fence {
        std::unique_ptr<u64> value;
        bool isOwned;  // by a queue, and destroyed with it
    };
    struct PagingQueue {
        u32 fence;
        u64 lastValue = 0;
    };
    struct Batch {
        u64 address;
        u32 length;
        std::optional<std::vector<u32>> words;  // its commands, which must not change while it waits
    };
    struct Wait : FencePoint {};
    struct Signal : FencePoint {};
    struct AddressUpdate {
        std::vector<ddi::GpuAddressOperation> operations;
    };
    using Work = std::variant<Batch, Wait, Signal, AddressUpdate>;
    // A context, or a hardware queue of one.
    struct Engine {
        u64 context;  // its own handle, or that of the context that a hardware queue belongs to
        u32 progressFence = 0;
        std::deque<Work> work;
        GpuContext state;
        std::deque<Work> updates;  // of page tables: only fences order them with the work
    };

    Allocation& AllocationOf(u32 handle);
    void TransferAddress(const Allocation& allocation);
    void FreeMemory(const Allocation& allocation);
    void ShareAddress(u32 handle, Allocation& allocation);
    void FreeRange(u64 address);
    void BackWithMemory(u64 address, u64 size);
    u64& ValueOf(u32 fence);
    Engine& EngineOf(u64 handle);
    PagingQueue& PagingQueueOf(u32 handle);
    u32 MakeFence(u64 initialValue, bool isOwned);
    u64 LayoutSize(const void* privateData, u32 privateDataSize);
    // Starts a paging operation. Returns E_PENDING if the driver has to wait for `fenceValue`.
    HRESULT Page(u32 pagingQueue, u64* fenceValue, Allocation* allocation = nullptr);
    HRESULT MakeAllResident(u32 pagingQueue, u32 count, const u32* allocations, u64* fenceValue);
    void FinishPagingOf(u32 fence);
    bool IsReached(const FencePoint& point);
    void Set(u32 fence, u64 value);
    bool Step(Engine& engine, std::deque<Work>& queue);
    void WatchWaitingBatches();
    void CheckWaitingBatches();
    void Check(const ddi::GpuAddressOperation& operation);
    void Apply(const ddi::GpuAddressOperation& operation);
    void ApplyUpdatesAt(u32 fence);

    u32 lastHandle_ = 0;
    bool watchesBatches_ = false;
    std::unordered_map<u32, Allocation> allocations_;
    std::map<u64, std::vector<u8>> memoryOfRanges_;  // by the address of the range that was reserved with it
    std::unordered_map<u32, Fence> fences_;
    std::unordered_map<u32, PagingQueue> pagingQueues_;
    std::map<u64, Engine> engines_;
    // The updates that wait for a fence, by its handle, each with the value that it waits for.
    std::unordered_map<u32, std::deque<std::pair<u64, AddressUpdate>>> updatesAtFences_;
    std::condition_variable fenceMoved_;
};

}  // namespace sim
