#include "formats.h"

#include <array>

namespace layout {

namespace {

struct Row {
    u32 code;
    Format format;
};

constexpr Row Rows[] = {{5, {0x144, 8}},
                        {15, {0x104, 16}},
                        {17, {0x102, 16}},
                        {21, {0x100, 16}},
                        {23, {0x0C0, 32}},
                        {24, {0x0C1, 32}},
                        {25, {0x0E9, 32}},
                        {26, {0x0EA, 32}},
                        {103, {0x142, 8}},
                        {104, {0x141, 8}},
                        {106, {0x143, 8}},
                        {107, {0x140, 8}},
                        {109, {0x108, 16}},
                        {110, {0x107, 16}},
                        {112, {0x109, 16}},
                        {113, {0x106, 16}},
                        {122, {0x0CA, 32}},
                        {123, {0x0C9, 32}},
                        {125, {0x0CB, 32}},
                        {126, {0x0C7, 32}},
                        {127, {0x0C8, 32}},
                        {132, {0x0C2, 32}},
                        {137, {0x0C4, 32}},
                        {138, {0x0C2, 32}},
                        {142, {0x0D3, 32}},
                        {143, {0x10E, 16}},
                        {144, {0x10C, 16}},
                        {145, {0x10B, 16}},
                        {147, {0x10D, 16}},
                        {148, {0x10A, 16}},
                        {150, {0x0D0, 32}},
                        {151, {0x0CE, 32}},
                        {152, {0x0CD, 32}},
                        {154, {0x0CF, 32}},
                        {155, {0x0CC, 32}},
                        {164, {0x084, 64}},
                        {165, {0x082, 64}},
                        {166, {0x081, 64}},
                        {168, {0x083, 64}},
                        {169, {0x080, 64}},
                        {173, {0x0D9, 32}},
                        {174, {0x0D8, 32}},
                        {175, {0x088, 64}},
                        {177, {0x0D6, 32}},
                        {180, {0x0D7, 32}},
                        {183, {0x085, 64}},
                        {185, {0x086, 64}},
                        {188, {0x087, 64}},
                        {196, {0x042, 96}},
                        {199, {0x000, 128}},
                        {201, {0x001, 128}},
                        {204, {0x002, 128}},
                        // compressed blocks
                        {311, {0x189, 64, 4, 4}},
                        {312, {0x18A, 128, 4, 4}},
                        {314, {0x1A4, 128, 4, 4}},
                        {315, {0x1A2, 128, 4, 4}},
                        {320, {0x186, 64, 4, 4}},
                        {321, {0x188, 128, 4, 4}},
                        // elements without a meaning
                        {325, {0x143, 8}},
                        {326, {0x10D, 16}},
                        {328, {0x0D7, 32}},
                        {330, {0x087, 64}},
                        {331, {0x042, 96}},
                        {332, {0x002, 128}},
                        // video
                        {347, {0x143, 8, 1, 1, true}},
                        {349, {0x143, 8, 1, 1, true}},
                        {353, {0x10D, 16, 1, 1, true}},
                        {356, {0x10D, 16, 1, 1, true}},
                        {359, {0x0C2, 32}},
                        {369, {0x182, 64, 2, 1}},
                        {371, {0x0C2, 32}},
                        {373, {0x182, 64, 2, 1}},
                        {374, {0x080, 64}},
                        {378, {0x183, 32, 2, 1}},
                        {379, {0x182, 32, 2, 1}},
                        {380, {0x18F, 32, 2, 1}}};

constexpr std::array<Format, 512> ByCode() {
    std::array<Format, 512> formats{};
    for (const Row& row : Rows) formats[row.code] = row.format;
    return formats;
}

constexpr std::array<Format, 512> Formats = ByCode();

constexpr siblings::SkmFormatTable ForRecords() {
    siblings::SkmFormatTable table{};
    for (std::size_t code = 0; code < Formats.size(); ++code) {
        const Format& format = Formats[code];
        table.formats[code].surfaceFormat = format.surfaceFormat;
        table.formats[code].bitsPerElement = format.bits;
        table.formats[code].horizontalDivisor = static_cast<u8>(format.blockWidth);
        table.formats[code].verticalDivisor = static_cast<u8>(format.blockHeight);
    }
    return table;
}

constexpr siblings::SkmFormatTable RecordTable = ForRecords();

}  // namespace

const Format& FormatOf(u32 code) {
    return Formats[code < Formats.size() ? code : 0];
}

const siblings::SkmFormatTable& RecordFormats() {
    return RecordTable;
}

}  // namespace layout
