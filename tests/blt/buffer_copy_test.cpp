#include "sim/slots.h"
#include "tests/blt/model_test.h"

namespace sim {
namespace {

using BufferCopies = ModelTest;

void CopyBox(const CommandList& list, ModelResource& to, u32 x, ModelResource& from, u32 left, u32 size) {
    CopyRegion(list, {to, 0}, {x, 0, 0}, {from, 0}, ddi::Box{left, 0, 0, left + size, 1, 1});
}

TEST_F(BufferCopies, MoveTheirBytesAtEveryAlignment) {
    constexpr u32 Room = 512;
    ModelResource &from = NewBuffer(Room), &to = NewBuffer(2 * 17 * 17 * 4 * Room);
    const CommandList list = NewList();
    u32 place = 0;
    for (u32 source = 0; source <= 16; ++source) {
        for (u32 target = 0; target <= 16; ++target) {
            for (const u32 size : {1u, 127u, 128u, 304u}) {
                CopyBytes(list, to, place + target, from, source, size);
                CopyBox(list, to, place + Room + target, from, source, size);
                place += 2 * Room;
            }
        }
    }
    RunAndCompare(list);
}

TEST_F(BufferCopies, UseFewRectangles) {
    const struct {
        bool isBox;
        u32 to, from, size;
        Sizes pieces;
    } cases[] = {
        {false, 0, 16, 1 << 20, {{16384, 4, 16}}},
        {false, 16, 0, (1 << 20) + 112, {{16384, 4, 16}, {1, 4, 16}, {3, 1, 16}}},
        {false, 1, 0, 200003, {{16384, 12, 1}, {848, 4, 1}, {3, 1, 1}}},
        {true, 3, 5, 100, {{100, 1, 1}}},
        {true, 10, 3, 1000, {{54, 1, 1}, {50, 1, 1}, {14, 4, 16}}},
        {true, 64, 7, (1 << 20) + 130, {{2, 1, 1}, {16384, 4, 16}, {2, 4, 16}}},
    };
    ModelResource &from = NewBuffer(0x110000), &to = NewBuffer(0x110000);
    for (const auto& test : cases) {
        SCOPED_TRACE(test.size);
        const CommandList list = NewList();
        test.isBox ? CopyBox(list, to, test.to, from, test.from, test.size)
                   : CopyBytes(list, to, test.to, from, test.from, test.size);
        RunAndCompare(list);
        EXPECT_EQ(PieceSizes(), test.pieces);
        EXPECT_EQ(Piece(0).Kernel(), test.isBox ? 18u : 11u);
    }
}

TEST_F(BufferCopies, OfAllBytesEndWithTheBuffer) {
    ModelResource &from = NewBuffer(1001), &whole = NewBuffer(1001), &region = NewBuffer(20000);
    const CommandList list = NewList();
    CopyWhole(list, whole, from);
    CopyRegion(list, {region, 0}, {5, 0, 0}, {from, 0});
    RunAndCompare(list);
}

TEST_F(BufferCopies, OutsideABufferAreRefused) {
    ModelResource &small = NewBuffer(100), &large = NewBuffer(1000),
                  &texture = NewTexture({Format::R8_UINT, 64, 64});
    const struct {
        ddi::BufferPlacement to, from;
        u64 size;
    } cases[] = {
        {{small.Handle(), 1}, {large.Handle(), 0}, 100},
        {{large.Handle(), 0}, {small.Handle(), 1}, 100},
        {{large.Handle(), ~u64{0}}, {small.Handle(), 0}, 2},
        {{large.Handle(), u64{1} << 32}, {small.Handle(), 0}, 2},
        {{large.Handle(), 2}, {small.Handle(), 2}, ~u64{0}},
        {{texture.Handle(), 0}, {small.Handle(), 0}, 4},
        {{nullptr, 0}, {small.Handle(), 0}, 4},
    };
    const CommandList list = NewList();
    for (const auto& test : cases) {
        list.Call(slot::CopyBufferRegion, test.to, test.from, test.size);
        EXPECT_THAT(list.TakeErrors(), testing::ElementsAre(E_INVALIDARG)) << &test - cases;
    }
    list.Call(slot::CopyBufferRegion, {small.Handle(), 0}, {large.Handle(), 0}, 0);
    RunAndCompare(list);
    EXPECT_THAT(CommandsNamed("CmdPixelShader"), testing::IsEmpty());
}

TEST_F(BufferCopies, WithAResourceWhoseCreationFailedDoNothing) {
    BRIVO::HandleRecord failed{};
    BRIVO::HandleRecord* const buffer = NewBuffer(100).Handle();
    constexpr ddi::CopyKind Subresource{ddi::CopyKind::Subresource};
    const CommandList list = NewList();
    for (const auto& [to, from] : {std::pair(&failed, buffer), std::pair(buffer, &failed)}) {
        const ddi::BufferPlacement destination{to, 0}, source{from, 0};
        list.Call(slot::CopyBufferRegion, destination, source, 4);
        list.Call(slot::CopyTextureRegion, &destination, Subresource, 0, 0, 0, &source, Subresource, nullptr);
        list.Call(slot::ResourceCopy, to, from);
    }
    RunAndCompare(list);
    EXPECT_THAT(CommandsNamed("CmdPixelShader"), testing::IsEmpty());
}

// Only a few pages of the buffers have memory.
TEST_F(BufferCopies, ReachBeyondFourGigabytes) {
    constexpr u64 Giga = u64{1} << 30, Page = 0x10000;
    constexpr u64 Pages[] = {0, 4 * Giga - Page, 4 * Giga, 5 * Giga - Page, 5 * Giga};
    const Resource from(app->device, DescribeBuffer(6 * Giga), Resource::Reserved{});
    const Resource to(app->device, DescribeBuffer(6 * Giga), Resource::Reserved{});
    std::vector<u8> sourceBytes(std::size(Pages) * Page), targetBytes(sourceBytes.size());
    for (u8& byte : sourceBytes) byte = static_cast<u8>(random() | 1);
    for (u64 i = 0; i < std::size(Pages); ++i) {
        runtime.kernel.addresses.Map(from.GpuAddress() + Pages[i], Page, &sourceBytes[i * Page], 0);
        runtime.kernel.addresses.Map(to.GpuAddress() + Pages[i], Page, &targetBytes[i * Page], 0);
    }
    ModelResource& texture = NewTexture({Format::R8_UINT, 16, 2});
    const ddi::Footprint footprint = FootprintOf(texture[0]);
    const ddi::BufferPlacement inTexture{texture.Handle(), 0}, inBuffer{from.Handle(), 5 * Giga};

    const CommandList list = NewList();
    list.Call(slot::CopyBufferRegion, {to.Handle(), 16}, {from.Handle(), 16}, 5 * Giga);
    list.Call(slot::CopyBufferRegion, {to.Handle(), 5 * Giga + 101}, {from.Handle(), 4 * Giga + 7}, 9);
    list.Call(slot::CopyTextureRegion, &inTexture, {ddi::CopyKind::Subresource}, 0, 0, 0, &inBuffer,
              {ddi::CopyKind::PlacedFootprint, &footprint}, nullptr);
    std::copy_n(&sourceBytes[4 * Page], 32, texture[0].At(0));
    RunAndCompare(list);

    std::vector<u8> expected(targetBytes.size());
    std::copy_n(&sourceBytes[16], 4 * Page, &expected[16]);
    std::copy_n(&sourceBytes[2 * Page + 7], 9, &expected[4 * Page + 101]);
    EXPECT_TRUE(targetBytes == expected);
}

TEST_F(BufferCopies, FromARequestAnswerItAndCopyNothing) {
    constexpr HRESULT Unanswered = 77;
    struct Request {
        u32 function;
        char text[21];  // in memory, the size overwrites its terminating zero
    };
    const struct {
        Request request;
        u32 size;
        HRESULT answer;
    } cases[] = {
        {{20009, "DX12ORVXRESCEXTNFUNC"}, 40, S_OK},
        {{20009, "DX12ORVXRESCEXTNFU02"}, 40, S_OK},
        {{20009, "DX12ORVXRESCEXTNFUNC"}, 39, E_OUTOFMEMORY},
        {{20008, "DX12ORVXRESCEXTNFUNC"}, 40, E_OUTOFMEMORY},
        {{20009, "DX12ORVXCAPSEXTNFUNC"}, 40, Unanswered},
    };
    ModelResource& to = NewBuffer(64);
    const Resource from(app->device, DescribeBuffer(64 | ddi::ResourceDescription::ExtensionHeapWidth),
                        UploadMemory);
    void* const memory = from.Map();
    const CommandList list = NewList();
    for (const auto& test : cases) {
        base::Store<Request>(memory, 0, test.request);
        base::Store<u32>(memory, 24, test.size);
        base::Store<HRESULT>(memory, 28, Unanswered);
        list.Call(slot::CopyBufferRegion, {to.Handle(), 0}, {from.Handle(), 0}, 40);
        EXPECT_EQ(base::Load<HRESULT>(memory, 28), test.answer) << &test - cases;
        EXPECT_EQ(list.TakeErrors().size(), test.answer == Unanswered ? 1u : 0u);
    }
    RunAndCompare(list);
}

}  // namespace
}  // namespace sim
