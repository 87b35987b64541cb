#pragma once

#include <deque>

#include "sim/gpu/rectangle_draw.h"
#include "tests/fixture.h"
#include "tests/model_transfers.h"
#include "tests/target_views.h"

namespace sim {

using ddi::Format;
using ddi::ResourceFlags;
using ddi::TextureLayout;

// A texture description that fits into one line of a table.
struct TextureShape {
    Format format;
    u32 width;
    u32 height;
    u16 slices = 1;
    u16 mips = 1;
    u32 layout = TextureLayout::Unknown;
    u32 flags = 0;
    u32 samples = 1;
    ddi::ResourceDimension dimension = ddi::ResourceDimension::Texture2D;

    ddi::ResourceDescription Description() const {
        return {.dimension = dimension,
                .width = width,
                .height = height,
                .depthOrArraySize = slices,
                .mipCount = mips,
                .format = format,
                .sampleCount = samples,
                .layout = layout,
                .flags = flags};
    }
    TextureShape As(ddi::ResourceDimension other) const {
        TextureShape shape = *this;
        shape.dimension = other;
        return shape;
    }
    TextureShape AsVolume() const { return As(ddi::ResourceDimension::Texture3D); }
};

// Resources with models of their contents, and access to the rectangles that were drawn for them.
class ModelTest : public ApplicationTest {
  protected:
    ModelResource& NewBuffer(u64 size) {
        return resources.emplace_back(app->device, DescribeBuffer(size, ResourceFlags::UnorderedAccess),
                                      random);
    }
    ModelResource& NewTexture(const TextureShape& shape, const ddi::ClearValue* clearValue = nullptr) {
        return resources.emplace_back(app->device, shape.Description(), random, clearValue);
    }

    // Expects that each resource has the contents of its model.
    void ExpectModels() {
        for (std::size_t i = 0; i < resources.size(); ++i)
            EXPECT_EQ(resources[i].FirstDifference(), "") << "resource " << i;
    }
    void RunAndCompare(const CommandList& list) {
        Run(list);
        EXPECT_THAT(runtime.TakeProblems(), testing::IsEmpty());
        ExpectModels();
    }

    // Ends all copies into textures. The barrier also resolves what they wrote through lossless compression.
    void EndCopies(const CommandList& list) {
        using State = ddi::ResourceState;
        for (const ModelResource& texture : resources) {
            if (texture.Description().dimension != ddi::ResourceDimension::Buffer)
                Transition(list, texture.resource, State::CopyDestination, State::Common);
        }
    }

    RectangleDraw Piece(std::size_t number) { return {runtime.kernel, runtime.kernel.gpu.draws.at(number)}; }
    // The width, height and element size of the first rectangle of each draw.
    using Sizes = std::vector<std::array<u32, 3>>;
    Sizes PieceSizes() {
        Sizes sizes;
        for (std::size_t i = 0; i < runtime.kernel.gpu.draws.size(); ++i) {
            const DrawnRectangle drawn = Piece(i).Rectangles().at(0);
            sizes.push_back(
                {drawn.right - drawn.left, drawn.bottom - drawn.top, Piece(i).Target().ElementSize()});
        }
        return sizes;
    }

    std::mt19937 random;
    std::deque<ModelResource> resources;
};

}  // namespace sim
