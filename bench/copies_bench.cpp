#include "bench/empty_driver.h"
#include "bench/host.h"
#include "sim/resource.h"

namespace {

using bench::HandleRecord;
using bench::Subject;

constexpr ddi::Format Color = ddi::Format::R8G8B8A8_UNORM;

struct Host : bench::Host {
    sim::Resource upload{app.device, sim::DescribeBuffer(1 << 20)};
    sim::Resource buffer{app.device, sim::DescribeBuffer(1 << 20)};
    sim::Resource texture{app.device, sim::DescribeTexture(Color, 256, 256)};
    const bench::Entry<slot::CopyBufferRegion> copyBuffer{app.device};
    const bench::Entry<slot::CopyTextureRegion> copyTexture{app.device};

    void Start() {
        close(list.Handle());
        Reset();
    }
};

// Makes copies before the measurement, because the first ones upload their kernel and allocate the list's
// memory.
template <bench::SetUp Copies>
Subject WarmedUp() {
    const Subject subject = Copies();
    subject.run(1 << 14);
    return subject;
}

Subject CopyBuffers() {
    auto host = std::make_shared<Host>();
    return {.run =
                [=](std::size_t n) {
                    HandleRecord* const list = host->list.Handle();
                    const ddi::BufferPlacement to{host->buffer.Handle(), 256},
                        from{host->upload.Handle(), 512};
                    while (n--) host->copyBuffer(list, to, from, u64{4096});
                },
            .prepare = [=](std::size_t) { host->Start(); }};
}

Subject UploadTextures() {
    auto host = std::make_shared<Host>();
    return {.run =
                [=](std::size_t n) {
                    HandleRecord* const list = host->list.Handle();
                    const ddi::Footprint footprint{Color, 256, 256, 1, 1024, 0};
                    const ddi::BufferPlacement to{host->texture.Handle(), 0},
                        from{host->upload.Handle(), 512};
                    const ddi::CopyKind subresource{ddi::CopyKind::Subresource},
                        placed{ddi::CopyKind::PlacedFootprint, &footprint};
                    while (n--) host->copyTexture(list, &to, subresource, 0u, 0u, 0u, &from, placed, nullptr);
                },
            .prepare = [=](std::size_t) { host->Start(); }};
}

// What a copy that needs only one draw writes: six flushes, the state and the draw; dynamic state, a binding
// table of two surface states, and vertices.
constexpr std::size_t BytesOfCopy = 6 * 24 + 720 + 160 + 64 + 4 + 256 + 8 + 128 + 96;

BENCHMARK_AGAINST_FLOOR("transfer.copy_buffer", WarmedUp<CopyBuffers>, bench::CopyThroughSlot<BytesOfCopy>,
                        bench::AtMost{3.75});
BENCHMARK_AGAINST_FLOOR("transfer.copy_texture", WarmedUp<UploadTextures>,
                        bench::CopyThroughSlot<BytesOfCopy>, bench::AtMost{4.35});

}  // namespace
