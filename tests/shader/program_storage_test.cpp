#include "shader/program_storage.h"

#include <gtest/gtest.h>

#include <numeric>
#include <thread>

namespace BRIVO {
namespace {

using namespace siblings;

// The bytes that the programs of these tests point to: a kernel of 100 bytes, 30 bytes of data, two driver
// constants and one root constant.
struct Buffers {
    std::vector<u8> kernel = std::vector<u8>(100);
    std::vector<u8> data = std::vector<u8>(30, 2);
    ProgramAuxEntry auxEntries[2] = {{16, {}}, {24, {}}};
    ProgramConstantEntry constant{.kind = ProgramConstantEntry::Constants, .value = 77};

    Buffers() { std::iota(kernel.begin(), kernel.end(), u8{1}); }

    template <class Record>
    Record Fill() const {
        Record program{};
        for (Kernel& place : program.kernels) place = {kernel.data(), 100};
        program.tail.data = {data.data(), 30};
        program.tail.auxEntries = {auxEntries, 2};
        program.head.constants = {&constant, 1};
        program.head.bindingCount = 9;
        program.head.moduleProgram = 0x1234;
        return program;
    }
};

template <class Record>
std::size_t KernelCount() {
    return std::size(Record{}.kernels);
}

// Stored programs come from files. If a file is cut short, nothing after its end may be read.
template <class T>
void ExpectMissWhenCutShort(const std::vector<u8>& value) {
    for (std::size_t size = 0; size < value.size(); size += 1 + value.size() / 97) {
        const std::vector<u8> cut(value.begin(), value.begin() + static_cast<std::ptrdiff_t>(size));
        EXPECT_FALSE(DeserializeStageDescs<T>(cut)) << size << " of " << value.size();
    }
}

template <class Record>
class StageStorageTest : public testing::Test {};
using StageRecords =
    testing::Types<CompiledVsProgram, CompiledHsProgram, CompiledDsProgram, CompiledGsProgram,
                   CompiledPsProgram, CompiledAsProgram, CompiledMsProgram>;
TYPED_TEST_SUITE(StageStorageTest, StageRecords);

TYPED_TEST(StageStorageTest, IsLoadedIntoMemoryOfItsOwn) {
    constexpr bool hasConstants =
        !std::is_same_v<TypeParam, CompiledAsProgram> && !std::is_same_v<TypeParam, CompiledMsProgram>;
    std::optional<Program<TypeParam>> loaded;
    {
        const Buffers buffers;
        std::vector<u8> value = SerializeStageDescs(buffers.Fill<TypeParam>());
        EXPECT_EQ(value.size(),
                  sizeof(TypeParam) + 100 * KernelCount<TypeParam>() + 30 + 2 * 12 + hasConstants * 39);
        ExpectMissWhenCutShort<TypeParam>(value);
        loaded = DeserializeStageDescs<TypeParam>(value);
    }
    ASSERT_TRUE(loaded);
    const TypeParam& program = loaded->record;
    for (const Kernel& kernel : program.kernels) {
        ASSERT_EQ(u32{kernel.count}, 100u);
        EXPECT_EQ(kernel.data[99], 100);
    }
    EXPECT_EQ(program.tail.data.data[29], 2);
    EXPECT_EQ(u32{program.tail.auxEntries.data[1].offset}, 24u);
    EXPECT_EQ(u32{program.head.bindingCount}, 9u);
    EXPECT_EQ(u64{program.head.moduleProgram}, 0u) << "the compiler module holds no memory for it";
    if (hasConstants) {
        EXPECT_EQ(u32{program.head.constants.data->value}, 77u);
    } else {
        EXPECT_EQ(program.head.constants.data, nullptr);
    }
}

TEST(ProgramStorageTest, AComputeProgramBeginsWithTheSizeOfItsDefaultConstants) {
    const Buffers buffers;
    auto program = buffers.Fill<CompiledCsProgram>();
    program.defaultConstants = {buffers.kernel.data(), 64};
    program.constantBytes = 64;
    const std::vector<u8> value = SerializeStageDescs(program);
    EXPECT_EQ(base::Load<u64>(value.data()), 64u);
    EXPECT_EQ(value.size(), 8 + 383 + 100 + 30 + 64 + 2 * 12 + 39u);
    ExpectMissWhenCutShort<CompiledCsProgram>(value);

    const auto loaded = DeserializeStageDescs<CompiledCsProgram>(value);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(u32{loaded->record.defaultConstants.count}, 64u);
    EXPECT_EQ(loaded->record.defaultConstants.data[63], 64);

    std::vector<u8> damaged = value;
    base::Store<u64>(damaged.data(), 0, u64{1} << 32 | 64);
    EXPECT_FALSE(DeserializeStageDescs<CompiledCsProgram>(damaged));
}

TEST(ProgramStorageTest, BuffersFollowInTheirOrderAndOneWithoutDataIsStoredAsZeros) {
    const u8 kernel[] = {1, 2}, data[] = {3};
    const ProgramAuxEntry auxEntry{4, {}};
    const ProgramConstantEntry constant{.kind = 5};
    CompiledCsProgram program{};
    program.kernels[0] = {kernel, 2};
    program.tail.data = {data, 1};
    program.defaultConstants = {nullptr, 3};
    program.tail.auxEntries = {&auxEntry, 1};
    program.head.constants = {&constant, 1};

    std::vector<u8> buffers{1, 2, 3, 0, 0, 0, 4};
    buffers.resize(6 + 12 + 39);
    buffers[6 + 12] = 5;
    const std::vector<u8> value = SerializeStageDescs(program);
    EXPECT_EQ(std::vector(value.begin() + 8 + 383, value.end()), buffers);
}

// The value begins with sizes, followed by the stages. An absent stage leaves only the eight bytes of its
// `urb`, if it has one.
TEST(ProgramStorageTest, APipelineIsStoredWithItsPresentStages) {
    constexpr std::size_t vertexSize = 398 + 193, pixelSize = 592 + 3 * 100 + 93, geometrySize = 1664 + 193;
    const Buffers buffers;
    PipelineStageDescs stages{};
    stages.vertex = buffers.Fill<CompiledVsProgram>();
    stages.hull.urb = {0x78310000, 5};
    EXPECT_EQ(SerializeStageDescs(stages).size(), 44 + vertexSize + 3 * 8);

    stages.pixel = buffers.Fill<CompiledPsProgram>();
    const std::vector<u8> classic = SerializeStageDescs(stages);
    EXPECT_EQ(classic.size(), 44 + vertexSize + 3 * 8 + pixelSize);
    ExpectMissWhenCutShort<PipelineStageDescs>(classic);
    const auto loaded = DeserializeStageDescs<PipelineStageDescs>(classic);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->record.vertex.kernels[0].data[99], 100);
    EXPECT_EQ(loaded->record.pixel.kernels[2].data[99], 100);
    EXPECT_EQ(u32{loaded->record.hull.urb.allocation}, 5u);

    stages.geometry = buffers.Fill<CompiledGsProgram>();
    stages.geometry.kernels[0] = {};
    stages.geometry.hasStreamOutput = 3;
    const std::vector<u8> streamOutput = SerializeStageDescs(stages);
    EXPECT_EQ(streamOutput.size(), classic.size() - 8 + geometrySize - 100);
    EXPECT_EQ(base::Load<u32>(streamOutput.data(), 5 * 4), 3u);
    EXPECT_TRUE(DeserializeStageDescs<PipelineStageDescs>(streamOutput));
}

TEST(ProgramStorageTest, AMeshPipelineIsLoadedWithItsMeshProgram) {
    const Buffers buffers;
    PipelineStageDescs stages{};
    stages.mesh = buffers.Fill<CompiledMsProgram>();
    stages.pixel = buffers.Fill<CompiledPsProgram>();
    const std::vector<u8> value = SerializeStageDescs(stages);
    ExpectMissWhenCutShort<PipelineStageDescs>(value);
    const auto loaded = DeserializeStageDescs<PipelineStageDescs>(value);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->record.mesh.kernels[0].data[99], 100);
}

TEST(ProgramStorageTest, AKernelFromSourceKeepsItsArguments) {
    const Buffers buffers;
    const u64 offsets[] = {24, 32};
    KernelProgram kernel{};
    kernel.kernel.program = buffers.Fill<CompiledCsProgram>();
    kernel.kernel.program.defaultConstants = {buffers.kernel.data(), 10};
    kernel.kernel.patchTokens = {buffers.data.data(), 7};
    kernel.signature.parameterOffsets = reinterpret_cast<const u8*>(offsets);
    kernel.signature.parameterOffsetBytes = sizeof offsets;
    kernel.statistics = {5, 6};
    const std::vector<u8> value = SerializeStageDescs(kernel);
    EXPECT_EQ(value.size(), 504 + 7 + 100 + 30 + 10 + 2 * 12 + 16u);
    ExpectMissWhenCutShort<KernelProgram>(value);

    const auto loaded = DeserializeStageDescs<KernelProgram>(value);
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->record.kernel.patchTokens.data[6], 2);
    EXPECT_EQ(loaded->record.kernel.program.defaultConstants.data[9], 10);
    EXPECT_EQ(base::Load<u64>(loaded->record.signature.parameterOffsets, 8), 32u);
    EXPECT_EQ(u32{loaded->record.statistics.word}, 6u);
}

TEST(ProgramStorageTest, KernelSetsKeepTheirNames) {
    const Buffers buffers;
    const u32 triples[2][3] = {{1, 2, 3}, {4, 5, 6}};
    KernelSet set;
    set.blobs[1] = {buffers.data.data(), 5};
    set.entries.resize(2, {.name = "gem"});
    set.entries[1].array12 = {triples, 2};
    set.entries[1].secondBlob = buffers.kernel.data();
    set.entries[1].secondBlobBytes = 9;
    const std::vector<u8> value = SerializeStageDescs(set);
    EXPECT_EQ(value.size(), 48 + 5 + 2 * (8 + 4 + 360) + 24 + 9u);
    EXPECT_EQ(base::Load<u64>(value.data(), 48 + 5), 4u);
    ExpectMissWhenCutShort<KernelSet>(value);

    const auto loaded = DeserializeStageDescs<KernelSet>(value);
    ASSERT_TRUE(loaded);
    ASSERT_EQ(loaded->record.entries.size(), 2u);
    const KernelSetEntry& entry = loaded->record.entries[1];
    EXPECT_STREQ(entry.name, "gem");
    EXPECT_EQ(base::Load<u32>(entry.array12.data, 20), 6u);
    EXPECT_EQ(entry.secondBlob[8], 9);

    std::vector<u8> unterminated = value;
    unterminated[48 + 5 + 8 + 3] = 'x';
    EXPECT_FALSE(DeserializeStageDescs<KernelSet>(unterminated));
}

// A pipeline library lies in memory of the application, which may write there at any time.
TEST(ProgramStorageTest, LengthsThatChangeMeanwhileAreNeverTrusted) {
    const Buffers buffers;
    const auto record = buffers.Fill<CompiledVsProgram>();
    std::vector<u8> stored(1000);
    base::ByteWriter writer(stored.data());
    SerializeCompiledProgram(writer, record);
    constexpr std::size_t KernelLength = offsetof(CompiledVsProgram, kernels) + offsetof(Kernel, count);
    const std::jthread application([&](const std::stop_token& stop) {
        // Adds 512 to the length, and takes them away again.
        for (volatile u8& word = stored[KernelLength + 1]; !stop.stop_requested();) word = word ^ 2;
    });
    for (int i = 0; i < 50'000; ++i) {
        const auto loaded = DeserializeCompiledProgram<CompiledVsProgram>(stored);
        ASSERT_TRUE(!loaded || loaded->record.tail.auxEntries.data != nullptr);
    }
}

}  // namespace
}  // namespace BRIVO
