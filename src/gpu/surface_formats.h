#pragma once

#include <array>
#include <span>

#include "base/bytes.h"
#include "ddi/format.h"
#include "gpu/gpu_format.h"
#include "gpu/surface_state.h"

// The properties of the runtime's formats, and of the GPU's own surface-format codes.

namespace BRIVO {

struct SurfaceFormat {
    enum Flag : u8 {
        Compressed = 1,  // an element is a block of 4 x 4 texels
        Packed = 2,      // an element is a pair of texels
        Integer = 4,
        Srgb = 8
    };
    enum Use : u8 { View = 1, Vertex = 2, Samples = 4, All = 7 };

    i16 layoutCode;          // the memory-layout module's code for it
    ddi::Format family : 8;  // formats of the same family can be cast to each other
    u8 components;
    u8 planes;  // 0 for one plane, else 2 or 3
    u8 bits;    // of an element: a texel, a pair or a block
    u8 flags;
    u32 legacyCode;
    GpuFormat hardwareCode : 16;
    u8 uses;
    u32 support;

    bool Is(Flag flag) const { return (flags & flag) != 0; }
    u32 BytesPerElement() const { return bits < 8 ? 1 : bits / 8; }
    u32 BlockWidth() const { return Is(Compressed) ? 4 : Is(Packed) ? 2 : 1; }
    u32 BlockHeight() const { return Is(Compressed) ? 4 : 1; }
    // Whether the format has a stencil, which then lies in a surface of its own.
    bool HasStencil() const {
        return family == ddi::Format::R32G8X24_TYPELESS || family == ddi::Format::R24G8_TYPELESS;
    }
};

inline constexpr u32 SurfaceFormatCount = 134;
extern const std::array<SurfaceFormat, SurfaceFormatCount + 1> SurfaceFormatTable;

// Numbers without a format have an empty row.
inline const SurfaceFormat& SurfaceFormatOf(ddi::Format format) {
    const auto number = static_cast<u32>(format);
    return SurfaceFormatTable[number < SurfaceFormatCount ? number : SurfaceFormatCount];
}

// The properties of a format that copies need, in two words.
struct CopyFormatRecord {
    using Properties = PackedDwords<CopyFormatRecord, 1>;
    using Field = Properties::Field;
    static constexpr Field Components{0, 0, 3}, Planes{0, 3, 2}, Bits{0, 5, 9};
    static constexpr Field IsCompressed{0, 14, 1}, IsPacked{0, 15, 1}, IsInteger{0, 16, 1}, IsSrgb{0, 17, 1};
    static constexpr Field BlockWidth{0, 18, 4}, BlockHeight{0, 22, 4}, BlockDepth{0, 26, 4};

    i32 formatIndex = 0;      // SurfaceFormat::layoutCode
    Properties properties{};  // the two highest bits are always 0
};

inline void MergeFormatTableBits(ddi::Format format, CopyFormatRecord& record) {
    using Record = CopyFormatRecord;
    const SurfaceFormat& row = SurfaceFormatOf(format);
    record.formatIndex = row.layoutCode;
    record.properties.Set(Record::Components, row.components);
    record.properties.Set(Record::Planes, row.planes);
    record.properties.Set(Record::Bits, row.bits);
    record.properties.Set(Record::IsCompressed, row.Is(SurfaceFormat::Compressed));
    record.properties.Set(Record::IsPacked, row.Is(SurfaceFormat::Packed));
    record.properties.Set(Record::IsInteger, row.Is(SurfaceFormat::Integer));
    record.properties.Set(Record::IsSrgb, row.Is(SurfaceFormat::Srgb));
    record.properties.Set(Record::BlockWidth, row.BlockWidth());
    record.properties.Set(Record::BlockHeight, row.BlockHeight());
    record.properties.Set(Record::BlockDepth, 1);
}

// Returns None if the GPU has no such format, but also for R32G32B32A32_FLOAT: check the support first.
GpuFormat GetHardwareSurfaceFormat(ddi::Format format);
// Leaves the dword unchanged if views cannot have the format.
inline void EncodeSurfaceStateFormat(u32& dword0, ddi::Format format) {
    const SurfaceFormat& row = SurfaceFormatOf(format);
    if ((row.uses & SurfaceFormat::View) != 0)
        dword0 = SurfaceStateDescriptor::Format.Replace(dword0, static_cast<u32>(row.hardwareCode));
}
// Leaves the dword unchanged if vertex elements cannot have the format.
void EncodeVertexElementFormat(u32& dword, ddi::Format format);

u32 GetFormatSupportFlags(ddi::Format format);
bool IsMultisampleCountSupported(ddi::Format format, u32 sampleCount);
u32 GetDepthBufferFormat(ddi::Format format);

inline constexpr u32 LosslessCompressionProperty = 1u << 20;
u32 GetSurfaceFormatProperties(GpuFormat format);

enum ChannelSelect : u8 {
    SelectZero = 0,
    SelectOne = 1,
    SelectRed = 4,
    SelectGreen,
    SelectBlue,
    SelectAlpha
};
// What the view of a format reads as red, green, blue and alpha.
std::array<ChannelSelect, 4> GetDefaultChannelSelect(GpuFormat format);

// Converts one channel of a clear color to the form that the GPU's clears take. Integers saturate at 32 bits,
// not at the width of the channel.
u32 ConvertClearChannelToFormat(GpuFormat format, f32 value);
bool HasIntegerChannels(GpuFormat format);
// Converts all four channels. Inline, because a call would return them in two registers. The caller would
// store these one by one, and loading all 16 bytes at once would then stall.
using ClearChannels = std::array<u32, 4>;
inline ClearChannels ConvertClearColor(GpuFormat format, const f32* channels) {
    if (!HasIntegerChannels(format)) [[likely]]
        return base::Load<ClearChannels>(channels);
    const auto channel = [=](u32 i) { return ConvertClearChannelToFormat(format, channels[i]); };
    return {channel(0), channel(1), channel(2), channel(3)};
}

// Packs the component masks of vertex elements into four bits each.
std::array<u32, 4> EncodeVfComponentPacking(std::span<const u8, 32> masks);

}  // namespace BRIVO
