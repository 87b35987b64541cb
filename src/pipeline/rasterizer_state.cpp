#include "pipeline/fixed_states.h"

namespace BRIVO {

namespace {

u32 ForcedSamples(u32 count) {
    if (count == 0 || count > 16) return 0;
    return 1 + (std::has_single_bit(count) ? std::countr_zero(count) : 0);
}

CmdRaster EncodeRasterizerState(const ddi::RasterizerDescription& description) {
    constexpr u32 Wireframe = 1, InAllFillModes = 7;
    const u32 fillMode = description.fillMode == ddi::FillMode::Wireframe ? Wireframe : 0;
    const bool culls =
        description.cullMode == ddi::CullMode::Front || description.cullMode == ddi::CullMode::Back;
    CmdRaster raster;
    raster.Set(CmdRaster::FollowsDirect3D, true);
    raster.Set(CmdRaster::FrontFillMode, fillMode);
    raster.Set(CmdRaster::BackFillMode, fillMode);
    raster.Set(CmdRaster::FrontIsCounterClockwise, description.frontCounterClockwise != 0);
    raster.Set(CmdRaster::CullMode,
               culls ? description.cullMode : ddi::CullMode::None);  // the GPU uses the same numbers
    raster.Set(CmdRaster::Scissors, description.scissor);
    raster.Set(CmdRaster::Multisamples, description.multisample);
    raster.Set(CmdRaster::AntialiasesLines, description.antialiasedLines);
    raster.Set(CmdRaster::ClipsNear, description.depthClip);
    raster.Set(CmdRaster::ClipsFar, description.depthClip);
    raster.Set(CmdRaster::IsConservative, description.conservative);
    raster.Set(CmdRaster::ForcedSamples, ForcedSamples(description.forcedSampleCount));
    raster.Set(CmdRaster::DepthBiasModes, InAllFillModes);
    raster.Set(CmdRaster::DepthBias, std::bit_cast<u32>(static_cast<f32>(description.depthBias)));
    raster.Set(CmdRaster::SlopeScaledDepthBias, std::bit_cast<u32>(description.slopeScaledDepthBias));
    raster.Set(CmdRaster::DepthBiasClamp, std::bit_cast<u32>(description.depthBiasClamp));
    return raster;
}

// A width of 0 gives the thinnest lines that the GPU can draw.
u32 LineWidth(const ddi::RasterizerDescription& description) {
    constexpr u32 Quadrilateral = 179, Antialiased = 512;  // 1.4 and 4 pixels
    if (description.multisample != 0) return Quadrilateral;
    return description.antialiasedLines != 0 ? Antialiased : 0;
}

}  // namespace

RasterizerState::RasterizerState(const Description& given)
    : description(given), rasterCommand(EncodeRasterizerState(given)) {
    for (const auto field :
         {CmdClip::CountsPrimitives, CmdClip::TestsGuardBand, CmdClip::TestsViewport, CmdClip::IsOn})
        clipCommand.Put(field, true);
    setupCommand.Put(CmdTriangleSetup::TransformsToViewport, true);
    setupCommand.Put(CmdTriangleSetup::CountsPrimitives, true);
    setupCommand.Put(CmdTriangleSetup::LineWidth, LineWidth(given));
}

}  // namespace BRIVO
