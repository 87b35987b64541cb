#include <cmath>
#include <thread>

#include "core/control_panel.h"
#include "platform/control.h"
#include "sim/pipelines.h"
#include "tests/descriptors/descriptor_test.h"

namespace {

using ddi::SamplerDescription;
using testing::ElementsAre;
using Words = std::array<u32, 4>;

constexpr u32 Point = 0, Linear = 0x15, Anisotropic = 0x55, Comparison = 0x80, Minimum = 0x100,
              Maximum = 0x180;
constexpr u32 Wrap = 1, Mirror = 2, Clamp = 3, Border = 4, MirrorOnce = 5;

// A sampler that only filters and wraps.
SamplerDescription Plain(u32 filter = Point) {
    return {.filter = filter, .addressU = Wrap, .addressV = Wrap, .addressW = Wrap};
}

struct SamplerCase {
    const char* what;
    SamplerDescription description;
    Words words;
};

struct SamplerTest : sim::DescriptorTest {
    using DescriptorTest::DescriptorTest;

    void Create(const SamplerDescription& description, Words& sampler) {
        const ddi::CreateSamplerArguments arguments{&description};
        device->Call(slot::CreateSampler, &arguments, reinterpret_cast<u64>(&sampler));
    }
    void Check(std::span<const SamplerCase> cases) {
        for (const SamplerCase& each : cases) {
            SCOPED_TRACE(each.what);
            Words sampler;
            sampler.fill(0xDEADBEEF);
            Create(each.description, sampler);
            EXPECT_EQ(sampler, each.words);
        }
    }
};

TEST_F(SamplerTest, IsEncoded) {
    SamplerDescription modes = Plain();
    modes.addressU = Mirror, modes.addressV = Clamp, modes.addressW = MirrorOnce;
    SamplerDescription unknownModes = modes;
    unknownModes.addressU = 0, unknownModes.addressV = 6, unknownModes.addressW = 1u << 31;
    const auto with = [](u32 filter, auto change) {
        SamplerDescription description = Plain(filter);
        change(description);
        return description;
    };
    const SamplerCase cases[] = {
        {"points", Plain(), {0x00100000, 3, 1, 0x7E000}},
        {"linear", Plain(Linear), {0x00324000, 3, 1, 0x7E000}},
        {"linear mips only", Plain(1), {0x00300000, 3, 1, 0x7E000}},
        {"address modes", modes, {0x00100000, 3, 1, 0x7E055}},
        {"unknown address modes", unknownModes, {0x00100000, 3, 1, 0x7E000}},
        {"anisotropy of 1",
         with(Anisotropic, [](auto& d) { d.maxAnisotropy = 1; }),
         {0x00324001, 3, 1, 0x7E000}},
        {"anisotropy of 3",
         with(Anisotropic, [](auto& d) { d.maxAnisotropy = 3; }),
         {0x00348001, 3, 1, 0xFE000}},
        {"anisotropy of 64",
         with(Anisotropic, [](auto& d) { d.maxAnisotropy = 64; }),
         {0x00348001, 3, 1, 0x3FE000}},
        {"less",
         with(Linear | Comparison, [](auto& d) { d.comparisonFunction = 2; }),
         {0x00324000, 9, 1, 0x47E000}},
        {"minimum", Plain(Minimum), {0x00100000, 3, 1, 0x87E200}},
        {"maximum", Plain(Maximum), {0x00100000, 3, 1, 0xC7E200}},
        {"levels",
         with(Linear, [](auto& d) { d.minLod = 1.5f, d.maxLod = 3.25f; }),
         {0x00324000, 3 | 832 << 8 | 384 << 20, 1, 0x7E000}},
        {"levels of points",
         with(Point, [](auto& d) { d.minLod = 1.5f, d.maxLod = 3.25f; }),
         {0x00100000, 3 | 768 << 8 | 384 << 20, 1, 0x7E000}},
        {"levels out of range",
         with(Linear, [](auto& d) { d.minLod = -1, d.maxLod = 1e9f; }),
         {0x00324000, 3 | 3584 << 8, 1, 0x7E000}},
        {"bias", with(Point, [](auto& d) { d.mipLodBias = -20; }), {0x00100000 | 0x1000 << 1, 3, 1, 0x7E000}},
        {"the largest bias",
         with(Point, [](auto& d) { d.mipLodBias = 16; }),
         {0x00100000 | 0xFFF << 1, 3, 1, 0x7E000}},
        {"NaN",
         with(Linear, [](auto& d) { d.mipLodBias = d.minLod = d.maxLod = NAN; }),
         {0x00324000, 3, 1, 0x7E000}},
    };
    Check(cases);
}

TEST_F(SamplerTest, TheControlPanelForcesAnisotropy) {
    device.reset();
    adapter.reset();
    const auto set = [](std::string name, std::vector<u8> data) {
        platform::control::SetRegistryValue(
            platform::RegistryRoot::LocalMachine, "Software\\Orvex\\Display\\vrdxtun\\3D",
            {std::move(name), platform::RegistryType::Binary, std::move(data)});
    };
    set("global", {1, 0, 0, 0});
    set(BRIVO::ApplicationSettingsName(), {8, 0, 0, 0});
    adapter.emplace(runtime);
    device.emplace(*adapter);

    SamplerDescription own = Plain(Anisotropic);
    own.maxAnisotropy = 2;
    const SamplerCase cases[] = {
        {"linear", Plain(Linear), {0x00348000, 3, 1, 0x1FE000}},
        {"points", Plain(Point), {0x00100000, 3, 1, 0x7E000}},
        {"comparison", Plain(Linear | Comparison), {0x00324000, 3, 1, 0x47E000}},
        {"anisotropy of its own", own, {0x00348001, 3, 1, 0x1FE000}},
    };
    Check(cases);
}

TEST_F(SamplerTest, EqualBorderColorsShareARecord) {
    SamplerDescription description = Plain();
    description.addressW = Border;
    const std::array<f32, 4> colors[] = {{1, 0, 0, 1}, {0.5f, 0, 0, 1}, {1, 0, 0, 1}, {-0.0f, 0, 0, 0}};
    std::vector<u32> places;
    for (const auto& color : colors) {
        Words sampler{};
        description.borderColor = color;
        Create(description, sampler);
        EXPECT_EQ(sampler[2] & 0xFF00003F, 1u);
        places.push_back(sampler[2] & ~1u);
        EXPECT_EQ((GpuRead<std::array<f32, 4>>(DynamicStateBase() + places.back())), color);
    }
    // New colors follow the sixteen that every device has.
    EXPECT_THAT(places, ElementsAre(16 * 64, 17 * 64, 16 * 64, 18 * 64));
    EXPECT_EQ((GpuRead<std::array<f32, 4>>(DynamicStateBase() + 9 * 64)), (std::array<f32, 4>{1, 0, 0, 1}));
}

// An application that fades a border color never stops making new ones.
TEST_F(SamplerTest, TheNearestBorderColorIsUsedWhenThereIsNoRoomForAnother) {
    SamplerDescription description = Plain();
    description.addressW = Border;
    const auto colorFor = [&](const std::array<f32, 4>& color) {
        Words sampler{};
        description.borderColor = color;
        Create(description, sampler);
        return GpuRead<std::array<f32, 4>>(DynamicStateBase() + (sampler[2] & ~1u));
    };
    for (const bool sharesAddresses : {false, true}) {
        device.reset();
        adapter.reset();
        adapter.emplace(runtime, sharesAddresses ? sim::FrontEnd().ShareAddresses() : sim::FrontEnd());
        device.emplace(*adapter);
        for (u32 i = 0; i < 200'000; ++i) colorFor({static_cast<f32>(i), 0.5f, 0, 1});
        EXPECT_EQ(colorFor({70.25f, 0.75f, 0, 1}), (std::array<f32, 4>{70, 0.5f, 0, 1}));
        EXPECT_EQ(colorFor({0, 0, 0, 1}), (std::array<f32, 4>{0, 0, 0, 1})) << "as static samplers need it";

        for (u32 i = 0; i < 1000; ++i) {
            const ddi::StaticSampler sampler{.mipLodBias = static_cast<f32>(i) / 128, .maxLod = 3};
            const ddi::RootSignatureDescription signature{.samplerCount = 1, .samplers = &sampler};
            const sim::RootSignature made(*device, signature);
        }
        EXPECT_THAT(Errors(), testing::IsEmpty());
    }
}

TEST_F(SamplerTest, ReportsWhatItCannotWrite) {
    Words sampler{7, 7, 7, 7};
    const SamplerDescription description = Plain();
    const ddi::CreateSamplerArguments empty{}, whole{&description};
    device->Call(slot::CreateSampler, nullptr, reinterpret_cast<u64>(&sampler));
    device->Call(slot::CreateSampler, &empty, reinterpret_cast<u64>(&sampler));
    device->Call(slot::CreateSampler, &whole, 0);
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG, E_INVALIDARG, E_INVALIDARG));
    EXPECT_EQ(sampler, (Words{7, 7, 7, 7}));
}

}  // namespace
