#pragma once

#include <array>

#include "base/bytes.h"

// The one way to read and write bits of a command or a state. Each field is declared once, in its record:
//   static constexpr Field Pitch{1, 0, 18};

namespace BRIVO {

// The size of a GPU register. Programs get their constants in whole registers.
inline constexpr u32 RegisterBytes = 32;

// `width` bits from bit `position` on, in one dword. Bits of a value that do not fit are cut off.
struct Field {
    u8 dword;
    u8 position;
    u8 width;
    u8 droppedBits = 0;  // low bits of the value that are not stored

    constexpr u32 Mask() const { return ~0u >> (32 - width) << position; }
    // A dword with `value` in this field and 0 in the others.
    constexpr u32 Encode(u32 value) const { return value >> droppedBits << position & Mask(); }
    constexpr u32 Decode(u32 word) const { return (word & Mask()) >> position << droppedBits; }
    constexpr u32 Replace(u32 word, u32 value) const { return (word & ~Mask()) | Encode(value); }
};

// An aligned offset or size in bytes, stored unshifted. The bits below `position` belong to other fields.
struct OffsetField : Field {
    constexpr OffsetField(u8 inDword, u8 firstBit, u8 lastBit = 31)
        : Field{inDword, firstBit, static_cast<u8>(lastBit + 1 - firstBit), firstBit} {}
};

// A GPU address in two dwords. The bits below `position` belong to other fields.
struct AddressField {
    u8 dword;
    u8 position = 0;
    u8 lastBit = 63;  // 63 if copies of bit 47 are stored above it, else 47

    constexpr u64 Mask() const { return ~u64{0} >> (63 - lastBit) >> position << position; }
};

// A command or a state that is filled field by field, and then copied whole to where the GPU reads it. Its
// fields have types of their own: a field of another record does not compile.
template <class Record, std::size_t Count>
struct PackedDwords {
    struct Field : BRIVO::Field {};
    struct OffsetField : Field {
        constexpr OffsetField(u8 inDword, u8 firstBit, u8 lastBit = 31)
            : Field{BRIVO::OffsetField(inDword, firstBit, lastBit)} {}
    };
    struct AddressField : BRIVO::AddressField {};

    constexpr u32 Get(Field field) const { return field.Decode(dwords[field.dword]); }
    // Fills a field that is still 0.
    constexpr void Put(Field field, u32 value) { dwords[field.dword] |= field.Encode(value); }
    // Replaces what the field held before.
    constexpr void Set(Field field, u32 value) {
        dwords[field.dword] = field.Replace(dwords[field.dword], value);
    }
    // Sets the field, and the rest of the dword to 0. Reads nothing, so it can patch command memory.
    constexpr void Overwrite(Field field, u32 value) { dwords[field.dword] = field.Encode(value); }

    constexpr u64 Get(AddressField field) const { return Qword(field.dword) & field.Mask(); }
    constexpr void Put(AddressField field, u64 address) { Set(field, address); }
    constexpr void Set(AddressField field, u64 address) {
        const u64 both =
            (Qword(field.dword) & ~field.Mask()) | (base::CanonicalAddress(address) & field.Mask());
        dwords[field.dword] = static_cast<u32>(both);
        dwords[field.dword + 1] = static_cast<u32>(both >> 32);
    }

    std::array<u32, Count> dwords;

  private:
    constexpr u64 Qword(std::size_t first) const { return u64{dwords[first + 1]} << 32 | dwords[first]; }
};

// A command that starts as its header and zeros.
template <u32 Header, std::size_t Count>
struct Command : PackedDwords<Command<Header, Count>, Count> {
    static constexpr typename Command::Field Length{0, 0, 8};  // the number of dwords after the first two
    static_assert(Length.Decode(Header) + 2 == Count);

    constexpr Command() : PackedDwords<Command, Count>{{Header}} {}
};

}  // namespace BRIVO
