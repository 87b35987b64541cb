#include "tests/passes/references.h"

#include <cmath>

namespace passes_test {

Image Sharpened(const Image& image, double strength) {
    const ddi::Format storage = WithoutSrgb(image.format);
    const auto sharpen = [&](i32 x, i32 y) {
        const Color left = image.At(x - 1, y), right = image.At(x + 1, y);
        const Color up = image.At(x, y - 1), down = image.At(x, y + 1);
        Color color = image.At(x, y);
        for (u32 i = 0; i < 3; ++i) {
            const auto [least, most] = std::minmax({left[i], right[i], up[i], down[i], color[i]});
            const double weight =
                least / (most + 1.0 / 256) * (most * most * most - 1) * (0.125 + 0.075 * strength);
            color[i] = (color[i] + weight * (left[i] + right[i] + up[i] + down[i])) / (1 + 4 * weight);
            if (storage != image.format) color[i] = std::pow(color[i], 1 / 2.2);
        }
        return color;
    };
    return Image(storage, image.width, image.height, sharpen).As(image.format);
}

namespace {

struct Point {
    i32 x, y;
    Point operator+(Point other) const { return {x + other.x, y + other.y}; }
    Point operator*(i32 factor) const { return {x * factor, y * factor}; }
};
// The sides of a pixel, as offsets to the neighbors.
constexpr Point Left{-1, 0}, Right{1, 0}, Top{0, -1}, Bottom{0, 1};
constexpr Point Sides[] = {Left, Right, Top, Bottom};

bool IsWideRange(ddi::Format format) {
    return format == ddi::Format::R16G16B16A16_FLOAT;
}

class AntiAliasing {
  public:
    explicit AntiAliasing(const Image& image) : image_(image), result_{image, false, 0} {
        for (u32 i = 0; i < image.texels.size(); ++i) {
            const Color color = image.At(i % image.width, i / image.width);
            lumas_.push_back(0.299 * std::sqrt(color[0]) + 0.587 * std::sqrt(color[1]) +
                             0.114 * std::sqrt(color[2]));
        }
    }

    AntiAliased Run() {
        u32 candidates = 0;
        for (u32 i = 0; i < image_.texels.size(); ++i) {
            const Point p{static_cast<i32>(i % image_.width), static_cast<i32>(i / image_.width)};
            if (Edge(p, Left) + Edge(p, Right) == 0 || Edge(p, Top) + Edge(p, Bottom) == 0) continue;
            const auto isInnerEdge = [&](Point side) {
                return Edge(p, side) && image_.Contains(p.x + side.x, p.y + side.y);
            };
            if (std::ranges::none_of(Sides, isInnerEdge)) continue;
            ++candidates;
            BlendLocally(p);
            BlendLongEdge(p);
        }
        Resolve();
        const std::size_t pixels = image_.texels.size();
        result_.hasOverflowed |=
            candidates > pixels / 4 || quads_.size() > (pixels + 3) / 6 || records_ > pixels / 2;
        return result_;
    }

  private:
    double Step(Point p, Point side) const {
        const auto luma = [&](Point q) {
            return image_.Contains(q.x, q.y) ? lumas_[q.y * image_.width + q.x] : 0;
        };
        return std::abs(luma(p) - luma(p + side));
    }

    // 1 if this side of the pixel is an edge, else 0. The kernels store masks for pairs of pixels, so a pixel
    // just right of the image can have edges, too.
    int Edge(Point p, Point side) const {
        if (!image_.Contains(p.x & ~1, p.y) || !(Step(p, side) > 0)) return 0;
        double beside = 0;
        for (const Point q : {p, p + side})
            beside = std::fmax(beside, std::fmax(Step(q, {side.y, side.x}), Step(q, {-side.y, -side.x})));
        return Step(p, side) - 0.15 * beside > 0.07;
    }

    void BlendLocally(Point p) {
        int own = 0, nearby = 0;
        for (const Point side : Sides) {
            own += Edge(p, side);
            for (const Point other : Sides) nearby += Edge(p + side, other);
            nearby -= Edge(p + side, side * -1);
        }
        const double k = (own == 2 ? 0.0525 : 0.07) * std::clamp(1.15 - 0.125 * nearby, 0.0, 1.0);
        const Color center = image_.At(p.x, p.y);
        Color color = center;
        for (const Point side : Sides) {
            double weight = Edge(p, side);
            for (const Point turn : {Point{side.y, side.x}, Point{-side.y, -side.x}}) {
                if (own == 2)
                    weight += 0.9 * Edge(p, turn) * Edge(p + turn * -1, side) * !Edge(p + side * -1, turn);
            }
            const Color neighbor = image_.At(p.x + side.x, p.y + side.y);
            for (u32 i = 0; i < 3 && weight > 0; ++i) color[i] += k * weight * (neighbor[i] - center[i]);
        }
        Record(p, color, 0.8);
    }

    // An edge that runs along the side `behind` up to a pixel, and along the opposite side after it.
    struct Shape {
        Point forward, behind;
        double score = 0;
    };

    Shape Scored(Point p, Point forward, Point behind) const {
        const Point ahead = behind * -1, back = forward * -1;
        if (!Edge(p, behind) || !Edge(p, forward) || !Edge(p + forward, ahead)) return {forward, behind};
        const int support = Edge(p + forward * 2, ahead) + Edge(p + back, behind) - Edge(p, ahead) -
                            Edge(p + forward, behind);
        const int strays = Edge(p, back) + Edge(p + forward, forward) + Edge(p + forward * 2, behind) +
                           Edge(p + back, ahead);
        return {forward, behind, 2 + support - 0.7 * strays};
    }

    std::pair<int, int> Walk(Point p, const Shape& shape) const {
        int back = 1, forward = 1;
        for (bool goesBack = true, goesOn = true; goesBack || goesOn;) {
            goesBack = goesBack && Edge(p + shape.forward * -back, shape.behind);
            goesOn = goesOn && Edge(p + shape.forward * (forward + 1), shape.behind * -1);
            back += goesBack;
            forward += goesOn;
            if (std::max(back, forward) + 1e-9 >= std::min(1.2 * std::min(back, forward) - 0.2, 86.0)) break;
        }
        return {back, forward};
    }

    void BlendLongEdge(Point p) {
        const auto better = [](const Shape& a, const Shape& b) { return a.score > b.score ? a : b; };
        const Shape shape = better(better(Scored(p, Top, Right), Scored(p, Top, Left)),
                                   better(Scored(p, Right, Bottom), Scored(p, Right, Top)));
        if (shape.score <= 0) return;
        const auto [back, forward] = Walk(p, shape);
        const int c = static_cast<int>(std::nearbyint(std::min(4 - shape.score, 3.0)));
        const int a = back - c, b = forward - c;
        if (a + b < 5) return;

        const double strength = std::clamp(0.11 * (a + b - c), 0.0, 1.0);
        const int first = 1 - static_cast<int>(std::floor((a + 1) / 2.0));
        const int last = static_cast<int>(std::floor((b + 1) / 2.0));
        for (int i = first; i <= last; ++i) {
            const double t =
                (i - first + 0.5 - 0.22 * (a % 2)) / (last - first + 1 - 0.22 * (a % 2) - 0.22 * (b % 2));
            const double weight =
                std::floor(std::clamp(strength * (i > 0 ? 1 - t : t), 0.0, 1.0) * 1023 + 0.5) / 1023;
            const Point q = p + shape.forward * i, across = q + shape.behind * (i > 0 ? -1 : 1);
            Color color = image_.At(q.x, q.y);
            for (u32 k = 0; k < 3; ++k)
                color[k] = std::lerp(color[k], image_.At(across.x, across.y)[k], weight);
            Record(q, color, 1.8);
            ++result_.longEdgeBlends;
        }
    }

    void Record(Point p, const Color& color, double weight) {
        constexpr u32 MaxLinks = 32;
        const bool isWide = IsWideRange(image_.format);
        Color& sum = sums_[{p.x, p.y}];
        for (u32 i = 0; i < 3; ++i) {
            const u32 step = (isWide ? 16 : 8) * (i == 2 ? 2 : 1);
            const u32 half = ToHalf(std::clamp(color[i], 0.0, isWide ? 64512 : 1.99999988));
            sum[i] += weight * FromHalf((half + step / 2) / step * step);
        }
        sum[3] += weight;
        ++records_;
        result_.hasOverflowed |= ++quads_[{p.x / 2, p.y / 2}] > MaxLinks;
    }

    void Resolve() {
        for (const auto& [pixel, sum] : sums_) {
            const auto [x, y] = pixel;
            const double alpha = image_.format == ddi::Format::R10G10B10A2_UNORM ? 0 : image_.At(x, y)[3];
            result_.image.Set(x, y, {sum[0] / sum[3], sum[1] / sum[3], sum[2] / sum[3], alpha});
        }
    }

    const Image& image_;
    AntiAliased result_;
    std::vector<double> lumas_;
    std::map<std::pair<i32, i32>, Color> sums_;  // of a pixel's weighted colors, and of the weights
    std::map<std::pair<i32, i32>, u32> quads_;   // how many records each has
    u32 records_ = 0;
};

}  // namespace

AntiAliased AntiAlias(const Image& image) {
    return AntiAliasing(image).Run();
}

// The step of blue, which keeps the fewest bits of its mantissa.
double PackedStepOf(ddi::Format format) {
    return IsWideRange(format) ? 1.0 / 32 : 1.0 / 64;
}

}  // namespace passes_test
