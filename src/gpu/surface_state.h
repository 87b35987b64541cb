#pragma once

#include <array>
#include <cstring>

#include "gpu/field.h"
#include "gpu/gpu_format.h"

namespace BRIVO {

// The GPU's description of a surface or a buffer, for views and for built-in kernels. By default it is a null
// surface, which reads as 0.
struct SurfaceStateDescriptor : PackedDwords<SurfaceStateDescriptor, 16> {
    struct SurfaceType {
        enum : u32 { Texture1D, Texture2D, Texture3D, Cube, Buffer, Null = 7 };
    };
    struct FormatField : BRIVO::Field {};  // takes a GpuFormat
    static constexpr Field CubeFaces{0, 0, 6};
    static constexpr Field CacheBypass{0, 9, 1};
    static constexpr Field TileMode{0, 12, 2};
    static constexpr Field HorizontalAlignment{0, 14, 2};
    static constexpr Field VerticalAlignment{0, 16, 2};
    static constexpr FormatField Format{0, 18, 9};
    static constexpr GpuFormat BytesFormat{0x1FF};  // of raw and structured buffers
    static constexpr Field IsArray{0, 28, 1};
    static constexpr Field Type{0, 29, 3};

    static constexpr Field ArrayPitch{1, 0, 15};  // in units of 4 rows
    static constexpr Field CacheControl{1, 24, 7};
    static constexpr Field IsProtected{1, 24, 1};

    static constexpr Field Width{2, 0, 14};  // all sizes and counts are stored less 1
    static constexpr Field Height{2, 16, 14};
    static constexpr Field Pitch{3, 0, 18};
    static constexpr Field Depth{3, 21, 11};

    static constexpr Field SamplePalette{4, 0, 3};
    static constexpr Field SampleCount{4, 3, 3};  // log2 of their number
    static constexpr Field MultisampledStorage{4, 6, 1};
    static constexpr Field ViewExtent{4, 7, 11};
    static constexpr Field FirstSlice{4, 18, 11};

    static constexpr Field MipCount{5, 0, 4};  // of a texture that is read
    static constexpr Field FirstMip{5, 4, 4};
    static constexpr Field TargetMip{5, 0, 4};  // of a render target
    static constexpr Field MipTailStart{5, 8, 4};
    static constexpr u32 NoMipTail = 15;
    static constexpr Field TiledResourceMode{5, 18, 2};
    static constexpr Field OffsetY{5, 21, 3};
    static constexpr Field OffsetX{5, 25, 7};

    struct AuxiliaryMode {
        enum : u32 { None, Compression, Counter, HierarchicalDepth, LosslessCompression = 5 };
    };
    static constexpr Field AuxMode{6, 0, 3};
    static constexpr Field AuxPitch{6, 3, 9};  // in tiles
    static constexpr Field AuxArrayPitch{6, 16, 15};

    static constexpr Field MinLod{7, 0, 12};
    static constexpr Field ChannelSelects{7, 16, 12};  // what red, green, blue and alpha read, 3 bits each

    static constexpr AddressField Address{8}, AuxAddress{10, 12};
    static constexpr std::size_t ClearValue = 12;  // the first of four dwords

    constexpr SurfaceStateDescriptor() : PackedDwords{{0xE31D4000, 0, 0, 0, 0, 0, 0, 0x09770000}} {}
    constexpr explicit SurfaceStateDescriptor(const std::array<u32, 16>& words) : PackedDwords{words} {}

    using PackedDwords::Get, PackedDwords::Put, PackedDwords::Set;
    constexpr GpuFormat Get(FormatField field) const { return GpuFormat{Get(Field{field})}; }
    constexpr void Put(FormatField field, GpuFormat format) { Put(Field{field}, static_cast<u32>(format)); }
    constexpr void Set(FormatField field, GpuFormat format) { Set(Field{field}, static_cast<u32>(format)); }

    constexpr bool IsNull() const { return Get(Type) == SurfaceType::Null; }

    // Joins two partial descriptions; every field must be 0 in one of them. Uses wide registers: writing the
    // result dword by dword would take as long as the rest of a view's creation.
    friend SurfaceStateDescriptor operator|(const SurfaceStateDescriptor& a,
                                            const SurfaceStateDescriptor& b) {
        SurfaceStateDescriptor both;
        JoinRow<0>(a, b, both);
        JoinRow<4>(a, b, both);
        JoinRow<8>(a, b, both);
        JoinRow<12>(a, b, both);
        return both;
    }

  private:
    template <std::size_t First>
    static void JoinRow(const SurfaceStateDescriptor& a, const SurfaceStateDescriptor& b,
                        SurfaceStateDescriptor& both) {
        using Row [[gnu::vector_size(16)]] = u32;
        Row row;
        std::memcpy(&row, &a.dwords[First], sizeof row);
        row |= Row{b.dwords[First], b.dwords[First + 1], b.dwords[First + 2], b.dwords[First + 3]};
        std::memcpy(&both.dwords[First], &row, sizeof row);
    }
};
static_assert(sizeof(SurfaceStateDescriptor) == 64);

// The size of a buffer is spread over the three sizes of a texture. It counts the elements of a typed buffer,
// and the bytes of others.
inline void EncodeBufferSurfaceSize(SurfaceStateDescriptor& buffer, u64 size) {
    const u32 last = size <= 0xFFFFFFFF ? static_cast<u32>(size - 1) : 0xFFFFFFFF;
    buffer.Set(SurfaceStateDescriptor::Width, last & 0x7F);
    buffer.Set(SurfaceStateDescriptor::Height, last >> 7);
    buffer.Set(SurfaceStateDescriptor::Depth, last >> 21);
}
inline u64 DecodeBufferSurfaceSize(const SurfaceStateDescriptor& buffer) {
    using State = SurfaceStateDescriptor;
    return u64{buffer.Get(State::Width) | buffer.Get(State::Height) << 7 | buffer.Get(State::Depth) << 21} +
           1;
}

// An empty partial description, to be filled and joined with others.
inline constexpr SurfaceStateDescriptor NoFields{std::array<u32, 16>{}};

// Null surfaces for 1, 2, 4, 8 and 16 samples. They are stored at the start of each heap of views, and of
// each chunk of a StateHeap.
inline constexpr std::array<SurfaceStateDescriptor, 5> NullSurfaceStates = [] {
    std::array<SurfaceStateDescriptor, 5> states{};
    for (u32 i = 0; i < states.size(); ++i) states[i].Set(SurfaceStateDescriptor::SampleCount, i);
    return states;
}();

}  // namespace BRIVO
