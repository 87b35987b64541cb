#include "tests/frame/random_presents.h"

#include <gmock/gmock.h>

#include "sim/host/frame/objects.h"
#include "sim/slots.h"
#include "tests/target_views.h"

namespace frame_test {

namespace {

using ddi::ResourceState;

constexpr u32 ImagesOfSwapChain = 2;

}  // namespace

RandomPresents::RandomPresents(sim::RandomTransfers& transfers) : transfers_(transfers) {
    const auto description =
        sim::DescribeTexture(frame::PixelFormat, Width, Height, ddi::ResourceFlags::RenderTarget);
    // The last image is used only by Check.
    for (u32 i = 0; i <= ImagesOfSwapChain; ++i)
        images_.emplace_back(device_, description, frame::ScreenMemory);
}

void RandomPresents::Paint(const sim::CommandList& list) {
    if (painted_.size() == ImagesOfSwapChain) return;
    const sim::Resource& image = images_[painted_.size()];
    Texels texels = transfers_.Below(2) == 0 ? Clear(list, image) : Upload(list, image);
    const bool isTakenBack = transfers_.Below(4) == 0;
    if (isTakenBack) sim::Transition(list, image, ResourceState::Common, ResourceState::RenderTarget);
    painted_.push_back({std::move(texels), isTakenBack});
}

// Clears the image to black stairs on white, or white ones on black.
RandomPresents::Texels RandomPresents::Clear(const sim::CommandList& list, const sim::Resource& image) {
    constexpr u64 Colors[] = {0xFF000000, 0xFFFFFFFF};
    const u32 ground = transfers_.Below(2), step = 2 + transfers_.Below(4);
    Texels texels(Width * Height, Colors[ground]);
    std::vector<ddi::Rect> stairs;
    for (u32 y = 0; y < Height; ++y) {
        const u32 right = std::min((y + 1) * step, Width);
        stairs.push_back({0, static_cast<i32>(y), static_cast<i32>(right), static_cast<i32>(y + 1)});
        std::fill_n(&texels[y * Width], right, Colors[1 - ground]);
    }
    const auto gray = [](u32 level) {
        const auto channel = static_cast<f32>(level);
        return std::array<f32, 4>{channel, channel, channel, 1};
    };
    sim::Transition(list, image, ResourceState::Common, ResourceState::RenderTarget);
    sim::ClearTarget(device_, list, {image}, gray(ground));
    sim::ClearTarget(device_, list, {image}, gray(1 - ground), stairs);
    sim::Transition(list, image, ResourceState::RenderTarget, ResourceState::Common);
    return texels;
}

// Copies to the image what a buffer holds at this point of the list.
RandomPresents::Texels RandomPresents::Upload(const sim::CommandList& list, const sim::Resource& image) {
    constexpr u32 RowBytes = Width * sizeof(u32);
    sim::ModelResource& buffer = transfers_.OneOf(transfers_.buffers);
    const ddi::BufferPlacement to{image.Handle()}, from{buffer.Handle(), 512 * transfers_.Below(100)};
    const ddi::Footprint footprint{frame::PixelFormat, Width, Height, 1, RowBytes, RowBytes * Height};
    sim::Transition(list, image, ResourceState::Common, ResourceState::CopyDestination);
    list.Call(slot::CopyTextureRegion, &to, {ddi::CopyKind::Subresource}, 0, 0, 0, &from,
              {ddi::CopyKind::PlacedFootprint, &footprint}, nullptr);
    sim::Transition(list, image, ResourceState::CopyDestination, ResourceState::Common);
    Texels texels;
    for (u32 i = 0; i < Width * Height; ++i)
        texels.push_back(base::Load<u32>(buffer[0].bytes.data(), from.offset + i * sizeof(u32)));
    return texels;
}

void RandomPresents::Present(const sim::CommandList& list, const sim::CommandQueue& queue) {
    for (; presented_ < painted_.size(); ++presented_) {
        if (painted_[presented_].isTakenBack) continue;
        const sim::Resource& image = images_[presented_];
        EXPECT_EQ(frame::RecordPresent(device_, list, queue, image),
                  device_.Call(slot::CheckResourceAllocationHandle, image.Handle()));
    }
}

RandomPresents::Texels RandomPresents::PresentedAlone(const Texels& texels) const {
    const frame::List list(device_);
    sim::WriteTexels(device_, images_.back(), texels);
    list.Transition(images_.back(), ResourceState::CopyDestination, ResourceState::Common);
    const std::size_t dispatchesBefore = device_.GetRuntime().kernel.gpu.dispatches.size();
    list.CloseAndExecute(transfers_.app.queue);
    EXPECT_GT(device_.GetRuntime().kernel.gpu.dispatches.size(), dispatchesBefore) << "the passes are off";
    return sim::ReadTexels(device_, images_.back());
}

void RandomPresents::Check(bool arePassesOn) {
    for (u32 i = 0; i < painted_.size(); ++i) {
        const auto& [texels, isTakenBack] = painted_[i];
        if (isTakenBack) {
            EXPECT_EQ(sim::ReadTexels(device_, images_[i]), texels) << "image " << i << ", taken back";
            const frame::List list(device_);
            list.Transition(images_[i], ResourceState::RenderTarget, ResourceState::Common);
            list.CloseAndExecute(transfers_.app.queue);
        }
        const Texels expected = arePassesOn ? PresentedAlone(texels) : texels;
        EXPECT_EQ(sim::ReadTexels(device_, images_[i]), expected) << "presented image " << i;
    }
    painted_.clear();
    presented_ = 0;
}

}  // namespace frame_test
