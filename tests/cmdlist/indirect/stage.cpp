#include "sim/slots.h"
#include "tests/cmdlist/indirect/indirect_test.h"

namespace indirect_test {

namespace {

constexpr u32 MaxRecordBytes = 0x20000;

u32 DwordsOf(const Argument& argument) {
    constexpr u32 ByType[] = {4, 5, 3, 4, 4, 0, 2, 2, 2};
    return argument.type < std::size(ByType) ? ByType[argument.type] + argument.valueCount : 0;
}

u32 StrideOf(const Arguments& arguments, u32 padding) {
    for (const Argument& argument : arguments) padding += 4 * DwordsOf(argument);
    return padding;
}

}  // namespace

Work WorkOfLastRun(sim::Runtime& runtime) {
    const sim::Gpu& gpu = runtime.kernel.gpu;
    Work work{.draws = gpu.draws};
    for (const sim::Dispatch& dispatch : gpu.dispatches) {
        const sim::Command& walker = *dispatch.command;
        if (!base::Bit(walker[0], 8)) {  // a patch kernel, as it ignores the predicate
            ++work.patchKernels;
            continue;
        }
        std::vector<u8> constants(dispatch.indirectDataSize);
        runtime.kernel.Read(dispatch.indirectData, constants.data(), constants.size());
        work.dispatches.push_back({std::to_array(dispatch.groups),
                                   dispatch.descriptor,
                                   {walker[4], walker[13], walker[14]},
                                   constants});
    }
    return work;
}

void ExpectSame(const Work& work, const Work& expected) {
    ASSERT_EQ(work.draws.size(), expected.draws.size());
    ASSERT_EQ(work.dispatches.size(), expected.dispatches.size());
    for (std::size_t i = 0; i < work.draws.size(); ++i)
        ASSERT_THAT(sim::Differences(work.draws[i], expected.draws[i]), IsEmpty()) << "draw " << i;
    for (std::size_t i = 0; i < work.dispatches.size(); ++i) {
        ASSERT_EQ(work.dispatches[i].groups, expected.dispatches[i].groups) << "dispatch " << i;
        ASSERT_TRUE(work.dispatches[i] == expected.dispatches[i]) << "dispatch " << i;
    }
}

Stage::Stage(const sim::Application& app, const Arguments& arguments, u32 padding,
             const sim::GraphicsDescription& description)
    : scene(app),
      graphics(app.device, scene.signature, description),
      shader(app.device, scene.signature, {1}),
      compute(app.device, scene.signature, shader),
      argumentBuffer(app.device, sim::DescribeBuffer(MaxRecordBytes)),
      countBuffer(app.device, sim::DescribeBuffer(256)),
      app_(app),
      arguments_(arguments),
      stride_(StrideOf(arguments, padding)),
      signature(app.device, stride_, arguments, &scene.signature) {
    EXPECT_EQ(signature.Result(), S_OK);
}

void Stage::AppendValues(Record& record, const Argument& argument) {
    const auto below = [&](u32 end) { return static_cast<u32>(random_() % end); };
    const auto addAddress = [&](u64 address) {
        record.insert(record.end(), {static_cast<u32>(address), static_cast<u32>(address >> 32)});
    };
    const u64 address = base::CanonicalAddress(scene.data.Address() + 256 * below(64));
    switch (argument.type) {
        case Argument::VertexBufferView:
            addAddress(address + 4);
            record.insert(record.end(), {below(3) * 500, below(2049)});
            return;
        case Argument::IndexBufferView:
            addAddress(address + 8);
            record.push_back(4 + below(99));
            record.push_back(static_cast<u32>(below(2) == 0 ? ddi::Format::R16_UINT : ddi::Format::R32_UINT));
            return;
        case Argument::ConstantBufferView:
        case Argument::ShaderResourceView:
        case Argument::UnorderedAccessView:
            return addAddress(below(4) == 0 ? 0 : address);
        default:
            for (u32 i = 0; i < DwordsOf(argument); ++i) record.push_back(1 + below(200));
    }
}

std::vector<Record> Stage::MakeRecords(u32 count) {
    std::vector<Record> records(count);
    u64 address = argumentBuffer.GpuAddress() + ArgumentOffset;
    for (Record& record : records) {
        for (const Argument& argument : arguments_) AppendValues(record, argument);
        record.resize(stride_ / 4, 0xBAD);
        app_.runtime.kernel.Write(address, record.data(), stride_);
        address += stride_;
    }
    return records;
}

void Stage::SetCount(u32 count) const {
    const u32 withNeighbor[] = {count, 0xBAD};
    app_.runtime.kernel.Write(countBuffer.GpuAddress() + CountOffset, withNeighbor, sizeof withNeighbor);
}

void Stage::Bind(const sim::CommandList& list) const {
    constexpr u32 Constants[] = {901, 902, 903, 904};
    const bool isCompute = Dispatches();
    scene.Bind(list);
    list.Call(slot::SetPipelineState, isCompute ? compute.Handle() : graphics.Handle());
    list.Call(slot::SetComputeRootSignature, scene.signature.Handle());
    list.Call(slot::SetViewInstanceMask, 0b0100);
    list.Call(isCompute ? slot::SetComputeRoot32BitConstants : slot::SetGraphicsRoot32BitConstants,
              SceneArguments::Constants, 4, Constants, 0);
    list.Call(isCompute ? slot::SetComputeRootDescriptorTable : slot::SetGraphicsRootDescriptorTable,
              SceneArguments::Table, scene.views.GpuStart() + 64);
    list.Call(isCompute ? slot::SetComputeRootConstantBufferView : slot::SetGraphicsRootConstantBufferView,
              SceneArguments::ConstantView, scene.data.Address() + 0x8000);
}

void Stage::CallIndirectly(const sim::CommandList& list, u32 maximum, bool isCounted) const {
    list.Call(slot::ExecuteIndirect, signature.Handle(), maximum, {argumentBuffer.Handle(), ArgumentOffset},
              {isCounted ? countBuffer.Handle() : nullptr, CountOffset});
}

const u32* Stage::CallDirectly(const sim::CommandList& list, const Argument& argument,
                               const u32* values) const {
    const bool isCompute = Dispatches();
    const u32* v = values;
    if (argument.type == Argument::Draw) {
        list.Call(slot::DrawInstanced, v[0], v[1], v[2], v[3]);
    } else if (argument.type == Argument::DrawIndexed) {
        list.Call(slot::DrawIndexedInstanced, v[0], v[1], v[2], static_cast<i32>(v[3]), v[4]);
    } else if (argument.type == Argument::Dispatch) {
        list.Call(slot::Dispatch, v[0], v[1], v[2]);
    } else if (argument.type == Argument::VertexBufferView) {
        const auto view = base::Load<ddi::VertexBufferView>(values);
        list.Call(slot::IaSetVertexBuffers, argument.slot, 1, &view);
    } else if (argument.type == Argument::IndexBufferView) {
        const auto view = base::Load<ddi::IndexBufferView>(values);
        list.Call(slot::IaSetIndexBuffer, &view);
    } else if (argument.type == Argument::Constants) {
        list.Call(isCompute ? slot::SetComputeRoot32BitConstants : slot::SetGraphicsRoot32BitConstants,
                  argument.slot, argument.valueCount, values, argument.firstValue);
    } else if (DwordsOf(argument) != 0) {
        list.Call(
            isCompute ? slot::SetComputeRootConstantBufferView : slot::SetGraphicsRootConstantBufferView,
            argument.slot, base::Load<u64>(values));
    }
    return values + DwordsOf(argument);
}

void Stage::CallDirectly(const sim::CommandList& list, std::span<const Record> records) const {
    for (const Record& record : records) {
        const u32* values = record.data();
        for (const Argument& argument : arguments_) values = CallDirectly(list, argument, values);
    }
    Bind(list);
}

void Stage::Probe(const sim::CommandList& list) const {
    Dispatches() ? list.Call(slot::Dispatch, 1, 2, 3) : list.Call(slot::DrawIndexedInstanced, 3, 1, 0, 0, 0);
}

Work IndirectTest::DirectWork(const Stage& stage, std::span<const Record> records) {
    const sim::CommandList list = NewList();
    stage.Bind(list);
    stage.CallDirectly(list, records);
    stage.Probe(list);
    return RunWork(list);
}

}  // namespace indirect_test
