#include "passes/anti_aliasing/working_data.h"

// One thread for each candidate. It blends the candidate's pixel with its neighbors. If the pixel is the step
// of a long edge, the pixels along that edge are blended too. Only a few threads have such an edge, so the
// group shares that work as jobs.

namespace BRIVO::AuxPassA {

namespace {

constexpr u32 MaxJobs = 768;
constexpr GroupShared<Uint> JobCounter{0, 1};
constexpr GroupShared<Uint2> Jobs{1, MaxJobs};  // the candidate, and the fields of `Job` in one word

struct Job {
    static constexpr BitField Weight{0, 10}, Sign{10, 10}, Step{20, 10}, IsFirstShape{30, 1},
        IsHorizontal{31, 1};
    static constexpr i32 Bias = 256;  // added to the sign and the step, which can be negative
};

// --- Edges ---

Uint MaskOf(const Int2& pixel) {
    return EdgeMasks.Load(Int2(pixel.X() >> 1, pixel.Y())) >> Uint(pixel.X() & 1) * EdgeMaskBits;
}

// The sides of a pixel: 1 for an edge, else 0.
struct Edges {
    explicit Edges(const Int2& pixel) : Edges(MaskOf(pixel)) {}
    explicit Edges(const Uint& mask)
        : right((mask & Side::Right) != 0),
          bottom((mask & Side::Bottom) != 0),
          left((mask & Side::Left) != 0),
          top((mask & Side::Top) != 0) {}

    Float Count() const { return right + bottom + left + top; }

    Float right, bottom, left, top;
};

struct Neighborhood {
    explicit Neighborhood(const Int2& pixel)
        : own(pixel),
          left(pixel + Int2(-1, 0)),
          right(pixel + Int2(1, 0)),
          up(pixel + Int2(0, -1)),
          down(pixel + Int2(0, 1)) {}

    Edges own, left, right, up, down;
};

// --- Records ---

// Adds a new color for a pixel to the records of its quad. If there is no free record, drops the color before
// anything links to it.
void Record(const ColorPacking& packing, const Int2& pixel, const Float3& color, bool isOfLongEdge) {
    const Uint index = Arguments.InterlockedAdd(ArgumentBuffer::RecordCounter, 1);
    If(index < Records.Count() && index <= Link::Record.Max(), [&] {
        const Int2 quad = pixel >> 1;
        const Uint inQuad((pixel.X() & 1) + 2 * (pixel.Y() & 1));
        const Uint link =
            Link::PixelInQuad.Holding(inQuad) | Link::IsOfLongEdge.Holding(u32{isOfLongEdge}) | index;
        const Uint previous = Heads.InterlockedExchange(quad, link);
        Records.Store(index, Uint2(previous, packing.Pack(color)));
        If(previous == Link::None, [&] {
            Quads.Store(Arguments.InterlockedAdd(ArgumentBuffer::QuadCounter, 1), QuadPosition.Pack(quad));
        });
    });
}

// --- The candidate itself ---

// How much each neighbor counts: right, below, left, above. The corner of a diagonal line takes more from the
// side where the line goes on.
Float4 SideWeights(const Neighborhood& around, const Bool& isPlainCorner) {
    constexpr f32 DiagonalWeight = 0.9f;
    const auto& [own, left, right, up, down] = around;
    const Float4 diagonal{
        own.bottom * up.right * (1 - left.bottom) + own.top * down.right * (1 - left.top),
        own.right * left.bottom * (1 - up.right) + own.left * right.bottom * (1 - up.left),
        own.bottom * up.left * (1 - right.bottom) + own.top * down.left * (1 - right.top),
        own.left * right.top * (1 - down.left) + own.right * left.top * (1 - down.right),
    };
    return Float4(own.right, own.bottom, own.left, own.top) +
           diagonal * (Float(isPlainCorner) * DiagonalWeight);
}

// Fine detail, where the neighbors have many edges of their own, is blurred less.
Float Blurring(const Neighborhood& around, const Bool& isPlainCorner) {
    const auto& [own, left, right, up, down] = around;
    const Float nearby = left.Count() - left.right + right.Count() - right.left + up.Count() - up.bottom +
                         down.Count() - down.top;
    return Select(isPlainCorner, Float(0.0525f), Float(0.07f)) * Saturate(1.15f - 0.125f * nearby);
}

Float3 BlendLocally(const Int2& pixel, const Neighborhood& around) {
    constexpr i32 Neighbors[4][2] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
    const Bool isPlainCorner = around.own.Count() == 2;
    const Float4 weights = SideWeights(around, isPlainCorner) * Blurring(around, isPlainCorner);
    Variable<Float3> color(Image.Load(pixel).Xyz() *
                           (1 - (weights.X() + weights.Y() + weights.Z() + weights.W())));
    for (u32 i = 0; i < 4; ++i) {
        If(weights[i] > 0,
           [&] { color += Image.Load(pixel + Int2(Neighbors[i][0], Neighbors[i][1])).Xyz() * weights[i]; });
    }
    return color;
}

// --- Long edges ---

// How a long edge steps to the next row or column at the candidate C. The first horizontal shape:
//
//               _______    after the step, the edge runs above the pixels,
//     _______C_|           before it, below them
//
// The first vertical shape goes upwards, on the right of the pixels and then on their left. The second shapes
// are the mirror images.
struct Shape {
    Bool isHorizontal;
    Bool isFirst;

    Int2 Forward() const { return {Int(isHorizontal), Int(isHorizontal) - 1}; }
    // The direction from a pixel before the step to its neighbor across the edge.
    Int2 Across() const {
        return Int2(Int(!isHorizontal), Int(isHorizontal)) * Select(isFirst, Int(1), Int(-1));
    }
    Uint SideBefore() const { return SideOf(isFirst); }
    Uint SideAfter() const { return SideOf(!isFirst); }

  private:
    Uint SideOf(const Bool& isBottomOrRight) const {
        return Select(isHorizontal, Select(isBottomOrRight, Uint(Side::Bottom), Uint(Side::Top)),
                      Select(isBottomOrRight, Uint(Side::Right), Uint(Side::Left)));
    }
};

struct ScoredShape {
    Shape shape;
    Float score;  // 4 for a clean step, 0 or less for none
};

ScoredShape FindShape(const Int2& pixel, const Neighborhood& around) {
    const auto& [own, left, right, up, down] = around;
    const Edges farRight(pixel + Int2(2, 0)), farUp(pixel + Int2(0, -2));
    const auto score = [](const Float& isThere, const Float& goesOn, const Float& strays) {
        return isThere * (2 + goesOn - 0.7f * strays);
    };
    const Float horizontal1 =
        score(own.bottom * own.right * right.top, farRight.top + left.bottom - own.top - right.bottom,
              own.left + right.right + farRight.bottom + left.top);
    const Float horizontal2 =
        score(own.top * own.right * right.bottom, farRight.bottom + left.top - own.bottom - right.top,
              own.left + right.right + farRight.top + left.bottom);
    const Float vertical1 =
        score(own.top * own.right * up.left, farUp.left + down.right - own.left - up.right,
              own.bottom + up.top + farUp.right + down.left);
    const Float vertical2 =
        score(own.top * own.left * up.right, farUp.right + down.left - own.right - up.left,
              own.bottom + up.top + farUp.left + down.right);
    const Float horizontal = Max(horizontal1, horizontal2), vertical = Max(vertical1, vertical2);
    const Bool isHorizontal = horizontal >= vertical;
    return {{isHorizontal, Select(isHorizontal, horizontal1 > horizontal2, vertical1 > vertical2)},
            Max(horizontal, vertical)};
}

// Measures how far the edge runs before and after the step. Stops when one side is about a fifth longer than
// the other: beyond that, the edge is no straight line.
Int2 MeasureEdge(const Int2& pixel, const Shape& shape) {
    constexpr i32 Longest = 86;
    const Int2 forward = shape.Forward();
    const Uint sideBefore = shape.SideBefore(), sideAfter = shape.SideAfter();
    Variable<Int> before(1), after(1);
    Loop([&] {
        // A side that has stopped looks at the same pixel again.
        const Bool goesBack = (MaskOf(pixel - forward * before) & sideBefore) != 0;
        const Bool goesOn = (MaskOf(pixel + forward * (after + 1)) & sideAfter) != 0;
        before += Int(goesBack);
        after += Int(goesOn);
        const Int longer = Max(before, after), shorter = Min(before, after);
        BreakIf(!(goesBack || goesOn) || 5 * longer >= 6 * shorter - 1 || longer >= Longest);
    });
    return {before, after};
}

void DoJob(const ColorPacking& packing, const Uint2& job) {
    const Uint word = job.Y();
    const Shape shape{Job::IsHorizontal.Of(word) != 0, Job::IsFirstShape.Of(word) != 0};
    const Int2 pixel =
        CandidatePixel.Unpack(job.X()) + shape.Forward() * (Int(Job::Step.Of(word)) - Job::Bias);
    const Int2 across = pixel + shape.Across() * (Int(Job::Sign.Of(word)) - Job::Bias);
    const Float weight = Float(Job::Weight.Of(word)) / Job::Weight.Max();
    Record(packing, pixel, Lerp(Image.Load(pixel).Xyz(), Image.Load(across).Xyz(), weight), true);
}

// Stores the job at its place in the queue. If the queue is full, does it at once.
void QueueJob(const ColorPacking& packing, const Uint& place, const Uint2& job) {
    If(place < MaxJobs, [&] { Jobs.Store(place, job); }, [&] { DoJob(packing, job); });
}

// The half of each side that is nearer to the step is blended, most at the step itself.
void BlendAlongEdge(const ColorPacking& packing, const Uint& candidate, const Shape& shape,
                    const Int2& lengths, const Float& strength) {
    const Int first = 1 - ((lengths.X() + 1) >> 1), last = (lengths.Y() + 1) >> 1;
    const Int count = last - first + 1;
    const Floats<2> oddEnds = 0.22f * Floats<2>(lengths & 1);
    const Float span = Float(count) - oddEnds.X() - oddEnds.Y();
    const Uint ofShape =
        Job::IsHorizontal.Holding(Uint(shape.isHorizontal)) | Job::IsFirstShape.Holding(Uint(shape.isFirst));
    const Uint firstPlace = JobCounter.InterlockedAdd(0, Uint(count));
    For(0, Uint(count), 1, [&](const Uint& i) {
        const Int step = first + Int(i);
        const Bool isAfterStep = step > 0;
        const Float coverage = (Float(i) + 0.5f - oddEnds.X()) / span;
        const Float weight = Saturate(strength * Select(isAfterStep, 1 - coverage, coverage));
        const Uint word = ofShape | Job::Step.Holding(Uint(step + Job::Bias)) |
                          Job::Sign.Holding(Select(isAfterStep, Uint(Job::Bias - 1), Uint(Job::Bias + 1))) |
                          Uint(weight * Job::Weight.Max() + 0.5f);
        QueueJob(packing, firstPlace + i, Uint2(candidate, word));
    });
}

void BlendCandidate(const ColorPacking& packing, const Uint& candidate) {
    constexpr i32 ShortestLongEdge = 5;
    const Int2 pixel = CandidatePixel.Unpack(candidate);
    const Neighborhood around(pixel);
    Record(packing, pixel, BlendLocally(pixel, around), false);

    const ScoredShape found = FindShape(pixel, around);
    If(found.score > 0, [&] {
        const Int doubt(Round(Min(4 - found.score, 3)));  // an unclean step counts as a shorter edge
        const Int2 lengths = MeasureEdge(pixel, found.shape) - doubt;
        const Int length = lengths.X() + lengths.Y();
        If(length >= ShortestLongEdge, [&] {
            BlendAlongEdge(packing, candidate, found.shape, lengths, Saturate(0.11f * Float(length - doubt)));
        });
    });
}

void Blend(const ColorPacking& packing) {
    NumThreads(CandidatesOfGroup, 1, 1);
    const Uint item = DispatchThreadId().X(), thread = GroupThreadId().X();
    If(thread == 0, [] { JobCounter.Store(0, 0); });
    GroupBarrier();
    If(item < Arguments.Load(ArgumentBuffer::ItemCount),
       [&] { BlendCandidate(packing, Candidates.Load(item)); });
    GroupBarrier();
    For(thread, Min(JobCounter.Load(0), MaxJobs), CandidatesOfGroup,
        [&](const Uint& place) { DoJob(packing, Jobs.Load(place)); });
}

}  // namespace

void BlendLowRange() {
    Blend(LowRange);
}

void BlendWideRange() {
    Blend(WideRange);
}

}  // namespace BRIVO::AuxPassA
