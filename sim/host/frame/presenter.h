#pragma once

#include "ddi/copies.h"
#include "sim/host/frame/edge_filter.h"
#include "sim/host/frame/frame.h"

namespace frame {

// The second half of the frame: lays a picture over the scene of another device, and presents the result.
class Presenter {
  public:
    Presenter(const sim::Device& device, const sim::Resource& scene, Picture picture);
    ~Presenter() { WaitForGpu(device_); }

    // Returns when the GPU is done.
    Outcome Present() const;

  private:
    using GroupCounts = std::array<u32, 3>;

    void CreateViews() const;
    void UploadPicture() const;
    void CopyScene() const;
    void OverlayPicture() const;
    void ReadBack(const List& list, u32 state, const MappedBuffer& buffer) const;
    Picture PictureIn(const MappedBuffer& buffer) const;

    const sim::Device& device_;
    const Picture picture_;
    const ddi::Footprint footprint_;
    const Checked<sim::CommandQueue> queue_{device_};
    const Checked<sim::Resource> scene_, texture_, backBuffer_;
    const MappedBuffer upload_{device_, footprint_.slicePitch};
    const MappedBuffer before_{device_, footprint_.slicePitch}, after_{device_, footprint_.slicePitch};
    const MappedBuffer groupCounts_{device_, sizeof(GroupCounts)};
    const ShaderViews views_;
    const Checked<sim::RootSignature> signature_;
    const Checked<sim::Shader> overlayShader_;
    const Checked<sim::PipelineState> overlay_{device_, signature_, overlayShader_};
    const Checked<sim::CommandSignature> oneDispatch_;
    std::optional<EdgeFilter> edgeFilter_;
    const List list_{device_}, presentList_{device_};
};

}  // namespace frame
