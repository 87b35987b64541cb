#include "gpu/memory.h"

#include "gpu/pool.h"
#include "platform/memory.h"
#include "tests/gpu/gpu_test.h"

namespace BRIVO {
namespace {

using Options = DeviceMemory::Options;

constexpr Options Hosts[] = {{false, ddi::Interface20 - 1},
                             {false, ddi::Interface20},
                             {true, ddi::Interface20 - 1},
                             {true, ddi::Interface20}};

struct MemoryTest : GpuTest {};

// Writes through the CPU's address and reads through the GPU's.
void ExpectOneMemory(const sim::Runtime& runtime, const RuntimeMemory& memory, MemoryKind kind,
                     const InternalBuffer& buffer) {
    buffer.cpuAddress[0] = 0x12;
    buffer.cpuAddress[buffer.size - 1] = 0x34;
    const u64 address = WindowOf(memory, kind).base + buffer.gpuAddress;
    const auto place = runtime.kernel.addresses.Find(address);
    ASSERT_TRUE(place);
    ASSERT_GE(place->size, buffer.size);
    EXPECT_EQ(place->memory[0], 0x12);
    EXPECT_EQ(place->memory[buffer.size - 1], 0x34);
}

TEST_F(MemoryTest, CpuAndGpuShareTheMemoryOfEachKind) {
    for (const Options& options : Hosts) {
        const DeviceMemory memory(runtime, options);
        for (const MemoryKind kind :
             {MemoryKind::Buffer, MemoryKind::NormalPriorityBuffer, MemoryKind::Instructions,
              MemoryKind::DynamicState, MemoryKind::Constants, MemoryKind::BorderColors, MemoryKind::Samplers,
              MemoryKind::Views}) {
            SCOPED_TRACE(testing::Message()
                         << "kind " << static_cast<int>(kind) << ", interface " << std::hex
                         << options.interfaceVersion << ", shared " << options.sharesAddresses);
            const auto buffer = AllocateInternalBuffer(memory, kind, MemoryUsage::CommandBuffer, 5000);
            EXPECT_GE(buffer->size, 5000u);
            ExpectOneMemory(runtime, memory, kind, *buffer);
        }
    }
}

TEST_F(MemoryTest, UsesTheCallbacksOfTheInterfaceVersion) {
    ddi::KernelCallbacks& older = runtime.kernelCallbacks;
    ddi::CoreLayerCallbacks& newer = runtime.coreLayerCallbacks;
    const auto allocate = [this](u32 version) {
        const DeviceMemory memory(runtime, {.interfaceVersion = version});
        AllocateInternalBuffer(memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer, 100);
    };
    const auto all = std::tuple(newer.Allocate, newer.Deallocate);
    newer.Allocate = nullptr;
    newer.Deallocate = nullptr;
    allocate(ddi::Interface20 - 1);
    std::tie(newer.Allocate, newer.Deallocate) = all;
    older.Allocate = nullptr;
    older.Deallocate2 = nullptr;
    allocate(ddi::Interface20);
}

TEST_F(MemoryTest, DescribesAndMapsEachKind) {
    const DeviceMemory memory(runtime);
    const ddi::FrontEndAdapterBlock& block = memory->Block();
    const u64 dynamic = block.dynamicStateWindow.base, border = dynamic + (16 << 20);
    const ddi::AddressWindow upper{border, block.dynamicStateWindow.end};
    using Kind = MemoryKind;
    using Usage = MemoryUsage;
    constexpr u32 Own = 0x40000000;
    const struct {
        Kind kind;
        Usage usage;
        std::array<u32, 5> words;  // as the module gets them: the usage, then the flags
        ddi::AddressWindow window;
        u64 protection = 1;
        // clang-format off
    } cases[] = {
        {Kind::Buffer, Usage::Timestamps, {81, 0x400200, 0, 0x280004, 0x80000}, block.resourceWindow},
        {Kind::Buffer, Usage::PerformanceCounters, {50, 0x400000, 0, 0x280004, 0x80000}, block.resourceWindow},
        {Kind::GpuBuffer, Usage::Texture, {49, Own, 0, 0x1280004, 0x80000}, block.resourceWindow},
        {Kind::Instructions, Usage::Instructions, {42, Own, 0, 0x280004, 0x80000}, block.internalBufferWindow, 3},
        {Kind::DynamicState, Usage::DynamicState, {36, Own, 0, 0x280004, 0x80000}, upper},
        {Kind::Constants, Usage::IndirectObjects, {41, Own, 0, 0x280004, 0x80000}, upper},
        {Kind::BorderColors, Usage::DynamicState, {36, Own, 0, 0x280004, 0x80000}, {dynamic, border}},
        {Kind::Samplers, Usage::DynamicState, {36, Own, 0, 0x280004, 0x880000}, upper},
    };
    // clang-format on
    auto& layouts = sim::MemoryLayout();
    layouts.records = true;
    for (const auto& row : cases) {
        runtime.ClearLog();
        layouts.log.descriptions.clear();
        AllocateInternalBuffer(memory, row.kind, row.usage, 8192);
        const auto request = runtime.ArgumentsOf<ddi::MapGpuAddressArguments>("MapGpuAddress").at(0);
        EXPECT_EQ(request.minimum, row.window.base);
        EXPECT_EQ(request.maximum, row.window.end);
        EXPECT_EQ(request.sizeInPages, 2u);
        EXPECT_EQ(request.protection, row.protection);
        ASSERT_EQ(layouts.log.descriptions.size(), 1u);
        const siblings::SkmLayoutDescription& described = layouts.log.descriptions[0];
        EXPECT_THAT(row.words, testing::ElementsAre(described.usage, described.flags0, described.flags1,
                                                    described.flags2, described.flags3));
        EXPECT_EQ(described.width, 8192u);
    }
    layouts.Reset();
}

TEST_F(MemoryTest, WaitsForSlowPaging) {
    runtime.kernel.isPagingSlow = true;
    const DeviceMemory memory(runtime);
    AllocateInternalBuffer(memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer, 100);
    EXPECT_EQ(runtime.CallCount("WaitFromCpu"), 2u);
}

TEST_F(MemoryTest, RefusesSizesAboveTheLimit) {
    for (const Options& options : Hosts) {
        const DeviceMemory memory(runtime, options);
        for (const MemoryKind kind : {MemoryKind::Buffer, MemoryKind::DynamicState, MemoryKind::Cpu}) {
            for (const u64 size : {u64{0xFFFFF001}, u64{1} << 32, ~u64{0}}) {
                GpuPool pool(memory, kind, MemoryUsage::CommandBuffer);
                EXPECT_EQ(Guard([&] { pool.AllocateBlock(size); }), E_OUTOFMEMORY);
            }
        }
    }
}

}  // namespace
}  // namespace BRIVO
