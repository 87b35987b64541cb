#include "pipeline/patch_shaders.h"

#include "ddi/format.h"
#include "descriptors/view_parts.h"
#include "gpu/commands/draw_state.h"
#include "pipeline/patch_inputs.h"
#include "tokens/shader.h"

namespace BRIVO {

namespace patch_shaders {
namespace {

using namespace tokens;
using Parameters = RunTimeParameters;

constexpr u32 DwordBytes = sizeof(u32);

constexpr ByteAddressBuffer g_CommandBufferTemplate{0};
constexpr ByteAddressBuffer g_CommandBufferPatch{1};
constexpr ByteAddressBuffer g_RootTableBufferPatch{2};
constexpr ByteAddressBuffer g_CreateTimeConstants{3};
constexpr ByteAddressBuffer g_ArgumentBuffer{4};
constexpr ByteAddressBuffer g_CountBuffer{5};
constexpr ByteAddressBuffer g_InheritedRootTable{6};
constexpr RWByteAddressBuffer g_CommandBuffer{0};
constexpr RWByteAddressBuffer g_RootTableBuffer{1};
constexpr ConstantBuffer RunTimeConstants{0, sizeof(Parameters) / DwordBytes};

template <class Record, class Member>
u32 OffsetOf(Member Record::* member) {
    const Record record{};
    return static_cast<u32>(reinterpret_cast<const u8*>(&(record.*member)) -
                            reinterpret_cast<const u8*>(&record));
}

// Reads a dword of a member of the header.
template <class Header, class Member>
Uint Fixed(Member Header::* member, u32 dword = 0) {
    return g_CreateTimeConstants.Load(OffsetOf(member) + dword * DwordBytes);
}
// Reads a dword of a member of the run-time parameters.
template <class Member>
Uint Given(Member Parameters::* member, u32 dword = 0) {
    return RunTimeConstants.Get(OffsetOf(member) / DwordBytes + dword);
}
template <class Member>
Uint2 GivenAddress(Member Parameters::* member, u32 number = 0) {
    return {Given(member, 2 * number), Given(member, 2 * number + 1)};
}

Uint2 Advance(const Uint2& address, const Uint& bytes) {
    const Uint low = address.X() + bytes;
    return {low, address.Y() + Uint(low < bytes)};
}

// The command that this thread writes, and the argument record that it is made from.
struct Slot {
    Uint number;
    Uint start;   // in the command buffer
    Uint record;  // in the argument buffer

    Uint Argument(const Uint& source) const { return g_ArgumentBuffer.Load(record + source); }
    template <class V>
    void Store(const Uint& offset, const V& value) const {
        g_CommandBuffer.Store(start + offset, value);
    }
    // Writes the template's dword at `offset` with `bits` added. Does not read the dword in the slot: it may
    // be left from an earlier execution.
    void AddToTemplate(const Uint& offset, const Uint& bits) const {
        Store(offset, g_CommandBufferTemplate.Load(offset) | bits);
    }
};

template <class Visit>
void ForEachPatch(const ByteAddressBuffer& patches, const Uint& count, const Visit& visit) {
    constexpr u32 EntryBytes = sizeof(PatchEntry);
    For(0, count * EntryBytes, EntryBytes, [&](const Uint& offset) {
        const Uint2 patch = patches.Load<Uint2>(offset);
        visit(patch.X(), patch.Y());
    });
}

// Ends threads that have no command. Writes the batch end after the last command.
template <class Header>
Slot TakeSlot() {
    NumThreads(PatchThreadsOfGroup, 1, 1);
    const Uint number = DispatchThreadId().X();
    Variable<Uint> count(Given(&Parameters::g_MaxCommandCount));
    If(Fixed(&Header::mayBeCounted) != 0 && Given(&Parameters::g_UseCountBuffer) != 0, [&] {
        const Uint first = Given(&Parameters::g_FirstCommand);
        count = Min(count, Max(g_CountBuffer.Load(0), first) - first);
    });

    const Uint slotBytes = Fixed(&Header::slotBytes);
    If(Given(&Parameters::g_OmitBBE) == 0 && number + 1 == Max(count, 1),
       [&] { g_CommandBuffer.Store(count * slotBytes, CmdBatchEnd().header); });
    ReturnIf(number >= count);
    return {number, number * slotBytes, number * Fixed(&Header::argumentStride)};
}

// Writes the template to the slot, with the values from the argument record. Skips zeros: the command list
// has cleared the slot.
template <class Header>
void WriteCommands(const Slot& slot) {
    For(0, Fixed(&Header::templateBytes), DwordBytes, [&](const Uint& offset) {
        const Uint word = g_CommandBufferTemplate.Load(offset);
        If(word != 0, [&] { slot.Store(offset, word); });
    });
    ForEachPatch(g_CommandBufferPatch, Fixed(&Header::commandPatches),
                 [&](const Uint& to, const Uint& from) { slot.AddToTemplate(to, slot.Argument(from)); });
}

// Writes the command's own copy of the root arguments, with the values from its argument record. Returns the
// address of the copy.
Uint2 WriteRootArguments(const Slot& slot, const Uint& bytes, const Uint& patches) {
    const Uint start = slot.number * bytes;
    For(0, bytes, Uint4::Components * DwordBytes, [&](const Uint& offset) {
        g_RootTableBuffer.Store(start + offset, g_InheritedRootTable.Load<Uint4>(offset));
    });
    ForEachPatch(g_RootTableBufferPatch, patches, [&](const Uint& to, const Uint& from) {
        Variable<Uint> place(to);
        If(Given(&Parameters::g_HasArgumentPlaces) != 0,
           [&] { place = g_InheritedRootTable.Load(bytes + to); });
        If(place != Parameters::NoPlace,
           [&] { g_RootTableBuffer.Store(start + place, slot.Argument(from)); });
    });
    return Advance(GivenAddress(&Parameters::g_RootTableBufferAddress), start);
}

void PatchDispatches() {
    using Header = DispatchPatchHeader;
    const Slot slot = TakeSlot<Header>();
    WriteCommands<Header>(slot);
    const Uint2 constants =
        WriteRootArguments(slot, Given(&Parameters::g_RootTableBufferStride), Fixed(&Header::rootPatches));
    slot.Store(Fixed(&Header::walkerIndirectData), constants.X());
    slot.Store(Fixed(&Header::walkerIndirectDataSize), Given(&Parameters::g_WalkerIndirectDataLength));
    slot.Store(Fixed(&Header::walkerSimd), Given(&Parameters::g_WalkerSIMD));
    slot.Store(Fixed(&Header::walkerRight), Given(&Parameters::g_WalkerRight));
    slot.Store(Fixed(&Header::walkerBottom), Given(&Parameters::g_WalkerBottom));
}

// Reads a root view from the argument record. `patch` is the index of the patch for its low half.
Uint2 ViewOfPatch(const Slot& slot, const Uint& patch) {
    const Uint source =
        g_RootTableBufferPatch.Load(patch * sizeof(PatchEntry) + offsetof(PatchEntry, source));
    return g_ArgumentBuffer.Load<Uint2>(slot.record + source);
}

Uint2 AddressIn(const Uint2& view, const Uint& offset) {
    return Advance(view, offset) & Uint2(~(RegisterBytes - 1), ~0u);
}

// Writes the address of a root view's data to `addressField`. For a null view, also sets its part of
// `lengths` to 0, so that nothing is pushed.
void PushView(const Slot& slot, const Uint& addressField, const Uint2& view, const Uint& offset, Field length,
              Variable<Uint>& lengths) {
    slot.Store(addressField, AddressIn(view, offset));
    lengths = Select((view.X() | view.Y()) != 0, lengths, lengths & ~length.Mask());
}

void PatchStageConstants(const Slot& slot, u32 stage, const Uint2& rootArguments) {
    using Header = DrawPatchHeader;
    const Uint rootLength = Given(&Parameters::g_ConstantBuffer_1_ReadLength, stage);
    slot.Store(Fixed(&Header::lengthsOf0And1, stage), rootLength);
    If(rootLength != 0, [&] { slot.Store(Fixed(&Header::buffer1Address, stage), rootArguments); });

    Variable<Uint> lengths(Given(&Parameters::g_ConstantBuffer_2_3_ReadLength, stage));
    const Uint inlineTable = Given(&Parameters::g_IRTL_ReadLength, stage);
    If(inlineTable != 0, [&] {
        const Uint field = Fixed(&Header::buffer2Address, stage);
        const Uint2 address = GivenAddress(&Parameters::g_IRTLBufferAddress, stage);
        const Uint patch = inlineTable >> Parameters::InlineViewPatch.position;
        If(
            patch == 0, [&] { slot.Store(field, address); },
            [&] {
                PushView(slot, field, ViewOfPatch(slot, patch - 1), address.X(), Parameters::FirstLength,
                         lengths);
            });
    });
    If(Given(&Parameters::g_PushRootView_ReadLength, stage) != 0, [&] {
        Variable<Uint2> view(GivenAddress(&Parameters::g_PushRootView_Inherited, stage));
        const Uint patch = Given(&Parameters::g_PushRootView_PatchIndex, stage);
        If(Fixed(&Header::hasRootDescriptor) != 0 && patch != Parameters::NoPatch,
           [&] { view = ViewOfPatch(slot, patch); });
        PushView(slot, Fixed(&Header::buffer3Address, stage), view,
                 Given(&Parameters::g_PushRootView_ViewOffset, stage), Parameters::SecondLength, lengths);
    });
    slot.Store(Fixed(&Header::lengthsOf2And3, stage), Uint(lengths));
}

// The command list has already written the binding table of each command. Only a root view that the command
// changes is missing.
void PatchConstantTable(const Slot& slot, u32 row) {
    using Row = ConstantTableRow;
    using State = SurfaceStateDescriptor;
    const auto given = [&](u32 Row::* member) {
        return Given(&Parameters::g_ConstantTables, (row * u32{sizeof(Row)} + OffsetOf(member)) / DwordBytes);
    };
    If(given(&Row::firstTable) != 0, [&] {
        slot.Store(Fixed(&DrawPatchHeader::constantTable, row),
                   given(&Row::firstTable) + slot.number * Row::TableStride);
        If(given(&Row::viewPatch) != Parameters::NoPatch, [&] {
            const Uint2 view = ViewOfPatch(slot, given(&Row::viewPatch));
            const Uint state = given(&Row::firstViewState) + slot.number * Row::StateStride;
            const Uint ofBuffer(DescribeRawBuffer(0, RegisterBytes).dwords[State::Type.dword]);
            const Uint ofNothing(State().dwords[State::Type.dword]);
            g_RootTableBuffer.Store(state + State::Type.dword * DwordBytes,
                                    Select((view.X() | view.Y()) != 0, ofBuffer, ofNothing));
            g_RootTableBuffer.Store(state + State::Address.dword * DwordBytes,
                                    AddressIn(view, given(&Row::viewOffset)));
        });
    });
}

void PatchIndexSize(const Slot& slot) {
    constexpr Field Size = CmdIndexBuffer::IndexSize;
    const Uint format = slot.Argument(Fixed(&DrawPatchHeader::indexFormatSource));
    const Uint narrow = Select(format == ddi::Format::R16_UINT, Uint(Size.Encode(1)), Uint(0));
    slot.AddToTemplate(Fixed(&DrawPatchHeader::indexSize),
                       Select(format == ddi::Format::R32_UINT, Uint(Size.Encode(2)), narrow));
}

void PatchDraws() {
    using Header = DrawPatchHeader;
    const Slot slot = TakeSlot<Header>();
    WriteCommands<Header>(slot);
    If(Fixed(&Header::hasRootArguments) != 0, [&] {
        const Uint2 rootArguments =
            WriteRootArguments(slot, Fixed(&Header::rootArgumentBytes), Fixed(&Header::rootPatches));
        const auto patch = [&](std::initializer_list<Stage> stages) {
            for (const Stage stage : stages)
                PatchStageConstants(slot, static_cast<u32>(stage), rootArguments);
        };
        patch({Stage::Vertex, Stage::Pixel});
        If(Fixed(&Header::hasAllStages) != 0, [&] {
            patch({Stage::Hull, Stage::Domain, Stage::Geometry});
            for (u32 row = 0; row < std::size(StagesWithTables); ++row) PatchConstantTable(slot, row);
        });
    });
    If(Fixed(&Header::hasIndexBuffer) != 0, [&] { PatchIndexSize(slot); });
    If(Fixed(&Header::hasPixelBindingTable) != 0, [&] {
        slot.Store(Fixed(&Header::pixelBindingTable), Given(&Parameters::g_SendPushConstantsFtomBTP_Offset));
    });
}

}  // namespace
}  // namespace patch_shaders

std::span<const u32> DispatchPatchShader() {
    return tokens::CodeOf<patch_shaders::PatchDispatches, tokens::ShaderModel::V5_1>();
}

std::span<const u32> DrawPatchShader() {
    return tokens::CodeOf<patch_shaders::PatchDraws, tokens::ShaderModel::V5_1>();
}

const ddi::RootSignatureDescription& PatchShaderBindings() {
    using Root = ddi::RootParameter;
    static constexpr ddi::DescriptorRange OfCreation{
        ddi::DescriptorRangeType::ShaderResources, 4, 0, 0, 0, 0};
    static constexpr Root Parameters[] = {
        {.type = Root::DescriptorTable, .table = {1, &OfCreation}, .visibility = 0},
        {.type = Root::ShaderResourceView, .use = {4, 0, 0}, .visibility = 0},
        {.type = Root::ShaderResourceView, .use = {5, 0, 0}, .visibility = 0},
        {.type = Root::ShaderResourceView, .use = {6, 0, 0}, .visibility = 0},
        {.type = Root::UnorderedAccessView, .use = {0, 0, 0}, .visibility = 0},
        {.type = Root::UnorderedAccessView, .use = {1, 0, 0}, .visibility = 0},
        {.type = Root::Constants, .use = {0, 0, sizeof(RunTimeParameters) / sizeof(u32)}, .visibility = 0},
    };
    static constexpr ddi::RootSignatureDescription Description{std::size(Parameters), Parameters, 0, nullptr,
                                                               0};
    return Description;
}

}  // namespace BRIVO
