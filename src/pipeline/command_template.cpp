#include "pipeline/command_template.h"

#include <algorithm>

#include "base/table.h"
#include "core/adapter.h"
#include "core/device.h"
#include "ddi/draws.h"
#include "gpu/commands/compute.h"
#include "gpu/commands/draw_state.h"
#include "pipeline/root_signature.h"

namespace BRIVO {

namespace {

using ddi::IndirectArgument;

constexpr u32 RootDescriptorTypes[] = {IndirectArgument::ConstantBufferView,
                                       IndirectArgument::ShaderResourceView,
                                       IndirectArgument::UnorderedAccessView};

// Returns the offset of a field's dword in the template. Its command begins at offset `command`.
constexpr u32 PlaceOfField(u32 command, Field field) {
    return command + field.dword * u32{sizeof(u32)};
}

template <class Record>
void AppendDwords(std::vector<u32>& dwords, const Record& record) {
    const auto added = base::Load<std::array<u32, sizeof(Record) / sizeof(u32)>>(&record);
    dwords.insert(dwords.end(), added.begin(), added.end());
}

// Collects the commands of a template, then the patches in the order of the argument record.
class TemplateBuilder {
  public:
    explicit TemplateBuilder(const RootSignature* rootSignature) : rootSignature_(rootSignature) {}

    // Returns the offset at which the command begins.
    template <class Command>
    u32 Append(const Command& command) {
        const u32 start = built_.Bytes();
        AppendDwords(built_.commands, command);
        return start;
    }

    // Returns the offset of the record's next dword.
    u32 TakeDword() { return std::exchange(source_, source_ + u32{sizeof(u32)}); }
    void PatchCommand(u32 command, std::initializer_list<std::size_t> offsets) {
        for (const std::size_t offset : offsets)
            built_.commandPatches.push_back({command + static_cast<u32>(offset), TakeDword()});
    }
    // Adds patches for root constants and root views. Ignores arguments of other types, and consumes none of
    // the record for them.
    void PatchRootArgument(const IndirectArgument& argument) {
        if (argument.type == IndirectArgument::Constants) {
            PatchRootDwords(OffsetOf(argument) + u64{argument.firstValue} * sizeof(u32), argument.valueCount);
        } else if (base::Contains(RootDescriptorTypes, argument.type)) {
            built_.rootDescriptorIndex[OffsetOf(argument)] = static_cast<u32>(built_.rootPatches.size());
            PatchRootDwords(OffsetOf(argument), sizeof(u64) / sizeof(u32));
        }
    }

    template <class Header>
    CommandTemplate Finish(Header header, u32 argumentStride) {
        header.slotBytes = header.templateBytes = built_.Bytes();
        header.argumentStride = argumentStride;
        header.commandPatches = static_cast<u32>(built_.commandPatches.size());
        header.rootPatches = static_cast<u32>(built_.rootPatches.size());
        AppendDwords(built_.header, header);
        return std::move(built_);
    }

  private:
    u32 OffsetOf(const IndirectArgument& argument) const {
        if (argument.slot >= Require(rootSignature_)->Parameters().size()) throw Exception(E_INVALIDARG);
        return rootSignature_->ArgumentOf(argument.slot).offset;
    }
    void PatchRootDwords(u64 start, u64 count) {
        const u64 end = start + count * sizeof(u32);
        if (end > rootSignature_->ArgumentBytes()) throw Exception(E_INVALIDARG);
        for (u64 offset = start; offset < end; offset += sizeof(u32))
            built_.rootPatches.push_back({static_cast<u32>(offset), TakeDword()});
    }

    CommandTemplate built_;
    const RootSignature* const rootSignature_;
    u32 source_ = 0;
};

void AppendStageConstants(TemplateBuilder& builder, DrawPatchHeader& header, const Device& device,
                          std::span<const Stage> stages) {
    using Constants = CmdConstants;
    constexpr u32 Lengths = offsetof(Constants, registers), Addresses = offsetof(Constants, addresses);
    constexpr u32 AddressBytes = sizeof(SplitQword);
    const u32 cacheControl = device.adapter.layoutModule.Caches()[MemoryUsage::ConstantBuffer];
    for (const Stage stage : stages) {
        const u32 command = builder.Append(
            Constants{Constants::Header(stage) | Constants::CacheControl.Encode(cacheControl)});
        const u32 i = static_cast<u32>(stage);
        header.lengthsOf0And1[i] = command + Lengths;
        header.lengthsOf2And3[i] = command + Lengths + sizeof(u32);
        header.buffer1Address[i] = command + Addresses + 1 * AddressBytes;
        header.buffer2Address[i] = command + Addresses + 2 * AddressBytes;
        header.buffer3Address[i] = command + Addresses + 3 * AddressBytes;
    }
}

// Some GPUs apply a stage's new constants only when a binding-table command follows. All GPUs need one for
// the stages that may read their constants through a binding table.
void AppendBindingTables(TemplateBuilder& builder, DrawPatchHeader& header, const Device& device,
                         std::span<const Stage> stages) {
    header.hasPixelBindingTable = device.switches.constantsNeedBindingTableCommand;
    u32 row = 0;
    for (const Stage stage : stages) {
        const bool mayHaveTable = base::Contains(StagesWithTables, stage);
        if (!mayHaveTable && !device.switches.constantsNeedBindingTableCommand) continue;
        const u32 command = builder.Append(CmdBindingTable{CmdBindingTable::Header(stage), 0});
        const u32 pointer = PlaceOfField(command, CmdBindingTable::Table);
        if (mayHaveTable) header.constantTable[row++] = pointer;
        if (stage == Stage::Pixel) header.pixelBindingTable = pointer;
    }
}

// Returns the offset of the first buffer's state.
u32 AppendVertexBuffers(TemplateBuilder& builder, const Device& device, const ArgumentLayout& layout) {
    using State = VertexBufferState;
    const auto count = static_cast<u32>(
        std::ranges::count(layout.arguments, IndirectArgument::VertexBufferView, &IndirectArgument::type));
    if (count > ddi::MaxVertexBufferViews) throw Exception(E_INVALIDARG);

    if (device.switches.emptyFlushFirst) builder.Append(CmdPipeFlush{});
    CmdPipeFlush invalidate{.flags = CmdPipeFlush::VertexFetchInvalidate};
    if (device.switches.fenceOnVertexFetchInvalidate) {
        invalidate.flags |= CmdPipeFlush::WriteData;
        invalidate.address = device.PostSyncAddress();
    }
    builder.Append(invalidate);

    const u32 command = builder.Append(CmdVertexBuffers{CmdVertexBuffers::Header(count)});
    const u32 cacheControl = device.adapter.layoutModule.Caches()[MemoryUsage::VertexBuffer];
    for (const IndirectArgument& argument : layout.arguments) {
        if (argument.type != IndirectArgument::VertexBufferView) continue;
        const u32 fields = State::Slot.Encode(argument.slot) | State::ChangesAddress.Encode(true) |
                           State::CacheControl.Encode(cacheControl);
        builder.Append(State{fields, 0, 0});
    }
    return command + sizeof(CmdVertexBuffers);
}

u32 AppendIndexBuffer(TemplateBuilder& builder, DrawPatchHeader& header, const Device& device) {
    CmdIndexBuffer command;
    command.Put(CmdIndexBuffer::CacheControl, device.adapter.layoutModule.Caches()[MemoryUsage::IndexBuffer]);
    const u32 start = builder.Append(command);
    header.hasIndexBuffer = true;
    header.indexSize = PlaceOfField(start, CmdIndexBuffer::IndexSize);
    return start;
}

// The offsets of the parts of a draw's template that its arguments patch.
struct DrawCommandPlaces {
    u32 nextVertexBuffer = 0;
    u32 indexBuffer = 0;
    u32 draw = 0;
};

void PatchDrawArgument(TemplateBuilder& builder, DrawPatchHeader& header, DrawCommandPlaces& places,
                       const IndirectArgument& argument) {
    using Draw = CmdDrawPrimitive;
    using State = VertexBufferState;
    constexpr std::size_t High = offsetof(SplitQword, high);
    constexpr std::size_t IndexAddress = CmdIndexBuffer::Address.dword * sizeof(u32);
    switch (argument.type) {
        case IndirectArgument::Draw:
            return builder.PatchCommand(places.draw,
                                        {offsetof(Draw, vertexCount), offsetof(Draw, instanceCount),
                                         offsetof(Draw, startVertex), offsetof(Draw, startInstance)});
        case IndirectArgument::DrawIndexed:
            return builder.PatchCommand(
                places.draw,
                {offsetof(Draw, vertexCount), offsetof(Draw, instanceCount), offsetof(Draw, startVertex),
                 offsetof(Draw, baseVertex), offsetof(Draw, startInstance)});
        case IndirectArgument::VertexBufferView:
            builder.PatchCommand(places.nextVertexBuffer,
                                 {offsetof(State, address), offsetof(State, address) + High,
                                  offsetof(State, size), offsetof(State, fields)});
            places.nextVertexBuffer += sizeof(State);
            return;
        case IndirectArgument::IndexBufferView:
            builder.PatchCommand(places.indexBuffer,
                                 {IndexAddress, IndexAddress + High, PlaceOfField(0, CmdIndexBuffer::Size)});
            header.indexFormatSource = builder.TakeDword();
            return;
        default:
            return builder.PatchRootArgument(argument);
    }
}

}  // namespace

bool ArgumentLayout::Has(u32 type) const {
    return std::ranges::find(arguments, type, &IndirectArgument::type) != arguments.end();
}

bool ArgumentLayout::HasRootDescriptor() const {
    return std::ranges::any_of(RootDescriptorTypes, [this](u32 type) { return Has(type); });
}

bool ArgumentLayout::HasRootArguments() const {
    return Has(IndirectArgument::Constants) || HasRootDescriptor();
}

CommandTemplate BuildDispatchTemplate(const Device& device, const ArgumentLayout& layout,
                                      bool swapsGroupCounts) {
    using Walker = CmdComputeWalker;
    TemplateBuilder builder(layout.rootSignature);
    Walker command;
    command.Put(Walker::IsPredicated, true);
    const bool hasBracket = device.switches.registerBracketAroundWalker;
    if (hasBracket) builder.Append(CmdRegisterWrite{.offset = Register::General(0), .value = ~0u});
    const u32 walker = builder.Append(command);
    if (hasBracket) builder.Append(CmdRegisterWrite{.offset = Register::General(0), .value = 0});

    const u32 x = PlaceOfField(0, swapsGroupCounts ? Walker::GroupsY : Walker::GroupsX);
    const u32 y = PlaceOfField(0, swapsGroupCounts ? Walker::GroupsX : Walker::GroupsY);
    for (const IndirectArgument& argument : layout.arguments) {
        if (argument.type == IndirectArgument::Dispatch) {
            builder.PatchCommand(walker, {x, y, PlaceOfField(0, Walker::GroupsZ)});
        } else {
            builder.PatchRootArgument(argument);
        }
    }

    DispatchPatchHeader header{};
    header.walkerIndirectData = PlaceOfField(walker, Walker::IndirectData);
    header.walkerIndirectDataSize = PlaceOfField(walker, Walker::IndirectDataSize);
    header.walkerSimd = PlaceOfField(walker, Walker::SimdCode);
    header.walkerRight = PlaceOfField(walker, Walker::LanesOfOtherThreads);
    header.walkerBottom = PlaceOfField(walker, Walker::LanesOfLastThread);
    return builder.Finish(header, layout.byteStride);
}

CommandTemplate BuildDrawTemplate(const Device& device, const ArgumentLayout& layout,
                                  std::span<const Stage> stages) {
    using Draw = CmdDrawPrimitive;
    TemplateBuilder builder(layout.rootSignature);
    DrawPatchHeader header{};
    header.rootArgumentBytes = layout.rootSignature != nullptr ? layout.rootSignature->ArgumentBytes() : 0;
    header.hasRootArguments = layout.HasRootArguments();
    header.hasRootDescriptor = layout.HasRootDescriptor();
    header.hasAllStages = stages.size() == std::size(Stages);

    DrawCommandPlaces places;
    if (layout.HasRootArguments()) {
        AppendStageConstants(builder, header, device, stages);
        AppendBindingTables(builder, header, device, stages);
    }
    if (layout.Has(IndirectArgument::VertexBufferView))
        places.nextVertexBuffer = AppendVertexBuffers(builder, device, layout);
    if (layout.Has(IndirectArgument::IndexBufferView))
        places.indexBuffer = AppendIndexBuffer(builder, header, device);
    places.draw = builder.Append(
        Draw{Draw::Predicated, layout.Has(IndirectArgument::DrawIndexed) ? Draw::Indexed : Draw::Sequential});

    for (const IndirectArgument& argument : layout.arguments)
        PatchDrawArgument(builder, header, places, argument);
    return builder.Finish(header, layout.byteStride);
}

}  // namespace BRIVO
