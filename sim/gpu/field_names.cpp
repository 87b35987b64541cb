#include "sim/gpu/field_names.h"

#include <algorithm>
#include <bit>
#include <sstream>

#include "gpu/commands/streamer.h"
#include "sim/gpu/field_list.h"
#include "sim/gpu/memory.h"

namespace sim {

namespace {

// Commands that consist of a header and any number of records of one type.
constexpr struct {
    std::string_view command, record, item;
    std::size_t dwords;
} CommandsOfRecords[] = {{"CmdVertexBuffers", "VertexBufferState", "buffer", 4},
                         {"CmdVertexElements", "VertexElement", "element", 2}};

// Commands that exist once for each stage share their struct.
std::string_view StructOf(std::string_view command) {
    for (const std::string_view stage : {"VS", "HS", "DS", "GS", "PS"}) {
        if (command.ends_with(stage)) return command.substr(0, command.size() - stage.size());
    }
    return command;
}

void AppendItem(std::string& list, const std::string& item, const char* separator = ", ") {
    if (!item.empty()) list += (list.empty() ? "" : separator) + item;
}

// The bits of a record's dwords that have no name.
class OtherBits {
  public:
    OtherBits(std::size_t first, std::size_t dwords) {
        for (std::size_t i = first; i < dwords; ++i) rests.push_back({i, ~0u});
    }
    void Remove(const FieldBits& named) {
        for (FieldBits& rest : rests) {
            if (rest.dword == named.dword) rest.mask &= ~named.mask;
            if (rest.dword == named.dword + 1) rest.mask &= ~(named.mask >> 32);
        }
    }
    static std::string NameOf(const FieldBits& rest) { return "dword " + std::to_string(rest.dword); }

    std::vector<FieldBits> rests;
};

// "Components {1, 0x20, 0xF (30 times)}", without the zeros at the end of the array.
std::string DescribeElements(const NamedField& array, std::span<const u32> dwords) {
    constexpr std::ptrdiff_t LongestRun = 4;
    std::vector<u64> values;
    for (const FieldBits& element : array.elements) values.push_back(element.In(dwords));
    while (!values.empty() && values.back() == 0) values.pop_back();
    std::string text;
    for (auto value = values.begin(); value != values.end();) {
        const auto run =
            std::find_if(value, values.end(), [&](u64 other) { return other != *value; }) - value;
        AppendItem(text, *value < 10 ? std::to_string(*value) : Hex(*value));
        if (run > LongestRun) text += " (" + std::to_string(run) + " times)";
        value += run > LongestRun ? run : 1;
    }
    return text.empty() ? "" : array.name + " {" + text + "}";
}

// Empty if the field is 0. Small numbers are shown in decimal, because most are counts, and large ones in
// hexadecimal, because most are addresses or masks.
std::string DescribeField(const NamedField& field, std::span<const u32> dwords) {
    if (field.kind == NamedField::Array) return DescribeElements(field, dwords);
    const u64 value = field.elements[0].In(dwords);
    if (value == 0) return "";
    if (std::has_single_bit(field.elements[0].mask)) return field.name;
    std::ostringstream text;
    text << field.name << ' ';
    if (field.kind == NamedField::Float) {
        text << std::bit_cast<f32>(static_cast<u32>(value));
    } else if (field.kind == NamedField::Signed || value < 0x100) {
        text << static_cast<i32>(value);
    } else {
        text << Hex(value);
    }
    return text.str();
}

std::string DescribeRecord(std::string_view record, std::span<const u32> dwords, std::size_t headerDwords) {
    std::string text, otherText;
    OtherBits others(headerDwords, dwords.size());
    for (const NamedValue& named : FieldList::OfDriver().values) {
        if (named.record != record || named.bits.In(dwords) != named.value) continue;
        AppendItem(text, named.name);
        others.Remove(named.bits);
    }
    for (const NamedField& field : FieldList::OfDriver().fields) {
        if (field.record != record) continue;
        AppendItem(text, DescribeField(field, dwords));
        for (const FieldBits& element : field.elements) others.Remove(element);
    }
    for (const FieldBits& rest : others.rests) {
        if (const u64 bits = rest.In(dwords))
            AppendItem(otherText, OtherBits::NameOf(rest) + " " + Hex(bits));
    }
    if (!otherText.empty()) AppendItem(text, "other bits: " + otherText, "; ");
    return text;
}

}  // namespace

std::string DescribeFields(std::string_view command, std::span<const u32> dwords) {
    for (const auto& [name, record, item, size] : CommandsOfRecords) {
        if (name != command || dwords.size() % size != 1) continue;
        std::string text;
        for (std::size_t i = 0; i < dwords.size() / size; ++i) {
            AppendItem(text, std::string(item) + "[" + std::to_string(i) + "] {" +
                                 DescribeRecord(record, dwords.subspan(1 + i * size, size), 0) + "}");
        }
        return text;
    }
    return DescribeRecord(StructOf(command), dwords, 1);
}

std::string RegisterName(u32 offset) {
    using BRIVO::Register::General;
    const auto& registers = FieldList::OfDriver().registers;
    const auto find = [&](u32 at) { return std::ranges::find(registers, at, &NamedRegister::offset); };
    if (find(offset) != registers.end()) return find(offset)->name;
    const u32 low = offset & ~7u;
    const std::string half = low != offset ? ".high" : "";
    if (low >= General(0) && low < General(16)) return "R" + std::to_string((low - General(0)) / 8) + half;
    return find(low) != registers.end() ? find(low)->name + half : "register " + Hex(offset);
}

std::string Differences(const std::type_info& record, std::span<const u32> actual,
                        std::span<const u32> expected) {
    if (actual.size() != expected.size())
        return std::to_string(actual.size()) + " dwords, not " + std::to_string(expected.size());
    std::string text;
    const auto compare = [&](const std::string& name, const FieldBits& bits) {
        const u64 is = bits.In(actual), should = bits.In(expected);
        if (is != should) AppendItem(text, name + " is " + Hex(is) + ", not " + Hex(should), "; ");
    };
    OtherBits others(0, actual.size());
    for (const NamedField& field : FieldList::OfDriver().fields) {
        for (std::size_t i = 0; i < field.elements.size() && *field.type == record; ++i) {
            const std::string index = field.kind == NamedField::Array ? "[" + std::to_string(i) + "]" : "";
            compare(field.name + index, field.elements[i]);
            others.Remove(field.elements[i]);
        }
    }
    for (const FieldBits& rest : others.rests) compare(OtherBits::NameOf(rest), rest);
    return text;
}

}  // namespace sim
