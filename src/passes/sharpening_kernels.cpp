#include "passes/sharpening_kernels.h"

#include "tokens/shader.h"

namespace BRIVO::AuxPassB {

namespace {

using namespace tokens;

constexpr Texture2D<Float4> Image{0}, Intermediate{1};
constexpr RWTexture2D<Float4> ImageToWrite{0}, IntermediateToWrite{1};
constexpr ConstantBuffer Strength{0, 1};

Int2 PixelOfThread() {
    NumThreads(GroupSide, GroupSide, 1);
    return Int2(DispatchThreadId().Xy());
}

// A cross filter that sharpens less where the contrast is already high or the pixel is bright.
Float3 Sharpened(const Int2& pixel, const Float3& center) {
    const auto neighbor = [&](i32 x, i32 y) { return Image.Load(pixel + Int2(x, y)).Xyz(); };
    const Float3 left = neighbor(-1, 0), right = neighbor(1, 0), up = neighbor(0, -1), down = neighbor(0, 1);
    const Float3 darkest = Min(Min(Min(left, right), Min(up, down)), center);
    const Float3 brightest = Max(Max(Max(left, right), Max(up, down)), center);

    const Float gain = 0.125f + 0.075f * Strength.Get<Float>(0);
    const Float3 weight = darkest / (brightest + 1.0f / 256) * (brightest * brightest * brightest - 1) * gain;
    return (center + weight * (left + right + up + down)) / (1 + 4 * weight);
}

template <bool EncodesGamma>
void Sharpen() {
    constexpr f32 Gamma = 2.2f;
    const Int2 pixel = PixelOfThread();
    const Float4 center = Image.Load(pixel);
    const Float3 color = Sharpened(pixel, center.Xyz());
    IntermediateToWrite.Store(pixel, Float4(EncodesGamma ? Pow(color, 1 / Gamma) : color, center.W()));
}

void CopyBack() {
    const Int2 pixel = PixelOfThread();
    ImageToWrite.Store(pixel, Intermediate.Load(pixel));
}

}  // namespace

std::span<const u32> CodeOf(Kernel kernel) {
    using tokens::CodeOf;
    constexpr std::span<const u32> (*Kernels[KernelCount])() = {CodeOf<Sharpen<false>>, CodeOf<CopyBack>,
                                                                CodeOf<Sharpen<true>>};
    return Kernels[static_cast<u32>(kernel)]();
}

}  // namespace BRIVO::AuxPassB
