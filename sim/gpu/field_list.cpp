#include "sim/gpu/field_list.h"

#include "gpu/commands/bases.h"
#include "gpu/commands/pipeline.h"

namespace sim {

namespace {

using NamedFields = std::vector<NamedField>;

FieldBits BitsOf(BRIVO::Field field) {
    return {field.dword, field.Mask(), field.position - field.droppedBits};
}

FieldBits BitsOf(BRIVO::AddressField field) {
    return {field.dword, field.Mask()};
}

template <class Declared>
void AddField(NamedFields& fields, NamedField named, const Declared& declared) {
    if constexpr (std::ranges::range<Declared>) {
        named.kind = NamedField::Array;
        for (const auto& element : declared) named.elements.push_back(BitsOf(element));
    } else {
        named.elements = {BitsOf(declared)};
    }
    fields.push_back(named);
}

void AddField(NamedFields& fields, const NamedField& named, const BRIVO::CmdDepthStencil::Face& face) {
    for (const auto& [name, field] : {std::pair{".function", face.function},
                                      {".fail", face.fail},
                                      {".depthFail", face.depthFail},
                                      {".pass", face.pass}}) {
        AddField(fields, {named.record, named.type, named.name + name}, field);
    }
}

template <class Member>
void AddMember(NamedFields& fields, NamedField named, std::size_t offset) {
    constexpr std::size_t Size = sizeof(std::remove_extent_t<Member>);
    for (std::size_t at = offset; at < offset + sizeof(Member); at += Size) {
        const int shift = static_cast<int>(at % sizeof(u32) * 8);
        named.elements.push_back({at / sizeof(u32), ~u64{0} >> (64 - 8 * Size) << shift, shift});
    }
    named.kind = std::is_array_v<Member>            ? NamedField::Array
                 : std::is_floating_point_v<Member> ? NamedField::Float
                 : std::is_signed_v<Member>         ? NamedField::Signed
                                                    : NamedField::Number;
    fields.push_back(named);
}

NamedValue FlushFlag(const char* name, u32 flag) {
    constexpr u32 KindsOfWrite = BRIVO::CmdPipeFlush::WriteTimestamp;  // a code of two bits
    return {"CmdPipeFlush", name, {1, (flag & KindsOfWrite) != 0 ? KindsOfWrite : flag}, flag};
}

// The lowest bit of each base and size says whether the command changes it.
void AddChangeMarks(NamedFields& fields) {
    for (const NamedField& field : NamedFields(fields)) {
        const FieldBits& bits = field.elements[0];
        if (*field.type == typeid(BRIVO::CmdStateBases) && bits.shift == 0)
            fields.push_back({field.record, field.type, "Changes" + field.name, {{bits.dword, 1}}});
    }
}

}  // namespace

FieldList::FieldList() {
    AddDeclared();
    AddChangeMarks(fields);
}

const FieldList& FieldList::OfDriver() {
    static const FieldList list;
    return list;
}

}  // namespace sim

// clang-format off
#define FIELD(Record, name) AddField(fields, {#Record, &typeid(BRIVO::Record), #name}, BRIVO::Record::name)
#define MEMBER(Record, name) \
    AddMember<decltype(BRIVO::Record::name)>(fields, {#Record, &typeid(BRIVO::Record), #name}, offsetof(BRIVO::Record, name))
#define HEADER(Record, name) values.push_back({#Record, #name, {0, ~0u}, BRIVO::Record::name})
#define FLAG(Record, name) values.push_back(FlushFlag(#name, BRIVO::Record::name))
#define REGISTER(Scope, name) registers.push_back({#name, BRIVO::Scope::name})
// clang-format on
#include "field_names.inc"
#undef FIELD
#undef MEMBER
#undef HEADER
#undef FLAG
#undef REGISTER
