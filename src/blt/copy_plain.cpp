#include "blt/copy_plain.h"

namespace BRIVO {

[[gnu::flatten]] void BuildPlainUpload(const PlainUpload& upload, KernelDispatchPackage& package) {
    using State = SurfaceStateDescriptor;
    const auto& [texture, subresource, x, y, buffer, offset, footprint] = upload;
    const ResourceShape& shape = texture.Shape();
    const GpuFormat format = RawFormat::OfSize(SurfaceFormatOf(shape.format).BytesPerElement());
    const u32 textureCache = CacheControlOf(texture.Layout()), bufferCache = CacheControlOf(buffer.Layout());
    BeginCopy(package, {BuiltinKernel::Copy, static_cast<u32>(shape.width), shape.height});

    State target = texture.ViewState();
    target.Put(State::Type, State::SurfaceType::Texture2D);
    target.Put(State::Format, format);
    target.Put(State::IsArray, shape.depthOrArraySize > 1);
    target.Set(State::CacheControl, textureCache);
    target.Put(State::Depth, shape.depthOrArraySize - 1u);
    target.Put(State::ChannelSelects, BltSurfaceStateTemplate.Get(State::ChannelSelects));
    SelectTarget(target, subresource % shape.mipCount, subresource / shape.mipCount);

    const u32 width = footprint.width, height = footprint.height;
    DrawCopyPiece(
        package, target,
        DescribeRows(buffer.GpuAddress() + offset, format, width, height, footprint.rowPitch, bufferCache),
        Area{x, y, x + width, y + height}, Area{0, 0, width, height}, 0.0f);
    package.End();
}

}  // namespace BRIVO
