#pragma once

#include <optional>
#include <span>

#include "base/bytes.h"
#include "base/failure.h"
#include "resources/extension_heap.h"

// Applications reach functions that the runtime does not know by writing a request into a buffer of a special
// kind and unmapping it. The driver answers it in place, or keeps it for the next object of its kind that the
// same thread creates.

namespace BRIVO {

struct Device;

struct ExtensionFunction {
    enum : u32 {
        PipelineState = 2,
        Shader = 3,
        Queue = 18,
        PipelineState2 = 10000,
        Queue2 = 20000,
        Shader2 = 20001,
        MipCount = 20002,
        CommandListValue = 20009,  // comes as the source of a copy
    };
};

// A request that waits. The application can still write into it: copy each field once.
class ExtensionRequest {
  public:
    static constexpr std::size_t PayloadOffset = 32;

    ExtensionRequest(std::shared_ptr<const ExtensionPages> pages, u32 function)
        : pages_(std::move(pages)), function_(function) {}

    u32 Function() const { return function_; }
    // The size that the application declares may lie: what the pages hold is what can be read.
    const u8* Bytes(u64 offset, u64 size) const {
        if (offset > pages_->Size() || size > pages_->Size() - offset) throw Exception(E_INVALIDARG);
        return pages_->Data() + offset;
    }
    // All that the pages hold from there on.
    std::span<const u8> PayloadFrom(u64 offset) const {
        const u64 size = pages_->Size() - PayloadOffset;
        if (offset > size) throw Exception(E_INVALIDARG);
        return {pages_->Data() + PayloadOffset + offset, size - offset};
    }
    std::span<const u8> Payload(u64 offset, u64 size) const {
        const std::span<const u8> rest = PayloadFrom(offset);
        if (size > rest.size()) throw Exception(E_INVALIDARG);
        return rest.first(size);
    }
    template <class T>
    T Read(u64 offset) const {
        return base::Load<T>(Bytes(offset, sizeof(T)));
    }

  private:
    std::shared_ptr<const ExtensionPages> pages_;
    u32 function_;
};

// The request that waits on this thread; none for what a pass creates. Takers look whether it is one of
// theirs, and drop it when they have done what it says.
const std::optional<ExtensionRequest>& WaitingExtensionRequest();
void DropExtensionRequest();

// Whether the request that waits is for the next pipeline state of this kind.
bool IsRequestWaitingForGraphicsPipeline();
bool IsRequestWaitingForComputePipeline();

// A request for a graphics pipeline state serves the first input layout that is created, and waits on for the
// pipeline state itself. Both answer nothing when there is none.
const ExtensionRequest* TakeExtensionRequestForLayout();
std::optional<ExtensionRequest> TakeExtensionRequestForPipeline();

// Reads the request at the start of the pages. Its result is written there.
void ProcessExtensionCall(Device& device, const std::shared_ptr<ExtensionPages>& pages);
// The same for a request that a command list is to copy. Throws E_INVALIDARG when it is none.
void ProcessCopiedExtensionCall(const ExtensionPages& pages);

}  // namespace BRIVO
