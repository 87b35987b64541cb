#include <emmintrin.h>

#include <memory>
#include <vector>

#include "bench/bench.h"
#include "core/adapter.h"
#include "core/device.h"
#include "ddi/descriptors.h"
#include "ddi/format.h"
#include "gpu/surface_state.h"
#include "sim/machine.h"
#include "sim/resource.h"
#include "sim/slots.h"

namespace {

using bench::Subject;
using ddi::DescriptorHeapDescription;
using ddi::DescriptorHeapType;

constexpr u32 Count = 10'000;
constexpr u32 Size = 64;

// A texture, a heap that applications prepare their views in and one that the GPU reads.
struct Scene {
    struct Heap {
        Heap(const sim::Device& ofDevice, u32 flags) : device(ofDevice) {
            const DescriptorHeapDescription description{DescriptorHeapType::Views, Count, flags};
            device.Call(slot::CreateDescriptorHeap, &description, memory.Handle());
            start = device.Call(slot::GetCpuDescriptorHandleForHeapStart, memory.Handle());
        }
        ~Heap() { device.Call(slot::DestroyDescriptorHeap, memory.Handle()); }

        const sim::Device& device;
        sim::PrivateMemory memory;
        u64 start;
    };

    sim::Machine machine;
    sim::Runtime runtime;
    sim::Adapter adapter{runtime};
    sim::Device device{adapter};
    sim::Resource texture{device, sim::DescribeTexture(ddi::Format::R8G8B8A8_UNORM, 256, 256)};
    Heap prepared{device, DescriptorHeapDescription::CpuVisible};
    Heap visible{device, DescriptorHeapDescription::CpuVisible | DescriptorHeapDescription::GpuVisible};
};

Subject CopyRanges() {
    auto scene = std::make_shared<Scene>();
    constexpr u32 Sources = 100, PerSource = Count / Sources;
    std::vector<u64> starts;
    for (u32 i = 0; i < Sources; ++i)
        starts.push_back(scene->prepared.start + i * 37 % Sources * PerSource * Size);
    const std::vector<u32> sizes(Sources, PerSource);
    return {[=](std::size_t n) {
        const auto copy = scene->device.Entry(slot::CopyDescriptors).function;
        while (n--)
            copy(scene->device.Handle(), 1, &scene->visible.start, &Count, Sources, starts.data(),
                 sizes.data(), DescriptorHeapType::Views);
    }};
}

Subject CopyOneByOne(const std::shared_ptr<Scene>& scene) {
    return {[=](std::size_t n) {
        const auto copy = scene->device.Entry(slot::CopyDescriptorsSimple).function;
        while (n--) {
            for (u32 i = 0; i < Count; ++i)
                copy(scene->device.Handle(), 1, scene->visible.start + i * Size,
                     scene->prepared.start + i * Size, DescriptorHeapType::Views);
        }
    }};
}

Subject CopyOneByOne() {
    return CopyOneByOne(std::make_shared<Scene>());
}

// The driver also passes each call on to the video module, whose entry does nothing here.
Subject CopyOneByOneWithVideoModule() {
    auto scene = std::make_shared<Scene>();
    BRIVO::Adapter& adapter = BRIVO::ObjectFromHandle<BRIVO::Device>(scene->device.Handle()).adapter;
    adapter.video.deviceCore[slot::CopyDescriptorsSimple.number] = reinterpret_cast<void*>(+[] {});
    return CopyOneByOne(scene);
}

Subject StreamTheSameBytes() {
    auto scene = std::make_shared<Scene>();
    return {[=](std::size_t n) {
        while (n--) {
            auto* to = reinterpret_cast<__m128i*>(scene->visible.start);
            auto* from = reinterpret_cast<const __m128i*>(scene->prepared.start);
            for (u32 i = 0; i < Count * Size / sizeof *to; ++i)
                _mm_stream_si128(to + i, _mm_load_si128(from + i));
            bench::ClobberMemory();
        }
    }};
}

Subject DescribeTexture() {
    auto scene = std::make_shared<Scene>();
    return {[=](std::size_t n) {
        const auto create = scene->device.Entry(slot::CreateShaderResourceView).function;
        const ddi::ShaderResourceViewDescription description{.resource = scene->texture.Handle(),
                                                             .format = ddi::Format::R8G8B8A8_UNORM,
                                                             .dimension = ddi::ViewDimension::Texture2D,
                                                             .componentMapping = 0x1688,
                                                             .texture2D = {.mipCount = 1, .arraySize = 1}};
        for (std::size_t i = 0; i < n; ++i)
            create(scene->device.Handle(), &description, scene->visible.start + i % Count * Size);
    }};
}

Subject StoreSixtyFourBytes() {
    auto scene = std::make_shared<Scene>();
    return {[=](std::size_t n) {
        const BRIVO::SurfaceStateDescriptor view;
        for (std::size_t i = 0; i < n; ++i) {
            *reinterpret_cast<BRIVO::SurfaceStateDescriptor*>(scene->visible.start + i % Count * Size) = view;
            bench::ClobberMemory();
        }
    }};
}

BENCHMARK_AGAINST_FLOOR("descriptors.copy_range", CopyRanges, StreamTheSameBytes, bench::AtMost{1.2});
BENCHMARK_AGAINST_FLOOR("descriptors.copy_one", CopyOneByOne, StreamTheSameBytes, bench::AtMost{4.5});
BENCHMARK_AGAINST_FLOOR("descriptors.copy_one_video", CopyOneByOneWithVideoModule, StreamTheSameBytes,
                        bench::AtMost{5.2});
BENCHMARK_AGAINST_FLOOR("descriptors.texture_view", DescribeTexture, StoreSixtyFourBytes, bench::AtMost{9.2});

}  // namespace
