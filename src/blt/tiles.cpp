#include "blt/tiles.h"

#include "blt/copy_piece.h"
#include "blt/copy_placement.h"
#include "resources/resource_layouts.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

// Rounds the size of a mip up to whole tiles, as a tile is copied whole even if it reaches over the edge.
// Planes and mips without tiles of their own keep their size.
CopySurface InWholeTiles(CopySurface texture, const StandardTileShape& shape) {
    const State& state = texture.state;
    const bool ownsTiles =
        state.Get(State::TiledResourceMode) != 0 && texture.mip < state.Get(State::MipTailStart) &&
        state.Get(State::Type) != State::SurfaceType::Texture1D && texture.layoutPlane == 0;
    if (!ownsTiles) return texture;
    texture.width = base::AlignUp(texture.width, shape.width);
    texture.height = base::AlignUp(texture.height, shape.height);
    texture.depth = base::AlignUp(texture.depth, shape.depth);
    if (texture.isTiledVolume) texture.state.Set(State::Depth, texture.depth - 1);
    return texture;
}

u32 SelectTileKernel(const CopySurface& texture, bool isDestination) {
    if (texture.Samples() > 1)
        return isDestination ? BuiltinKernel::CopySamplesFromBuffer : BuiltinKernel::CopySamplesToBuffer;
    return texture.isTiledVolume && !isDestination ? BuiltinKernel::CopyFromVolume : BuiltinKernel::Copy;
}

// Copies tile number `index` of the region, in one piece for each depth slice.
void DrawTile(const CopyTilesKernelParams& copy, const CopySurface& texture, u32 index,
              KernelDispatchPackage& package) {
    const StandardTileShape& shape = copy.shape;
    const CopyElement element = CopyElement::Raw(texture.elementSize);
    const u32 left = (copy.region.column + index) * shape.width, top = copy.region.row * shape.height,
              front = copy.region.layer * shape.depth;
    const u32 width = std::min(shape.width, texture.width - left),
              height = std::min(shape.height, texture.height - top);

    const Area inBuffer{0, 0, width * texture.Samples(), height};
    // The application's rows are packed, whatever pitch the layout has.
    const u32 pitch =
        BlocksUpTo(static_cast<u32>(copy.footprint.width), texture.blockWidth) * texture.elementSize;
    const u32 cacheControl = CacheControlOf(copy.buffer.Layout());
    u64 address = copy.buffer.GpuAddress() + copy.offset + u64{index} * ddi::TileBytes;
    for (u32 z = front; z < std::min(front + shape.depth, texture.depth); ++z) {
        const PlacedSurface tile = PlaceByOffset(texture, copy.roleOfTexture, element, z);
        const Area inTile{tile.x + left, tile.y + top, tile.x + left + width, tile.y + top + height};
        const State rows = DescribeRows(address, element.format, inBuffer.right, height, pitch, cacheControl);
        if (copy.roleOfTexture == CopyRole::Destination) {
            DrawCopyPiece(package, tile.state, rows, inTile, inBuffer, 0.0f);
        } else {
            DrawCopyPiece(package, rows, tile.state, inBuffer, inTile, static_cast<f32>(tile.slice));
        }
        address += pitch * shape.height;
    }
}

}  // namespace

std::optional<StandardTileShape> ComputeStandardTileShape(const CopySurface& texture) {
    // For elements of 1, 2, 4, 8 and 16 bytes
    constexpr StandardTileShape Flat[] = {
        {256, 256, 1}, {256, 128, 1}, {128, 128, 1}, {128, 64, 1}, {64, 64, 1}};
    constexpr StandardTileShape Deep[] = {
        {64, 32, 32}, {32, 32, 32}, {32, 32, 16}, {32, 16, 16}, {16, 16, 16}};
    constexpr u32 Widest = 16;
    if (!std::has_single_bit(texture.elementSize)) return std::nullopt;
    const auto size = std::countr_zero(texture.elementSize);
    switch (texture.resource->Shape().dimension) {
        case ddi::ResourceDimension::Texture2D:
            break;
        case ddi::ResourceDimension::Texture3D:
            return Deep[size];
        default:
            return StandardTileShape{ddi::TileBytes / texture.elementSize, 1, 1};
    }
    // Each doubling of the samples halves the width or the height, in turn.
    const u32 halvings = texture.state.Get(State::SampleCount);
    if (halvings != 0 && texture.elementSize == Widest) return std::nullopt;
    return StandardTileShape{Flat[size].width >> (halvings + 1) / 2, Flat[size].height >> halvings / 2, 1};
}

siblings::OwnedLayout BuildFootprintLayout(const CopySurface& tiled, const StandardTileShape& shape) {
    const LayoutRequest request =
        tiled.IsTexture() ? RequestLinearImage(tiled.format, shape.width * tiled.Samples() * tiled.blockWidth,
                                               shape.height * tiled.blockHeight)
                          : RequestLinearBytes(tiled.layout->width, tiled.layout->height);
    ResourceLayouts layouts = LayOut(*tiled.layout->client, request);
    if (!layouts.main) throw Exception(E_OUTOFMEMORY);
    return std::move(layouts.main);
}

void BuildCopyTilesKernelArgs(const CopyTilesKernelParams& copy, KernelDispatchPackage& package) {
    const CopySurface texture = InWholeTiles(copy.texture, copy.shape);
    const bool isDestination = copy.roleOfTexture == CopyRole::Destination;
    BeginTileCopy(package,
                  {SelectTileKernel(texture, isDestination), static_cast<u32>(texture.layout->width),
                   texture.layout->height, isDestination ? texture.state.Get(State::SampleCount) : 0});
    for (u32 index = 0; index < copy.region.tileCount; ++index) DrawTile(copy, texture, index, package);
    package.End();
}

}  // namespace BRIVO
