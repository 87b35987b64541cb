#include "sim/host/frame/overlay_shader.h"

#include "tokens/shader.h"

namespace frame {

namespace {

void Overlay() {
    using namespace tokens;
    constexpr Texture2D<Float4> Source{0};
    constexpr RWTexture2D<Float4> Destination{0};

    NumThreads(OverlayGroupSide, OverlayGroupSide, 1);
    const Int2 pixel(DispatchThreadId().Xy());
    const Float4 color = Source.Load(pixel);
    If(color.W() > 0, [&] { Destination.Store(pixel, color); });
}

}  // namespace

std::span<const u32> OverlayShader() {
    return tokens::CodeOf<Overlay>();
}

}  // namespace frame
