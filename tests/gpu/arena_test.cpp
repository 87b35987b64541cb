#include "gpu/arena.h"

#include <random>

#include "tests/gpu/gpu_test.h"

namespace BRIVO {
namespace {

struct ArenaTest : GpuTest {
    DeviceMemory memory{runtime};
};

// Marks each reservation, and expects that no later one has overwritten it.
class Reservations {
  public:
    void Add(const CommandSpace& space, u64 size) {
        const u8 mark = static_cast<u8>(spaces_.size() % 251 + 1);
        std::memset(space.cpu, mark, size);
        spaces_.push_back({space, size, mark});
    }
    void ExpectUntouched(const sim::Runtime& runtime, u64 window) const {
        for (const auto& [space, size, mark] : spaces_) {
            const auto place = runtime.kernel.addresses.Find(window + space.gpuAddress);
            ASSERT_TRUE(place && place->size >= size);
            for (u64 i = 0; i < size; ++i) ASSERT_EQ(place->memory[i], mark);
        }
    }

  private:
    struct Entry {
        CommandSpace space;
        u64 size;
        u8 mark;
    };
    std::vector<Entry> spaces_;
};

TEST_F(ArenaTest, ReservationsNeverOverlap) {
    for (const ArenaPolicy& policy :
         {DoublingArena, SteadyArena, RecordArena, TimestampArena, BorderColorArena}) {
        GpuPool pool(memory, MemoryKind::DynamicState);
        ChunkArena arena(policy);
        arena.Initialize(pool);
        Reservations reservations;
        std::minstd_rand random(1);
        for (int i = 0; i < 600; ++i) {
            const u64 size = i % 50 == 0 ? 100'000 : random() % 700;
            const u32 alignment = 1u << random() % 7;
            const CommandSpace space = arena.Reserve(size, alignment);
            ASSERT_EQ(space.gpuAddress % alignment, 0u);
            reservations.Add(space, size);
        }
        reservations.ExpectUntouched(runtime, pool.Window().base);
    }
}

TEST_F(ArenaTest, BorderColorsStayInTheLowPart) {
    GpuPool pool(memory, MemoryKind::BorderColors);
    ChunkArena arena(BorderColorArena);
    arena.Initialize(pool);
    EXPECT_EQ(Guard([&] { arena.Reserve((8 << 20) + 1); }), E_OUTOFMEMORY);
    EXPECT_EQ(arena.Reserve(8 << 20).offset, 0u);
}

TEST_F(ArenaTest, TimestampChunksStartWithAZeroedHeader) {
    GpuPool pool(memory, MemoryKind::Buffer, MemoryUsage::Timestamps);
    ChunkArena arena(TimestampArena);
    for (int round = 0; round < 2; ++round) {
        arena.Initialize(pool);
        arena.Grow();
        EXPECT_EQ(base::Load<u32>(arena.Header(), 4), 0u);
        EXPECT_EQ(arena.Reserve(8).offset, 16u);
        base::Store<u32>(arena.Header(), 4, 1);
        arena.Release();
        pool.RecycleBlocks();
    }
}

TEST_F(ArenaTest, StateHeapKeepsBothPartsOfAChunkApart) {
    GpuPool pool(memory, MemoryKind::Buffer, MemoryUsage::SurfaceStates);
    StateHeap heap;
    heap.Initialize(pool);
    Reservations reservations;
    std::minstd_rand random(2);
    u64 base = 0;
    int changes = 0;
    for (int i = 0; i < 3000; ++i) {
        const u32 entries = random() % 300;
        const u32 states = random() % 40 + 1;
        if (heap.MakeRoom(entries * 4, states * 64)) ++changes;
        const CommandSpace table = heap.ReserveBindingTable(entries);
        const CommandSpace surfaces = heap.ReserveStateHeapSpace(64 * states);
        if (base != heap.BaseAddress()) --changes;
        base = heap.BaseAddress();
        ASSERT_EQ(table.gpuAddress, base + table.offset);
        ASSERT_EQ(surfaces.gpuAddress, base + surfaces.offset);
        ASSERT_EQ(table.offset % 32, 0u);
        ASSERT_EQ(surfaces.offset % 64, 0u);
        ASSERT_LT(table.offset + 4 * entries, 0x10000u) << "commands store it in 16 bits";
        reservations.Add(table, entries * 4);
        reservations.Add(surfaces, states * 64);
    }
    EXPECT_EQ(changes, 0) << "each change of chunk is reported";
    reservations.ExpectUntouched(runtime, 0);
}

TEST_F(ArenaTest, StateHeapStartsWithNullSurfaces) {
    GpuPool pool(memory, MemoryKind::Buffer, MemoryUsage::SurfaceStates);
    StateHeap heap;
    heap.Initialize(pool);
    EXPECT_EQ(heap.ReserveBindingTable(1).offset, 320u);
    const CommandSpace surface = heap.Reserve();
    EXPECT_EQ(surface.offset, 0x8800u);
    const u8* chunk = surface.cpu - surface.offset;
    for (u32 samples = 1, code = 0; samples <= 16; samples *= 2, ++code) {
        const u8* state = chunk + StateHeap::NullSurfaceOffset(samples);
        EXPECT_EQ(base::Load<u32>(state), 0xE31D4000u);
        EXPECT_EQ(base::Load<u32>(state, 16), 8 * code);
        EXPECT_EQ(base::Load<u32>(state, 28), 0x09770000u);
    }
}

TEST_F(ArenaTest, StateHeapRefusesRequestsThatNoChunkCanHold) {
    GpuPool pool(memory, MemoryKind::Buffer, MemoryUsage::SurfaceStates);
    StateHeap heap;
    heap.Initialize(pool);
    const u64 base = heap.BaseAddress();
    EXPECT_EQ(Guard([&] { heap.ReserveBindingTable(0x4000); }), E_OUTOFMEMORY);
    EXPECT_EQ(Guard([&] { heap.ReserveStateHeapSpace(0x100000); }), E_OUTOFMEMORY);
    EXPECT_EQ(heap.BaseAddress(), base);
    const CommandSpace largest = heap.ReserveStateHeapSpace(0x100000 - 320);
    std::memset(largest.cpu, 1, (0x4000 - 5) * 64);
    heap.ReserveBindingTable((0x10000 - 640) / 4);
}

TEST_F(ArenaTest, LinearBufferEndsWithItsBlock) {
    GpuPool pool(memory, MemoryKind::CpuPage);
    PooledLinearBuffer buffer(pool);
    EXPECT_EQ(buffer.Reserve(33, 64).offset, 0u);
    EXPECT_EQ(buffer.Reserve(4032, 64).offset, 64u);
    EXPECT_EQ(Guard([&] { buffer.Reserve(1, 1); }), E_OUTOFMEMORY);
}

}  // namespace
}  // namespace BRIVO
