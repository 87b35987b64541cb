#pragma once

#include "sim/pipelines.h"
#include "sim/resource.h"

// The driver's objects as an application uses them. Their constructors throw Failure if the driver cannot
// create them.

namespace frame {

// Thrown to end the frame.
struct Failure {
    HRESULT result;
};

void Require(HRESULT result);
// Throws Failure if the driver has reported an error for the device, as entries without a result do.
void RequireNoErrors(const sim::Device& device);

// An object whose constructor throws Failure if the driver cannot create it.
template <class Object>
struct Checked : Object {
    template <class... Arguments>
    explicit Checked(const sim::Device& device, const Arguments&... arguments)
        : Object(device, arguments...) {
        RequireNoErrors(device);
        if constexpr (requires(const Object& object) { object.Result(); }) Require(this->Result());
    }
};

// A buffer that stays mapped for the processor.
class MappedBuffer : public Checked<sim::Resource> {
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

// A shader-visible descriptor heap of views.
class ShaderViews : public Checked<sim::DescriptorHeap> {
  public:
    ShaderViews(const sim::Device& device, u32 count)
        : Checked(device, ddi::DescriptorHeapType::Views, count) {}

    u64 CpuHandle(u32 index) const { return CpuStart() + OffsetOf(index); }
    u64 GpuHandle(u32 index) const { return GpuStart() + OffsetOf(index); }
    void Bind(const sim::CommandList& list) const;

  private:
    u64 OffsetOf(u32 index) const;
};

// A list with an allocator of its own.
class List {
  public:
    explicit List(const sim::Device& device, ddi::CommandListType type = ddi::CommandListType::Commands)
        : device_(device), allocator_(device), pool_(device, allocator_), list_(device, pool_, type) {}

    const sim::CommandList& operator*() const { return list_; }
    const sim::CommandList* operator->() const { return &list_; }

    void Transition(const sim::Resource& resource, u32 before, u32 after) const;
    // Both throw Failure when anything has gone wrong since the list was opened.
    void Close() const;
    void CloseAndExecute(const sim::CommandQueue& queue) const;

  private:
    const sim::Device& device_;
    const Checked<sim::CommandAllocator> allocator_;
    const Checked<sim::CommandPool> pool_;
    const Checked<sim::CommandList> list_;
};

// Returns the allocation that the driver tells the runtime to display.
u32 RecordPresent(const sim::Device& device, const sim::CommandList& list, const sim::CommandQueue& queue,
                  const sim::Resource& image);

// Waits without calling the driver: fences belong to the runtime.
void WaitForGpu(const sim::Device& device);

inline constexpr ddi::Format PixelFormat = ddi::Format::R8G8B8A8_UNORM;
inline constexpr ddi::HeapDescription ScreenMemory{.memoryPool = sim::GpuMemory.memoryPool,
                                                   .flags = ddi::HeapDescription::Primary};

}  // namespace frame
