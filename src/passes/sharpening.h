#pragma once

#include "passes/image.h"
#include "passes/sharpening_kernels.h"
#include "passes/view_tables.h"

// The sharpening pass: filters an image into a texture of its own, and copies that back.

namespace BRIVO::AuxPassB {

struct DeviceObject {
    DeviceObject(const passes::Host& host, u32 strengthPercentage);

    passes::Handle Pipeline(Kernel kernel) const { return pipelines[static_cast<u32>(kernel)]; }

    const passes::Client client;
    passes::OwnObjects objects{client};
    const passes::Handle rootSignature;
    std::array<passes::Handle, KernelCount> pipelines{};
    const f32 strength;
};

class ResourceObject {
  public:
    static bool Suits(const DeviceObject& device, const passes::Image& image);
    ResourceObject(const DeviceObject& device, const passes::Image& image);

    // Expects the image in the state for presenting, and returns it to that state.
    void RecordPass(passes::Handle list);

  private:
    const DeviceObject& device_;
    const passes::Image image_;
    passes::OwnObjects objects_;
    const passes::ViewTables views_;
    const passes::Committed intermediate_;
};

}  // namespace BRIVO::AuxPassB
