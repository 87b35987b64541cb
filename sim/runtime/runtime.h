#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/bytes.h"
#include "ddi/callbacks.h"
#include "sim/runtime/kernel_driver.h"

namespace sim {

// The runtime, with the kernel-mode driver below it. Provides the callback tables, logs the calls of the
// driver and makes chosen ones fail. Its functions may be called from several threads.
class Runtime {
  public:
    Runtime();
    Runtime(const Runtime&) = delete;
    Runtime& operator=(const Runtime&) = delete;

    // The tables in their newest form. A test may change single callbacks before it creates a device.
    ddi::AdapterCallbacks adapterCallbacks{};
    ddi::KernelCallbacks kernelCallbacks{};
    ddi::CoreLayerCallbacks coreLayerCallbacks{};
    ddi::ShaderCacheCallbacks shaderCacheCallbacks{};

    // The paging queue that the driver names in requests for residency. The kernel-mode driver has another
    // handle for it.
    static constexpr u64 PagingQueueHandle = 0x7A6E'0000'0040;

    // Returns the runtime's handle for a new object.
    u64 NewHandle();
    // Returns and clears the errors that the driver has reported for the handle.
    std::vector<HRESULT> TakeErrors(u64 handle);
    bool HasErrors(u64 handle);
    // The table that the driver chose for a command list.
    u64 CommandListTable(u64 commandList);

    // The calls of the driver since the last ClearLog, each with a copy of its argument record as it was when
    // the call ended. Pointers in it may be dangling.
    struct Call {
        const char* name;  // of the callback
        HRESULT result;
        std::vector<u8> arguments;
    };
    std::vector<Call> Calls() const;
    std::vector<std::string> CallNames() const;
    std::size_t CallCount(std::string_view name) const;
    template <class Arguments>
    std::vector<Arguments> ArgumentsOf(std::string_view name) const {
        std::vector<Arguments> records;
        for (const Call& call : Calls()) {
            if (call.name == name) records.push_back(base::Load<Arguments>(call.arguments.data()));
        }
        return records;
    }
    // The private data that came with the calls of that name: CreateContext, Submit, HardwareSubmit, Escape.
    std::vector<std::vector<u8>> PrivateData(std::string_view name) const;
    void ClearLog();
    bool keepsLog = true;  // off for long runs

    // Makes the n-th call from now, of one callback or of any, return `result` and do nothing. FailAny never
    // chooses calls that release something; if Fail chooses one, it still does its work.
    void Fail(std::string_view name, u64 n = 1, HRESULT result = E_OUTOFMEMORY);
    void FailAny(u64 n, HRESULT result = E_OUTOFMEMORY);
    // Returns whether any of these failures was still to come.
    bool CancelFailures();
    // How many calls FailAny could have chosen since the last ClearLog, and the name of the one that failed.
    u64 FallibleCallCount() const;
    std::string FailedCall() const;

    // Lists what the driver has not released: "2 allocations, 1 fence". Empty if there is nothing.
    std::string Alive() const;
    // Returns and clears the descriptions of what the driver did wrong.
    std::vector<std::string> TakeProblems();

    // Background work waits for RunBackgroundWork, unless the runtime refuses it or runs it at once.
    enum class Background { Keep, Refuse, RunAtOnce };
    Background background = Background::Keep;
    std::size_t RunBackgroundWork();  // including what it queues in turn; returns the count
    std::size_t DiscardBackgroundWork();

    std::unordered_map<std::string, std::vector<u8>> shaderCache;  // by key
    std::map<std::u16string, u32> driverKey;                       // registry values of the adapter's driver
    std::function<HRESULT(void* data, u32 size)>
        escape;  // handles escapes in place of the kernel-mode driver

    mutable KernelDriver kernel;

  private:
    struct Handle {
        Runtime* runtime;
        std::vector<HRESULT> errors;
        u64 table;
    };
    struct PlannedFailure {
        std::string name;  // empty: any
        u64 remaining;
        HRESULT result;
    };
    struct BackgroundWork {
        void (*run)(void*);
        void (*discard)(void*);
        void* context;
    };

    static Handle& Resolve(u64 handle);
    // Handles one callback: logs it, and either lets it fail or calls a member of the runtime or of the
    // kernel-mode driver. Release is for callbacks that release something.
    template <class Owner, class... Parameters, class... Arguments>
    static HRESULT Serve(u64 handle, const char* name, HRESULT (Owner::*work)(Parameters...),
                         Arguments... arguments);
    template <class Owner, class... Parameters, class... Arguments>
    static HRESULT Release(u64 handle, const char* name, HRESULT (Owner::*work)(Parameters...),
                           Arguments... arguments);
    template <class Owner, class... Parameters, class... Arguments>
    HRESULT CarryOut(HRESULT (Owner::*work)(Parameters...), Arguments... arguments);
    template <class... Arguments>
    void Log(const char* name, HRESULT result, Arguments... arguments);
    std::optional<HRESULT> TakeFailure(std::string_view name, bool isFallible);
    void KeepPrivateData(const char* name, const void* data, u32 size);

    HRESULT SetDisplayMode(const ddi::SetDisplayModeArguments* arguments);
    HRESULT Escape(ddi::EscapeArguments* arguments);
    HRESULT CreateContext(ddi::CreateContextArguments* arguments);
    HRESULT Submit(const ddi::SubmitArguments* arguments);
    HRESULT HardwareSubmit(const ddi::HardwareSubmitArguments* arguments);
    u32 KernelQueueOf(u64 pagingQueue);
    HRESULT MakeResident(u64 pagingQueue, ddi::MakeResidentArguments* arguments);
    HRESULT Reclaim(u64 pagingQueue, ddi::ReclaimArguments* arguments);
    HRESULT QueryAdapterInfo(ddi::QueryAdapterInfoArguments* arguments);
    HRESULT FindShader(const void* key, u64 keyLength, void* value, u64* length);
    HRESULT StoreShader(const void* key, u64 keyLength, const void* value, u64 length);
    static void SetError(u64 handle, HRESULT result);
    static void SetCommandListDdiTable(u64 commandList, u64 table);
    static HRESULT QueueBackgroundWork(u64 device, void (*run)(void*), void (*discard)(void*), void* context);
    std::size_t FinishBackgroundWork(void (*BackgroundWork::*routine)(void*));

    std::deque<Handle> handles_;
    std::vector<Call> calls_;
    std::vector<std::pair<const char*, std::vector<u8>>> privateData_;
    std::vector<PlannedFailure> failures_;
    u64 fallibleCalls_ = 0;
    std::string failedCall_;
    std::deque<BackgroundWork> backgroundWork_;
};

}  // namespace sim
