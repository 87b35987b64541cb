#include <map>

#include "passes/anti_aliasing/working_data.h"

// One thread for each quad. The threads at the border of a group only measure luma steps for their neighbors.

namespace BRIVO::AuxPassA {

namespace {

constexpr i32 InnerSide = DetectedSide / 2, GroupSide = InnerSide + 2, GroupThreads = GroupSide * GroupSide;

// A side is an edge when the step of luma across it, less a share of the steps beside it, is large enough.
constexpr f32 MinStep = 0.07f, ContrastShare = 0.15f;

// For each thread, the steps of luma between the four pixels of its quad and their neighbors on the right,
// and those below.
constexpr GroupShared<Float4> StepsRight{0, GroupThreads}, StepsDown{1, GroupThreads};

// The offset of a pixel from the upper left one of the thread's quad, or of a quad from the thread's own.
using Offset = std::pair<i32, i32>;

void MeasureSteps(const Int2& corner, const Uint& thread) {
    std::map<Offset, Float> lumas;
    const auto luma = [&](i32 x, i32 y) -> const Float& {
        if (!lumas.contains({x, y})) {
            const Float3 color = Image.Load(corner + Int2(x, y)).Xyz();
            lumas.emplace(Offset{x, y}, Dot(Sqrt(color), Float3(0.299f, 0.587f, 0.114f)));
        }
        return lumas.at({x, y});
    };
    const auto quad = [&](i32 x, i32 y) {
        return Float4{luma(x, y), luma(x + 1, y), luma(x, y + 1), luma(x + 1, y + 1)};
    };
    const Float4 own = quad(0, 0);
    StepsRight.Store(thread, Abs(own - quad(1, 0)));
    StepsDown.Store(thread, Abs(own - quad(0, 1)));
}

// The steps of luma in one direction, right or down, from the pixels in and around the thread's quad.
class Steps {
  public:
    Steps(const GroupShared<Float4>& memory, const Int& thread, std::initializer_list<Offset> quads) {
        for (const auto& [x, y] : quads)
            quads_.emplace(Offset{x, y}, memory.Load(Uint(thread + (y * GroupSide + x))));
    }

    Float At(i32 x, i32 y) const {
        return quads_.at({x >> 1, y >> 1})[static_cast<u32>((x & 1) + 2 * (y & 1))];
    }
    // The largest step from any of the 2 x 2 pixels whose upper left one is (x, y).
    Float MaxFrom(i32 x, i32 y) const {
        return Max(Max(At(x, y), At(x + 1, y)), Max(At(x, y + 1), At(x + 1, y + 1)));
    }

  private:
    std::map<Offset, Float4> quads_;
};

Bool HasAnyStep(const Steps& right, const Steps& down) {
    const Float outer = Max(Max(right.At(-1, 0), right.At(-1, 1)), Max(down.At(0, -1), down.At(1, -1)));
    return Max(outer, Max(right.MaxFrom(0, 0), down.MaxFrom(0, 0))) > 0;
}

Uint SideIf(const Bool& condition, u32 side) {
    return Select(condition, Uint(side), Uint(0));
}

// The edge masks of the quad's pixels, row by row.
Uint4 FindEdges(const Steps& right, const Steps& down) {
    const auto isEdge = [](const Float& step, const Float& beside) {
        return step - ContrastShare * beside > MinStep;
    };
    std::map<Offset, Bool> toRight, below;
    for (i32 along = 0; along <= 1; ++along) {
        for (i32 across = -1; across <= 1; ++across) {
            toRight.emplace(Offset{across, along},
                            isEdge(right.At(across, along), down.MaxFrom(across, along - 1)));
            below.emplace(Offset{along, across},
                          isEdge(down.At(along, across), right.MaxFrom(along - 1, across)));
        }
    }
    const auto mask = [&](i32 x, i32 y) {
        return SideIf(toRight.at({x, y}), Side::Right) | SideIf(below.at({x, y}), Side::Bottom) |
               SideIf(toRight.at({x - 1, y}), Side::Left) | SideIf(below.at({x, y - 1}), Side::Top);
    };
    return {mask(0, 0), mask(1, 0), mask(0, 1), mask(1, 1)};
}

// The sides of a pixel that have a neighbor in the image.
Uint InnerSides(const Int2& pixel) {
    const Int2 last = Image.Size() - 1;
    return SideIf(pixel.X() < last.X(), Side::Right) | SideIf(pixel.Y() < last.Y(), Side::Bottom) |
           SideIf(pixel.X() > 0, Side::Left) | SideIf(pixel.Y() > 0, Side::Top);
}

// Lists a pixel as a candidate if it has a vertical and a horizontal edge. At least one edge must lie inside
// the image: otherwise the black outside would darken its four corners.
void ListIfCorner(const Int2& pixel, const Uint& mask) {
    If((mask & (Side::Left | Side::Right)) != 0 && (mask & (Side::Top | Side::Bottom)) != 0, [&] {
        If((mask & InnerSides(pixel)) != 0, [&] {
            const Uint place = Arguments.InterlockedAdd(ArgumentBuffer::CandidateCounter, 1);
            Candidates.Store(place, CandidatePixel.Pack(pixel));
        });
    });
}

}  // namespace

void DetectEdges() {
    NumThreads(GroupSide, GroupSide, 1);
    const Int2 inGroup(GroupThreadId().Xy());
    const Int thread = inGroup.Y() * GroupSide + inGroup.X();
    const Int2 quad = Int2(GroupId().Xy()) * InnerSide + inGroup - 1;
    const Int2 corner = quad * 2;
    MeasureSteps(corner, Uint(thread));
    GroupBarrier();
    ReturnIf(Min(inGroup.X(), inGroup.Y()) == 0 || Max(inGroup.X(), inGroup.Y()) == GroupSide - 1);

    const Steps right(StepsRight, thread, {{-1, -1}, {0, -1}, {-1, 0}, {0, 0}, {-1, 1}, {0, 1}});
    const Steps down(StepsDown, thread, {{-1, -1}, {0, -1}, {1, -1}, {-1, 0}, {0, 0}, {1, 0}});
    Variable<Uint4> masks(0);
    If(HasAnyStep(right, down), [&] {
        Heads.Store(quad, Link::None);
        masks = FindEdges(right, down);
        for (u32 i = 0; i < 4; ++i) ListIfCorner(corner + Int2(i % 2, i / 2), masks[i]);
    });
    EdgeMasks.Store(Int2(quad.X(), corner.Y()), masks.X() | masks.Y() << EdgeMaskBits);
    EdgeMasks.Store(Int2(quad.X(), corner.Y() + 1), masks.Z() | masks.W() << EdgeMaskBits);
}

}  // namespace BRIVO::AuxPassA
