#include <vector>

#include "bench/bench.h"
#include "bench/host.h"
#include "core/device.h"
#include "ddi/format.h"
#include "siblings/skm_allocation.h"
#include "sim/machine.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/resource.h"

namespace {

using bench::Subject;
using BRIVO::HandleRecord;

// Creates and destroys one resource in a heap, again and again.
class Placer {
  public:
    explicit Placer(const ddi::ResourceDescription& description) : description_{description} {
        runtime_.keepsLog = false;
        description_.placementBuffer = buffer_.Handle();
    }

    void Place() {
        create_(device_.Handle(), nullptr, nullptr, 0, &description_, nullptr, 0, resource_.Handle());
        destroy_(device_.Handle(), nullptr, resource_.Handle());
    }

    siblings::SkmClient& Layouts() const {
        return BRIVO::ObjectFromHandle<BRIVO::Device>(device_.Handle()).memory.Layouts();
    }
    // The surfaces that the memory-layout module lays out for the resource.
    std::vector<siblings::SkmLayoutDescription> Surfaces() {
        sim::MemoryLayoutControl& module = sim::MemoryLayout();
        module.Reset();
        module.records = true;
        Place();
        const std::vector<siblings::SkmLayoutDescription> surfaces = module.log.descriptions;
        module.Reset();
        return surfaces;
    }

  private:
    sim::Machine machine_;
    sim::Runtime runtime_;
    sim::Adapter adapter_{runtime_};
    sim::Device device_{adapter_};
    sim::Resource buffer_{device_, sim::DescribeBuffer(64 << 20)};
    sim::PrivateMemory resource_;
    ddi::CastableResourceDescription description_;
    const bench::Entry<slot::CreateHeapAndResource> create_{device_};
    const bench::Entry<slot::DestroyHeapAndResource> destroy_{device_};
};

ddi::ResourceDescription Buffer() {
    return sim::DescribeBuffer(65536);
}

ddi::ResourceDescription Texture() {
    return sim::DescribeTexture(ddi::Format::R8G8B8A8_UNORM, 1024, 1024, ddi::ResourceFlags::RenderTarget);
}

template <auto Describe>
Subject CreateAndDestroy() {
    auto placer = std::make_shared<Placer>(Describe());
    return {[=](std::size_t n) {
        while (n-- != 0) placer->Place();
    }};
}

// Lays out the same surfaces with the memory-layout module alone. This is the floor for CreateAndDestroy,
// since a placed resource needs nothing from the runtime.
template <auto Describe>
Subject LayOutSurfaces() {
    auto placer = std::make_shared<Placer>(Describe());
    return {[placer, surfaces = placer->Surfaces(), &client = placer->Layouts()](std::size_t n) {
        while (n-- != 0) {
            for (const siblings::SkmLayoutDescription& surface : surfaces)
                bench::DoNotOptimize(siblings::GetAllocationSize(*siblings::CreateLayout(client, surface)));
        }
    }};
}

BENCHMARK_AGAINST_FLOOR("resources.buffer", CreateAndDestroy<Buffer>, LayOutSurfaces<Buffer>,
                        bench::AtMost{2.55});
BENCHMARK_AGAINST_FLOOR("resources.texture", CreateAndDestroy<Texture>, LayOutSurfaces<Texture>,
                        bench::AtMost{2.05});

}  // namespace
