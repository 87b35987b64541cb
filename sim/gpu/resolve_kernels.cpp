#include "sim/gpu/resolve_kernels.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace sim {

namespace {

// `ControlledFloats` have a multisample control surface.
enum class Input { Floats, ControlledFloats, Integers, Depth24 };
enum class Operation { Average, Minimum, Maximum };

// A family has sixteen kernel numbers: four widths for each of 2, 4, 8 and 16 samples.
struct Family {
    Input input;
    Operation operation;
};
constexpr u32 FirstKernel = 36;
constexpr Family Families[] = {
    {Input::Floats, Operation::Average},           {Input::Floats, Operation::Minimum},
    {Input::Floats, Operation::Maximum},           {Input::ControlledFloats, Operation::Average},
    {Input::ControlledFloats, Operation::Minimum}, {Input::ControlledFloats, Operation::Maximum},
    {Input::Integers, Operation::Maximum},         {Input::Integers, Operation::Minimum},
    {Input::Depth24, Operation::Average},          {Input::Depth24, Operation::Minimum},
    {Input::Depth24, Operation::Maximum}};

constexpr u32 Unorm24 = 0x0D9, Uint32 = 0x0D7;

bool Suits(Input input, const RectangleDraw& draw, const ElementFormat& source, const ElementFormat& target) {
    const bool isControlled = (draw.SurfaceState(1)[6] & 7) != 0;
    if (input == Input::Depth24) return source.code == Unorm24 && target.code == Uint32;
    if (source.code != target.code || source.IsInteger() != (input == Input::Integers)) return false;
    return input == Input::Integers || isControlled == (input == Input::ControlledFloats);
}

double NumberOf(const ElementFormat& format, u32 channel) {
    if (!format.IsInteger()) return std::bit_cast<f32>(channel);
    if (format.number == ElementFormat::Number::Sint) return static_cast<i32>(channel);
    return channel;
}

u32 ChannelOf(const ElementFormat& format, double number) {
    // Always the same NaN: otherwise the order of the operands would decide which one results.
    if (std::isnan(number)) number = std::numeric_limits<double>::quiet_NaN();
    return format.IsInteger() ? static_cast<u32>(std::llround(number))
                              : std::bit_cast<u32>(static_cast<f32>(number));
}

// `samples` were decoded with `format`.
Channels Combine(Operation operation, const ElementFormat& format, const std::vector<Channels>& samples) {
    Channels pixel;
    for (std::size_t channel = 0; channel < pixel.size(); ++channel) {
        double result = NumberOf(format, samples[0][channel]);
        for (const Channels& sample : std::span(samples).subspan(1)) {
            const double number = NumberOf(format, sample[channel]);
            result = operation == Operation::Average   ? result + number
                     : operation == Operation::Minimum ? std::fmin(result, number)
                                                       : std::fmax(result, number);
        }
        if (operation == Operation::Average) result /= static_cast<double>(samples.size());
        pixel[channel] = ChannelOf(format, result);
    }
    return pixel;
}

}  // namespace

bool IsResolveKernel(u32 kernel) {
    return kernel >= FirstKernel && (kernel - FirstKernel) / 16 < std::size(Families);
}

void RunResolveKernel(u32 kernel, const RectangleDraw& draw, const DrawnRectangle& rectangle) {
    constexpr u32 WidthBits[] = {1, 2, 0, 4};
    const auto [input, operation] = Families[(kernel - FirstKernel) / 16];
    const PixelSurface target = draw.Target(), source = draw.Source();
    const ElementFormat& format = ElementFormat::Of(target.FormatCode());
    if (source.Samples() != 2u << (kernel - FirstKernel) / 4 % 4 || target.Samples() != 1 ||
        (draw.InForce("CmdPixelShader")[6] & 7) != WidthBits[kernel % 4] ||
        !Suits(input, draw, ElementFormat::Of(source.FormatCode()), format))
        throw GpuFault("The resolve kernel " + std::to_string(kernel) + " does not support its surfaces.");
    if (rectangle.SourceRight() > source.Width() || rectangle.SourceBottom() > source.Height() ||
        rectangle.SourceRight() - rectangle.SourceLeft() != rectangle.right - rectangle.left ||
        rectangle.SourceBottom() - rectangle.SourceTop() != rectangle.bottom - rectangle.top)
        throw GpuFault("A resolve stretches its source, or reads outside it.");

    const DrawnRectangle area = rectangle.ClippedTo(target);
    std::vector<Channels> samples(source.Samples());
    for (u32 y = 0; y < area.bottom - area.top; ++y) {
        for (u32 x = 0; x < area.right - area.left; ++x) {
            for (u32 sample = 0; sample < samples.size(); ++sample) {
                ElementBytes element{};
                source.Read(draw.memory.Through(Cache::Textures),
                            {area.SourceLeft() + x, area.SourceTop() + y, 0, sample},
                            std::span(element).first(format.Size()));
                if (input == Input::Depth24) element[3] = 0;
                samples[sample] = format.Decode(element);
            }
            const ElementBytes pixel = format.Encode(Combine(operation, format, samples));
            target.Write(draw.memory.Through(Cache::RenderTargets), {area.left + x, area.top + y},
                         std::span(pixel).first(format.Size()));
        }
    }
}

}  // namespace sim
