#include "sim/gpu/field_names.h"

#include <algorithm>
#include <vector>

#include "gpu/field.h"
#include "sim/gpu/memory.h"

namespace sim {

// Some bits of one dword, or of two that follow each other.
struct FieldBits {
    constexpr FieldBits(BRIVO::Field field)
        : dword(field.dword), mask(field.Mask()), shift(field.position - field.droppedBits) {}
    constexpr FieldBits(BRIVO::AddressField field) : dword(field.dword), mask(field.Mask()) {}
    // A member of a struct
    constexpr FieldBits(std::size_t offset, std::size_t size)
        : dword(offset / sizeof(u32)), mask(size == sizeof(u32) ? u64{~0u} : ~u64{0}) {}

    u64 In(std::span<const u32> dwords) const {
        const auto at = [&](std::size_t i) -> u64 { return i < dwords.size() ? dwords[i] : 0; };
        return ((at(dword + 1) << 32 | at(dword)) & mask) >> shift;
    }

    std::size_t dword;
    u64 mask;
    int shift = 0;
};

struct NamedField {
    std::string_view record;
    const std::type_info* type;
    const char* name;
    FieldBits bits;
};

}  // namespace sim

#define FIELD(Record, name) \
    { #Record, &typeid(BRIVO::Record), #name, BRIVO::Record::name }
#define MEMBER(Record, name)                                          \
    {                                                                 \
#Record, &typeid(BRIVO::Record), #name, {                     \
            offsetof(BRIVO::Record, name), sizeof BRIVO::Record::name \
        }                                                             \
    }
#include "field_names.inc"

namespace sim {

namespace {

// Commands that exist once for each stage share their fields.
std::string_view WithoutStage(std::string_view record) {
    for (const std::string_view stage : {"VS", "HS", "DS", "GS", "PS"}) {
        if (record.ends_with(stage)) return record.substr(0, record.size() - stage.size());
    }
    return record;
}

struct Part {
    std::string name;
    FieldBits bits;
};

// The fields of a record, and then what they leave of its dwords from `first` on.
template <class IsOfRecord>
std::vector<Part> PartsOf(IsOfRecord isOfRecord, std::size_t first, std::size_t dwords) {
    std::vector<Part> parts;
    std::vector<u32> named(dwords + 1);
    for (const NamedField& field : NamedFields) {
        if (!isOfRecord(field) || field.bits.dword >= dwords) continue;
        parts.push_back({field.name, field.bits});
        named[field.bits.dword] |= static_cast<u32>(field.bits.mask);
        named[field.bits.dword + 1] |= static_cast<u32>(field.bits.mask >> 32);
    }
    for (std::size_t i = first; i < dwords; ++i) {
        FieldBits rest(i * sizeof(u32), sizeof(u32));
        rest.mask = ~named[i];
        parts.push_back({"dword " + std::to_string(i), rest});
    }
    return parts;
}

}  // namespace

bool HasFieldNames(std::string_view record) {
    return std::ranges::count(NamedFields, WithoutStage(record), &NamedField::record) != 0;
}

std::string DescribeFields(std::string_view record, std::span<const u32> dwords) {
    const auto isOfRecord = [&](const NamedField& field) { return field.record == WithoutStage(record); };
    const std::size_t headerDwords = record.starts_with("Cmd") ? 1 : 0;
    std::string text;
    for (const Part& part : PartsOf(isOfRecord, headerDwords, dwords.size())) {
        if (const u64 value = part.bits.In(dwords))
            text += (text.empty() ? "" : ", ") + part.name + " " + Hex(value);
    }
    return text;
}

std::string Differences(const std::type_info& record, std::span<const u32> actual,
                        std::span<const u32> expected) {
    if (actual.size() != expected.size())
        return std::to_string(actual.size()) + " dwords, not " + std::to_string(expected.size());
    const auto isOfRecord = [&](const NamedField& field) { return *field.type == record; };
    std::string text;
    for (const Part& part : PartsOf(isOfRecord, 0, actual.size())) {
        const u64 is = part.bits.In(actual), should = part.bits.In(expected);
        if (is != should)
            text += (text.empty() ? "" : "; ") + part.name + " is " + Hex(is) + ", not " + Hex(should);
    }
    return text;
}

}  // namespace sim
