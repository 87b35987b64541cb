#pragma once

#include "passes/anti_aliasing/kernels.h"
#include "passes/image.h"
#include "passes/recorder.h"

// The anti-aliasing pass: creates the objects that its kernels need, and records the kernels.

namespace BRIVO::AuxPassA {

struct DeviceObject {
    explicit DeviceObject(const passes::Host& host);

    passes::Handle Pipeline(Kernel kernel) const { return pipelines[static_cast<u32>(kernel)]; }

    const passes::Client client;
    passes::OwnObjects objects{client};
    const passes::Handle rootSignature;
    const std::array<passes::Handle, KernelCount> pipelines;
    const passes::Handle dispatchSignature;
};

class ResourceObject {
  public:
    static bool Suits(const DeviceObject& device, const passes::Image& image);
    ResourceObject(const DeviceObject& device, const passes::Image& image);

    // Expects the image in the state for presenting, and returns it to that state.
    void RecordPass(passes::Handle list);

  private:
    // These create a texture or buffer for intermediate data, and its view in the table of each slice.
    passes::Committed AddTexture(u32 view, ddi::Format format, u32 width, u32 height);
    passes::Committed AddList(u32 view, ddi::Format format, u32 elements, u32 stride);
    void RecordSlice(const passes::Recorder& recorder, u32 slice) const;

    const DeviceObject& device_;
    const passes::Image image_;
    passes::OwnObjects objects_;
    const passes::ViewTables views_;
    // See ArgumentBuffer. Each image has its own, because several queues may present at the same time.
    const passes::Committed arguments_;
    passes::Committed edgeMasks_{}, candidates_{}, quads_{}, records_{}, heads_{};
    Kernel blend_ = Kernel::BlendLowRange;
    Kernel resolve_ = Kernel::ResolveLowRange;
};

}  // namespace BRIVO::AuxPassA
