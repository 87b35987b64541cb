#include "sim/host/frame/findings.h"

#include <set>
#include <sstream>

#include "sim/gpu/draw_inputs.h"
#include "sim/host/frame/edge_filter.h"
#include "sim/host/frame/renderer.h"
#include "sim/modules/compiler_control.h"

namespace frame {

namespace {

constexpr Model DrawnModels[] = {Ground, Clouds, Trees};

template <class... Pieces>
std::string Text(const Pieces&... pieces) {
    std::ostringstream text;
    (text << ... << pieces);
    return text.str();
}

// Checks only the pixels for which `expected(x, y)` returns a color.
template <class Expected>
Finding CheckPixels(const char* step, const char* what, const Picture& picture, const Expected& expected) {
    u32 all = 0, right = 0;
    for (u32 y = 0; y < picture.height; ++y) {
        for (u32 x = 0; x < picture.width; ++x) {
            const std::optional<u32> color = expected(x, y);
            all += color.has_value();
            right += color == picture.At(x, y);
        }
    }
    return {step, Text(right, " of ", all, " pixels ", what), right == all && all != 0};
}

Finding CheckBackground(const Picture& image, const Picture& uploaded) {
    return CheckPixels("clear, resolve", "have the colors that their samples were cleared to", image,
                       [&](u32 x, u32 y) -> std::optional<u32> {
                           if (uploaded.At(x, y) != Transparent) return std::nullopt;
                           return y < HorizonOf(image.height) ? Sky : Haze;
                       });
}

Finding CheckOverlay(const Picture& image, const Picture& uploaded) {
    return CheckPixels("upload, dispatch",
                       "of the uploaded picture were copied into the image by an indirect dispatch", image,
                       [&](u32 x, u32 y) -> std::optional<u32> {
                           if (uploaded.At(x, y) == Transparent) return std::nullopt;
                           return uploaded.At(x, y);
                       });
}

bool IsDrawOf(const sim::Draw* draw, const Model& model) {
    const auto& kernels = draw->inputs->stages[sim::DrawInputs::Pixel].kernels;
    return draw->vertexCount == model.vertices && draw->instanceCount == model.instances &&
           !kernels.empty() &&
           base::Load<sim::KernelMark>(kernels[0].data()).code == sim::CodeHashOf(model.pixelShader);
}

Finding CheckDraws(const sim::Gpu& gpu) {
    std::vector<const sim::Draw*> draws;
    for (const sim::Draw& draw : gpu.draws) {
        if (draw.inputs != nullptr) draws.push_back(&draw);
    }
    return {"draws", Text(draws.size(), " with two pipeline states, the last from a bundle"),
            std::ranges::equal(draws, DrawnModels, IsDrawOf)};
}

// The simulated GPU counts each triangle as one sample.
Finding CheckQuery(u64 passedSamples) {
    u64 triangles = 0;
    for (const Model& model : DrawnModels) triangles += model.vertices / 3 * model.instances;
    return {"query", Text(passedSamples, " samples passed, for ", triangles, " triangles"),
            passedSamples == triangles};
}

// All values are small integers, so the sums are exact in any order.
Finding CheckConvolution(const std::vector<f32>& edges, const Picture& uploaded) {
    const auto found = std::ranges::count_if(edges, [](f32 edge) { return edge != 0; });
    return {"convolution", Text("a 3 x 3 filter finds an edge at ", found, " pixels"),
            edges == PlainEdges(uploaded)};
}

// The colors of the pixels that the passes may mix into this one.
std::set<u32> ColorsAround(const Picture& picture, u32 x, u32 y) {
    constexpr u32 Reach = 2;  // a pixel for each pass
    std::set<u32> colors;
    for (u32 row = std::max(y, Reach) - Reach; row <= std::min(y + Reach, picture.height - 1); ++row) {
        for (u32 column = std::max(x, Reach) - Reach; column <= std::min(x + Reach, picture.width - 1);
             ++column) {
            colors.insert(picture.At(column, row));
        }
    }
    return colors;
}

}  // namespace

// Where two colors meet, anti-aliasing moves a pixel's color towards the other one, sharpening away from it.
std::vector<Finding> CheckPasses(const Outcome& outcome) {
    const auto redOf = [](u32 pixel) { return static_cast<i32>(pixel & 0xFF); };
    u32 blended = 0, sharpened = 0, elsewhere = 0;
    for (u32 y = 0; y < outcome.before.height; ++y) {
        for (u32 x = 0; x < outcome.before.width; ++x) {
            const u32 before = outcome.before.At(x, y), after = outcome.after.At(x, y);
            std::set<u32> others = ColorsAround(outcome.before, x, y);
            others.erase(before);
            elsewhere += others.empty() && after != before;
            if (others.size() != 1) continue;
            const i32 towards = (redOf(after) - redOf(before)) * (redOf(*others.begin()) - redOf(before));
            blended += towards > 0;
            sharpened += towards < 0;
        }
    }
    return {
        {"anti-aliasing", Text(blended, " pixels at edges are blended with the other side"), blended != 0},
        {"sharpening", Text(sharpened, " pixels at edges have more contrast"), sharpened != 0},
        {"both passes", Text(elsewhere, " pixels away from edges have changed"), elsewhere == 0}};
}

std::vector<Finding> CheckSteps(const Outcome& outcome, const sim::Gpu& gpu) {
    const Picture uploaded = HardEdgedPicture(outcome.before.width, outcome.before.height);
    std::vector<Finding> findings{CheckDraws(gpu), CheckQuery(outcome.passedSamples),
                                  CheckBackground(outcome.before, uploaded),
                                  CheckOverlay(outcome.before, uploaded)};
    if (outcome.edges) findings.push_back(CheckConvolution(*outcome.edges, uploaded));
    findings.push_back(
        {"present", "the runtime gets the back buffer's allocation", outcome.presentsBackBuffer});
    return findings;
}

}  // namespace frame
