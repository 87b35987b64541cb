#include <numeric>

#include "ddi/clears.h"
#include "tests/target_views.h"
#include "tests/tokens/shader_test.h"

namespace tokens {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

using ProgramsTest = ShaderTest;

TEST_F(ProgramsTest, LoopsAndBranchesNest) {
    // Counts the steps from each n to 1, if even numbers are halved and odd ones become 3n + 1.
    RunShader(WriteShader([] {
                  For(1, Input.Get(0), 1, [](const Uint& n) {
                      Variable<Uint> value(n), steps(0);
                      Loop([&] {
                          If((value & 1) == 0, [&] { value = value >> 1; },
                             [&] {
                                 BreakIf(value == 1);
                                 value = 3 * value + 1;
                             });
                          steps += 1;
                      });
                      ReturnIf(steps > 18);
                      Output.Store(4 * n, steps + 100);
                  });
              }),
              {20});
    const std::vector<u32> results = Results(11);
    EXPECT_THAT(std::span(results).subspan(1, 8), ElementsAre(100, 101, 107, 102, 105, 108, 116, 103));
    EXPECT_NE(results[9], 119u);
    EXPECT_NE(results[10], 106u);
}

TEST_F(ProgramsTest, AValueReadFromAVariableStaysWhenTheVariableChanges) {
    RunShader(WriteShader([] {
        Variable<Uint3> variable(Uint3(1, 2, 3));
        const Uint3 copy = variable;
        const Uint2 part = variable.Xy();
        const Int same(variable.Z());
        Variable<Uint3> other = variable;
        variable = Uint3(variable.Z(), part) * 10;
        other += 4;
        Output.Store(0, Uint4(Uint(same), copy));
        Output.Store(16, Uint4(variable.Xy(), part));
        Output.Store(32, other);
    }));
    EXPECT_THAT(Results(11), ElementsAre(3, 1, 2, 3, 30, 10, 1, 2, 5, 6, 7));
}

// A shader may have at most 4096 registers.
TEST_F(ProgramsTest, RegistersAreUsedAgain) {
    const auto code = WriteShader([] {
        const Uint step = Input.Get(0) + 1;
        Variable<Uint> sum(0);
        for (int i = 0; i < 5000; ++i) sum += step;
        Output.Store(0, sum);
    });
    EXPECT_THAT(Dispatch(code, {2}), testing::IsEmpty());
    EXPECT_THAT(Results(1), ElementsAre(15000));
}

TEST_F(ProgramsTest, EveryThreadOfEveryGroupRunsOnce) {
    constexpr u32 Width = 2 * 3, Height = 3 * 2, Depth = 4 * 2;
    std::fill_n(&app->buffer.At<u32>(), Width * Height * Depth, 0);
    RunShader(WriteShader([] {
                  NumThreads(2, 3, 4);
                  const auto digits = [](const Uint3& id) { return id.Z() * 100 + id.Y() * 10 + id.X(); };
                  const Uint3 id = DispatchThreadId();
                  Output.InterlockedAdd(4 * ((id.Z() * Height + id.Y()) * Width + id.X()),
                                        1'000'000 + digits(GroupId()) * 1000 + digits(GroupThreadId()));
              }),
              {}, {3, 2, 2});
    const std::vector<u32> results = Results(Width * Height * Depth);
    for (u32 i = 0; i < results.size(); ++i) {
        const u32 x = i % Width, y = i / Width % Height, z = i / Width / Height;
        const u32 group = z / 4 * 100 + y / 3 * 10 + x / 2, thread = z % 4 * 100 + y % 3 * 10 + x % 2;
        ASSERT_EQ(results[i], 1'000'000 + group * 1000 + thread) << i;
    }
}

TEST_F(ProgramsTest, ThreadsMeetAtBarriers) {
    static constexpr u32 Threads = 8;
    const auto prefixSums = [](bool waits) {
        return WriteShader([=] {
            constexpr GroupShared<Uint> Sums{0, Threads};
            NumThreads(Threads, 1, 1);
            const Uint thread = GroupThreadId().X();
            Sums.Store(thread, DispatchThreadId().X());
            For(0, 3, 1, [&](const Uint& round) {
                Variable<Uint> before(0);
                if (waits) GroupBarrier();
                If(thread >= 1 << round, [&] { before = Sums.Load(thread - (1 << round)); });
                if (waits) GroupBarrier();
                Sums.InterlockedAdd(thread, before);
            });
            Output.Store(4 * DispatchThreadId().X(), Sums.Load(thread));
        });
    };
    const auto expected = ElementsAre(0, 1, 3, 6, 10, 15, 21, 28, 8, 17, 27, 38, 50, 63, 77, 92);
    RunShader(prefixSums(true), {}, {2, 1, 1});
    EXPECT_THAT(Results(16), expected);
    RunShader(prefixSums(false), {}, {2, 1, 1});
    EXPECT_THAT(Results(16), testing::Not(expected));
}

TEST_F(ProgramsTest, BuffersAreFoundThroughTheRootSignatureAndEndWithTheirViews) {
    const sim::Resource buffer(app->device, sim::DescribeBuffer(64, ddi::ResourceFlags::UnorderedAccess));
    views.SetBufferToRead(T2, buffer, {.first = 1, .count = 3});
    views.SetBufferToRead(T3, buffer, {.first = 1, .count = 2, .stride = 8});
    views.SetBufferToWrite(U1, buffer, {.first = 8, .count = 2});
    views.SetBufferToWrite(U2, buffer, {.first = 6, .count = 1, .stride = 8});
    const ddi::ConstantBufferViewDescription constants{buffer.GpuAddress(), 32};
    app->device.Call(slot::CreateConstantBufferView, &constants, views.CpuHandle(B2));
    app->buffer.At<u32>(RootConstantBufferOffset + 4 * 21) = 77;

    const auto shader = [] {
        constexpr ByteAddressBuffer Raw{2};
        constexpr StructuredBuffer<Uint2> Pairs{3};
        constexpr RWByteAddressBuffer RawToWrite{1};
        constexpr RWStructuredBuffer<Uint2> PairsToWrite{2};
        constexpr ConstantBuffer AtAddress{1, 22}, InTable{2, 12};
        Output.Store(0, Raw.Load<Uint3>(4));
        Output.Store(12, Uint4(Pairs.Load(1), Pairs.Load(2)));
        Output.Store(28, Uint4(Input.Get(3), AtAddress.Get(21), InTable.Get(7), InTable.Get(8)));
        Output.Store(44, Uint2(PairsToWrite.Count(), RawToWrite.InterlockedAdd(0, 1000)));
        RawToWrite.Store(4, Uint2(1, 2));
        for (const u32 index : {0u, 1u, 0x20000000u}) PairsToWrite.Store(index, Uint2(3 + index, 4));
    };
    for (const ShaderModel model : {ShaderModel::V5_0, ShaderModel::V5_1}) {
        std::vector<u32> dwords(16);
        std::iota(dwords.begin(), dwords.end(), 100);
        sim::WriteDwords(app->device, buffer, dwords);
        std::fill_n(&app->buffer.At<u32>(), 13, ~0u);
        RunShader(WriteShader(shader, model), {0, 0, 0, 55});
        EXPECT_THAT(Results(13), ElementsAre(102, 103, 0, 104, 105, 0, 0, 55, 77, 107, 0, 1, 108));
        EXPECT_THAT(sim::ReadDwords(app->device, buffer),
                    ElementsAre(100, 101, 102, 103, 104, 105, 106, 107, 1108, 1, 110, 111, 3, 4, 114, 115));
    }
}

TEST_F(ProgramsTest, TexturesEndWithTheirViews) {
    constexpr auto Format = ddi::Format::R32_UINT;
    auto description = sim::DescribeTexture(Format, 3, 2, ddi::ResourceFlags::UnorderedAccess);
    description.depthOrArraySize = 2;
    const sim::Resource texture(app->device, description);
    const std::vector<u64> first{1, 2, 3, 4, 5, 6}, second{10, 20, 30, 40, 50, 60};
    sim::WriteTexels(app->device, texture, first, 0);
    views.SetTextureToRead(T2, texture, Format);
    views.SetTextureToWrite(U1, texture, Format, {.firstSlice = 1, .sliceCount = 1});
    const auto shader = [] {
        constexpr Texture2D<Uint4> Source{2};
        constexpr RWTexture2D<Uint> Target{1};
        Output.Store(0, Source.Load(Int2(2, 1)));
        Output.Store(16, Source.Load(Int2(3, 0)) | Source.Load(Int2(0, -1)) | Source.Load(Int2(0, 4)));
        Output.Store(32, Uint2(Target.InterlockedExchange(Int2(1, 1), 7), Target.Load(Int2(2, 0))));
        Output.Store(40, Source.Size());
        for (const i32 y : {0, -4}) Target.Store(Int2(0, y), 8);
    };
    for (const ShaderModel model : {ShaderModel::V5_0, ShaderModel::V5_1}) {
        sim::WriteTexels(app->device, texture, second, 1);
        RunShader(WriteShader(shader, model));
        EXPECT_THAT(Results(12), ElementsAre(6, 0, 0, 1, 0, 0, 0, 0, 50, 30, 3, 2));
        EXPECT_EQ(sim::ReadTexels(app->device, texture, 0), first);
        EXPECT_THAT(sim::ReadTexels(app->device, texture, 1), ElementsAre(8, 20, 30, 40, 7, 60));
    }
}

// Memory itself holds other numbers: a clear only marks the auxiliary surface, and compression changes the
// bytes.
TEST_F(ProgramsTest, TexturesAreReadThroughTheirAuxiliarySurfaces) {
    using State = ddi::ResourceState;
    const sim::Resource depth(
        app->device, sim::DescribeTexture(ddi::Format::D32_FLOAT, 20, 20, ddi::ResourceFlags::DepthStencil));
    const sim::Resource target(app->device, sim::DescribeTexture(ddi::Format::R32G32_UINT, 20, 20,
                                                                 ddi::ResourceFlags::RenderTarget));
    const sim::CommandList list = NewList();
    sim::ClearDepth(app->device, list, {depth}, ddi::ClearFlags::Depth, 1, 0);
    sim::ClearTarget(app->device, list, {target}, {7, 8}, {{3, 4, 5, 6}});
    sim::Transition(list, depth, State::DepthWrite, State::ShaderResource);
    sim::Transition(list, target, State::RenderTarget, State::ShaderResource);
    Run(list);
    const auto shader = [] {
        Output.Store(0, Texture2D<Float4>(2).Load(Int2(3, 4)).X());
        Output.Store(4, Texture2D<Uint4>(3).Load(Int2(4, 5)).Xy());
    };
    views.SetTextureToRead(T2, depth, ddi::Format::R32_FLOAT);
    views.SetTextureToRead(T3, target, ddi::Format::R32G32_UINT);
    RunShader(WriteShader(shader));
    EXPECT_THAT(Results(3), ElementsAre(0x3F800000, 7, 8));
    EXPECT_NE(sim::ReadTexels(app->device, depth)[0], 0x3F800000u);
    EXPECT_NE(sim::ReadTexels(app->device, target)[5 * 20 + 4], 0x8'00000007u);
}

TEST_F(ProgramsTest, WhatAGpuCannotDoEndsTheBatch) {
    constexpr auto Srgb = ddi::Format::R8G8B8A8_UNORM_SRGB;
    const sim::Resource texture(app->device, sim::DescribeTexture(Srgb, 4, 4));
    const sim::Resource evicted(app->device, sim::DescribeBuffer(64));
    views.SetTextureToRead(T2, texture, Srgb);
    views.SetTextureToWrite(U1, texture, Srgb);
    views.SetBufferToRead(T3, evicted, {.count = 16});
    const ddi::TypedHandle heap{evicted.Heap(), ddi::HandleType::Heap};
    const ddi::EvictObjects eviction{1, &heap, 0};
    ASSERT_EQ(app->device.Call(slot::Evict, &eviction), S_OK);

    const std::pair<const char*, Body> faults[] = {
        {"unknown instruction 0x7F0", [] { Writer::Current().Emit(Opcode{0x7F0}); }},
        {"loop that does not end", [] { Loop([] { BreakIf(Input.Get(0) == 1); }); }},
        {"is not resident", [] { ByteAddressBuffer(3).Load(0); }},
        {"t4, which its root signature lacks", [] { ByteAddressBuffer(4).Load(0); }},
        {"a texture where it expects a buffer", [] { ByteAddressBuffer(2).Load(0); }},
        {"a buffer where it expects a texture", [] { Texture2D<Float>(3).Load(0); }},
        {"reads floats as integers", [] { Texture2D<Uint>(2).Load(0); }},
        {"view of an sRGB format", [] { RWTexture2D<Float4>(1).Store(0, 0); }},
        {"misaligned offset in u0", [] { Output.Store(2, 0); }},
        {"outside its group-shared memory g0", [] { GroupShared<Uint>(0, 4).Store(4, 0); }},
        {"barrier that not all threads",
         [] {
             NumThreads(2, 1, 1);
             If(GroupThreadId().X() == 0, GroupBarrier);
         }},
    };
    for (const auto& [problem, shader] : faults)
        EXPECT_THAT(Dispatch(WriteShader(shader)), ElementsAre(HasSubstr(problem)));
}

TEST(ShaderCheckTest, RefusesWhatIsNoShader) {
    EXPECT_FALSE(sim::IsValidShader(WriteShader([] { Writer::Current().Emit(Opcode{0x7F0}); })));
}

}  // namespace
}  // namespace tokens
