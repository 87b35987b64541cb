#include "pipeline/element_layout.h"

#include "gpu/surface_formats.h"
#include "resources/extension_request.h"

namespace BRIVO {

namespace {

constexpr u32 MaxVertexBuffers = 32;

VertexElement EncodeElement(const ddi::InputElement& given) {
    using Store = VertexElement::Store;
    VertexElement element;
    element.Put(VertexElement::Buffer, given.slot);
    element.Put(VertexElement::Offset, given.offset);
    EncodeVertexElementFormat(element.dwords[0], given.format);

    const SurfaceFormat& format = SurfaceFormatOf(given.format);
    if (format.Is(SurfaceFormat::Integer)) element.Set(VertexElement::Components[3], Store::IntegerOne);
    if (format.components > std::size(VertexElement::Components)) return element;
    for (u32 i = 0; i < format.components; ++i) element.Set(VertexElement::Components[i], Store::Source);
    return element;
}

CmdVertexFetchInstancing EncodeInstancing(const ddi::InputElement& element) {
    CmdVertexFetchInstancing command;
    command.Put(CmdVertexFetchInstancing::Element, element.inputRegister);
    command.Put(CmdVertexFetchInstancing::IsPerInstance,
                element.classification == ddi::InputElement::PerInstance);
    command.Put(CmdVertexFetchInstancing::StepRate, element.stepRate);
    return command;
}

// How an application's request lists its input elements. `elementsOffset` counts from the start of the
// payload.
struct RequestPayload {
    u64 reserved;
    u64 elementsOffset;
    u32 elementCount;
};
struct RequestElement {
    static constexpr u32 Append = 0xFFFFFFFF;  // as `offset`: after the slot's previous element
    u32 semantic[3];
    ddi::Format format;
    u32 slot;
    u32 offset;
    u32 classification;
    u32 stepRate;
};
static_assert(sizeof(RequestElement) == 32);

// The size of an element in bytes, needed to place the elements that are appended after it. A row of the
// table is for all formats up to `lastFormat`, so the table also covers formats that vertices cannot have.
u32 ElementSize(ddi::Format format) {
    constexpr struct {
        u32 lastFormat, size;
    } Sizes[] = {{0, 0},  {4, 16}, {8, 12},  {22, 8}, {47, 4},  {59, 2}, {65, 1}, {66, 8},
                 {69, 4}, {72, 8}, {78, 16}, {81, 8}, {84, 16}, {86, 2}, {88, 4}};
    for (const auto& row : Sizes) {
        if (static_cast<u32>(format) <= row.lastFormat) return row.size;
    }
    return 0;
}

}  // namespace

ElementLayout::ElementLayout(std::span<const ddi::InputElement> elements) {
    if (elements.size() > MaxVertexElements) throw Exception(E_INVALIDARG);
    std::ranges::fill(vertexElementsCommand.elements, VertexElement());  // for registers without an element
    if (elements.empty()) return;
    u32 registers = 0;
    instancingCommands.count = 0;
    for (const ddi::InputElement& element : elements) {
        if (element.inputRegister >= MaxVertexElements || element.slot >= MaxVertexBuffers)
            throw Exception(E_INVALIDARG);
        vertexElementsCommand.elements[element.inputRegister] = EncodeElement(element);
        instancingCommands.commands[instancingCommands.count++] = EncodeInstancing(element);
        registers = std::max(registers, element.inputRegister + 1);
    }
    vertexElementsCommand.header = CmdVertexElements::Header(registers);
}

std::vector<ddi::InputElement> ReadExtensionElements(const ExtensionRequest& request) {
    const auto payload = request.Read<RequestPayload>(ExtensionRequest::PayloadOffset);
    if (payload.elementCount == 0) return {};
    const u64 start = ExtensionRequest::PayloadOffset + payload.elementsOffset;
    if (payload.elementCount > MaxVertexElements || start < payload.elementsOffset)
        throw Exception(E_INVALIDARG);
    const u8* list = request.Bytes(start, payload.elementCount * sizeof(RequestElement));

    std::vector<ddi::InputElement> elements;
    u32 ends[MaxVertexBuffers]{};
    for (u32 i = 0; i < payload.elementCount; ++i) {
        const auto given = base::Load<RequestElement>(list, i * sizeof(RequestElement));
        if (given.slot >= MaxVertexBuffers) throw Exception(E_INVALIDARG);
        const u32 size = ElementSize(given.format);
        const u32 appended = size != 0 ? base::AlignUp(ends[given.slot], std::min(size, 4u)) : 0;
        const u32 offset = given.offset == RequestElement::Append ? appended : given.offset;
        ends[given.slot] = offset + size;
        elements.push_back({given.slot, offset, given.format, given.classification, given.stepRate, i});
    }
    return elements;
}

}  // namespace BRIVO
