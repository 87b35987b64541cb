#pragma once

#include <utility>

#include "sim/pipelines.h"
#include "sim/resource.h"

// The simulator's objects as an application wants them: whole, or not at all.

namespace frame {

// Ends the frame.
struct Failure {
    HRESULT result;
};

void Require(HRESULT result);
void RequireNone(const std::vector<HRESULT>& errors);
// Entries without a result report their errors for the device.
void RequireNoErrors(const sim::Device& device);

// Throws Failure unless the driver has made the object.
template <class Object>
struct Made : Object {
    template <class... Arguments>
    explicit Made(const sim::Device& device, const Arguments&... arguments) : Object(device, arguments...) {
        RequireNoErrors(device);
        if constexpr (requires(const Object& object) { object.Result(); }) Require(this->Result());
    }
};

// A buffer that the processor reaches as long as it lives.
class MappedBuffer : public Made<sim::Resource> {
  public:
    MappedBuffer(const sim::Device& device, u64 size, u32 flags = 0);
    ~MappedBuffer() { Unmap(); }

    template <class T>
    T* As() const {
        return static_cast<T*>(memory_);
    }

  private:
    void* memory_ = nullptr;
};

// A heap of views that shaders see.
class ShaderViews : public Made<sim::DescriptorHeap> {
  public:
    ShaderViews(const sim::Device& device, u32 count) : Made(device, ddi::DescriptorHeapType::Views, count) {}

    u64 CpuHandle(u32 index) const { return CpuStart() + OffsetOf(index); }
    u64 GpuHandle(u32 index) const { return GpuStart() + OffsetOf(index); }
    void Bind(const sim::CommandList& list) const;

  private:
    u64 OffsetOf(u32 index) const;
};

void Transition(const sim::Device& device, const sim::CommandList& list, const sim::Resource& resource,
                u32 before, u32 after);

}  // namespace frame
