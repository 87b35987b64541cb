#pragma once

#include <span>
#include <string>
#include <string_view>
#include <typeinfo>
#include <vector>

#include "base/types.h"

// The names that the driver's headers give to fields, headers and registers. The build lists them
// (tools/list_fields.awk).

namespace sim {

// Some bits of one dword, or of two that follow each other.
struct FieldBits {
    u64 In(std::span<const u32> dwords) const {
        const auto at = [&](std::size_t i) -> u64 { return i < dwords.size() ? dwords[i] : 0; };
        return ((at(dword + 1) << 32 | at(dword)) & mask) >> shift;
    }

    std::size_t dword;
    u64 mask;
    int shift = 0;
};

struct NamedField {
    enum Kind { Number, Signed, Float, Array };

    std::string_view record;
    const std::type_info* type;
    std::string name;
    std::vector<FieldBits> elements;  // one, unless it is an array
    Kind kind = Number;
};

// A value that some bits of a command can have: a whole header, or a flag.
struct NamedValue {
    std::string_view record;
    const char* name;
    FieldBits bits;
    u32 value;
};

struct NamedRegister {
    const char* name;
    u32 offset;
};

class FieldList {
  public:
    static const FieldList& OfDriver();

    std::vector<NamedField> fields;
    std::vector<NamedValue> values;
    std::vector<NamedRegister> registers;

  private:
    FieldList();
    void AddDeclared();  // the build writes it
};

}  // namespace sim
