#pragma once

#include <optional>
#include <span>

#include "base/bytes.h"
#include "base/failure.h"
#include "resources/extension_heap.h"

// Applications reach functions that the runtime does not know by writing a request into a buffer of a special
// kind and unmapping the buffer. The driver writes its answer there, or keeps the request for the next object
// of the right kind that the same thread creates.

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
        CommandListValue = 20009,  // sent as the source of a copy in a command list
    };
};

// A pending request. The application can still write into it, so read each field only once.
class ExtensionRequest {
  public:
    static constexpr std::size_t PayloadOffset = 32;

    ExtensionRequest(std::shared_ptr<const ExtensionPages> pages, u32 function)
        : pages_(std::move(pages)), function_(function) {}

    u32 Function() const { return function_; }
    // Throws E_INVALIDARG beyond the end of the pages. The size that the application declares is not trusted.
    const u8* Bytes(u64 offset, u64 size) const {
        if (offset > pages_->Size() || size > pages_->Size() - offset) throw Exception(E_INVALIDARG);
        return pages_->Data() + offset;
    }
    // The payload from `offset` to the end of the pages.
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

// The request that is pending on this thread; none while a post-processing pass calls the driver. Callers
// must check that the request is for them, and drop it after they have carried it out.
const std::optional<ExtensionRequest>& PendingExtensionRequest();
void DropExtensionRequest();

// Whether the pending request is for the next pipeline state of this kind.
bool IsRequestPendingForGraphicsPipeline();
bool IsRequestPendingForComputePipeline();

// A request for a graphics pipeline state applies to the next input layout that is created, and stays pending
// for the pipeline state itself. Both functions return nothing if there is no such request.
const ExtensionRequest* TakeExtensionRequestForLayout();
std::optional<ExtensionRequest> TakeExtensionRequestForPipeline();

// Answers the request at the start of the pages, if there is one, or keeps it pending on this thread. Writes
// the result into the request.
void ProcessExtensionCall(Device& device, const std::shared_ptr<ExtensionPages>& pages);
// Answers a request that a command list is to copy. Throws E_INVALIDARG if the pages hold no request.
void ProcessCopiedExtensionCall(const ExtensionPages& pages);

}  // namespace BRIVO
