#include "sim/gpu/depth_buffers.h"

#include "sim/gpu/bits.h"
#include "sim/gpu/depth_hierarchy.h"

namespace sim {

namespace {

using base::Bit;

// The first slice of the buffers that the state names.
class DepthBuffers {
  public:
    DepthBuffers(GpuMemory& memory, const GpuState& state)
        : memory_(memory.Through(Cache::Depth)),
          state_(state),
          command_(InForce("CmdDepthBuffer")),
          depth_(DescribeDepth()) {}

    u32 Samples() const { return depth_.Samples(); }

    void WriteDepth(const DrawnRectangle& area, f32 depth) const {
        if (!WritesDepth()) return;
        if (HasHierarchy()) {
            const bool isReplaced = Covers(area, depth_);
            Mark().Validate(isReplaced);
            if (!isReplaced) {
                ExpectValidHierarchy("A clear");
                ResolveDepth(AllOf(depth_));
            }
            Mark().Set(false);
        }
        Fill(memory_, depth_, area, Encode(depth));
        if (HasHierarchy()) Hierarchy().Update();
    }
    void WriteStencil(const DrawnRectangle& area, u32 value) const {
        if (WritesStencil()) Fill(memory_, PixelSurface(DescribeStencil()), area, {static_cast<u8>(value)});
    }

    bool WritesDepth() const { return Bit(command_[1], 28); }
    bool WritesStencil() const { return Bit(command_[1], 27); }
    bool HasStencil() const { return Bit(InForce("CmdStencilBuffer")[1], 31); }
    void ReadDepth() const {
        if (HasHierarchy()) {
            Mark().Validate(false);
            ExpectValidHierarchy("A draw");
        }
        depth_.ReadAll(memory_);
    }
    void ReadStencil() const { PixelSurface(DescribeStencil()).ReadAll(memory_); }
    // False if the rasterizer has more samples than the buffer, which Direct3D leaves undefined.
    bool HoldsAllSamples() const {
        const u32 samplesInRow = 1u << std::bit_width(Samples()) / 2;
        return depth_.Described().width * samplesInRow * depth_.ElementSize() <= depth_.Described().pitch;
    }

    void ClearDepth(const DrawnRectangle& area) const {
        if (!WritesDepth()) return;
        const f32 depth = ClearValue();
        if (!Covers(area, depth_)) return WriteDepth(area, depth);
        Mark().Set(true);
        Hierarchy().Update();
    }
    void ResolveDepth(DrawnRectangle area) const {
        if (!Mark().IsSet()) return;
        const bool isValid = Hierarchy().IsValid();
        area.right = std::min(area.right, Mark().ClearedWidth());
        Fill(memory_, depth_, area, Encode(ClearValue()));
        if (isValid) Hierarchy().Update();
    }
    void ResolveHierarchy() const {
        Mark().Set(false);
        Hierarchy().Update();
    }
    void ExpectValidHierarchy(const char* user) const {
        if (HasHierarchy()) Hierarchy().ExpectValid(user);
    }

  private:
    const Command& InForce(std::string_view name) const {
        const Command* command = state_.Find(name);
        if (command == nullptr) throw GpuFault("Work on a depth buffer has no " + std::string(name) + ".");
        return *command;
    }
    static u64 AddressIn(const Command& buffer) { return buffer.Address(2) & 0xFFFF'FFFF'FFFF; }

    PixelSurface::Description DescribeDepth() const {
        constexpr u32 Null = 7, Float32 = 1, Unorm24 = 3, Unorm16 = 5;
        const u32 format = FieldAt(command_[1], 18, 3);
        if (FieldAt(command_[1], 29, 3) == Null ||
            (format != Float32 && format != Unorm24 && format != Unorm16))
            throw GpuFault("There is no depth buffer to work on.");
        return {.address = AddressIn(command_),
                .format = format == Float32   ? 0x0D8u
                          : format == Unorm24 ? 0x0D9u
                                              : 0x10Au,
                .elementSize = format == Unorm16 ? 2u : 4u,
                .tiling = FieldAt(command_[6], 30, 2) != 0 ? PixelSurface::Tiling::Tiles64K
                                                           : PixelSurface::Tiling::Y,
                .width = FieldAt(command_[4], 4, 14) + 1,
                .height = FieldAt(command_[4], 18, 14) + 1,
                .pitch = FieldAt(command_[1], 0, 18) + 1,
                .arrayPitch = 4 * FieldAt(command_[7], 0, 15),
                .mip = FieldAt(command_[4], 0, 4),
                .mipTailStart = FieldAt(command_[6], 26, 4),
                .firstSlice = FieldAt(command_[5], 10, 11),
                .samples = 1u << FieldAt(InForce("CmdMultisample")[1], 1, 3),
                .isDepthOrStencil = true};
    }
    PixelSurface::Description DescribeStencil() const {
        if (!HasStencil()) throw GpuFault("There is no stencil buffer to write to.");
        const Command& buffer = InForce("CmdStencilBuffer");
        PixelSurface::Description stencil = depth_.Described();
        stencil.address = AddressIn(buffer);
        stencil.elementSize = 1;
        stencil.tiling = PixelSurface::Tiling::Stencil;
        stencil.rowAlignment = 8;
        stencil.pitch = FieldAt(buffer[1], 0, 17) + 1;
        stencil.arrayPitch = 4 * FieldAt(buffer[4], 0, 15);
        return stencil;
    }

    bool HasHierarchy() const { return Bit(command_[1], 22); }
    FastClearMark Mark() const {
        if (!HasHierarchy()) throw GpuFault("The depth buffer has no hierarchy to work on.");
        const Command& buffer = InForce("CmdHierDepthBuffer");
        return {memory_, AddressIn(buffer), FieldAt(buffer[1], 0, 17) + 1, 4 * FieldAt(buffer[4], 0, 15),
                depth_};
    }
    DepthHierarchy Hierarchy() const { return {memory_, Mark(), depth_}; }
    f32 ClearValue() const {
        const Command& parameters = InForce("CmdClearParameters");
        if (!Bit(parameters[2], 0)) throw GpuFault("The depth of fast clears is not valid.");
        return std::bit_cast<f32>(parameters[1]);
    }
    ElementBytes Encode(f32 depth) const {
        return ElementFormat::Of(depth_.FormatCode()).Encode({std::bit_cast<u32>(depth)});
    }

    GpuMemory& memory_;
    const GpuState& state_;
    const Command& command_;
    const PixelSurface depth_;
};

void ExpectAllSamples(const DepthBuffers& buffers, u32 mask) {
    if ((~mask & ((1u << buffers.Samples()) - 1)) != 0)
        throw GpuFault("Work on a depth buffer leaves samples out.");
}

}  // namespace

void RunHierDepthOperation(GpuMemory& memory, const GpuState& state, const Command& operation) {
    const u32 work = operation[1];
    const bool clearsStencil = Bit(work, 31), clearsDepth = Bit(work, 30);
    const bool resolvesDepth = Bit(work, 28), resolvesHierarchy = Bit(work, 27);
    if (!clearsStencil && !clearsDepth && !resolvesDepth && !resolvesHierarchy) return;

    const DepthBuffers buffers(memory, state);
    const DrawnRectangle area{.left = FieldAt(operation[2], 0, 16),
                              .top = FieldAt(operation[2], 16, 16),
                              .right = FieldAt(operation[3], 0, 16),
                              .bottom = FieldAt(operation[3], 16, 16)};
    if (area.right <= area.left || area.bottom <= area.top || buffers.Samples() != 1u << FieldAt(work, 13, 3))
        throw GpuFault("The operation at " + Hex(operation.address) + " does not fit its depth buffer.");
    ExpectAllSamples(buffers, operation[4]);
    if (clearsStencil) buffers.WriteStencil(area, FieldAt(work, 16, 8));
    if (clearsDepth) buffers.ClearDepth(area);
    if (resolvesDepth) buffers.ResolveDepth(area);
    if (resolvesHierarchy) buffers.ResolveHierarchy();
}

void DrawThroughDepthBuffers(GpuMemory& memory, GpuMemory& written, const GpuState& state) {
    const u32 tests = (*state.Find("CmdDepthStencil"))[1];
    const DepthBuffers read(memory, state), rewritten(written, state);
    if (!read.HoldsAllSamples()) return;
    const bool writesDepth = Bit(tests, 0), testsDepth = Bit(tests, 1);
    const bool writesStencil = Bit(tests, 2), testsStencil = Bit(tests, 3);
    if (testsDepth) (writesDepth && read.WritesDepth() ? rewritten : read).ReadDepth();
    if (testsStencil && read.HasStencil())
        (writesStencil && read.WritesStencil() ? rewritten : read).ReadStencil();
}

void DrawIntoDepthBuffers(const RectangleDraw& draw) {
    constexpr u32 Always = 0, Replace = 2, AllBits = 0xFF;
    const Command& tests = draw.InForce("CmdDepthStencil");
    const bool writesDepth = Bit(tests[1], 0), writesStencil = Bit(tests[1], 2) && Bit(tests[1], 3);
    if (!writesDepth && !writesStencil) return;
    if (FieldAt(tests[1], 5, 6) != Always ||
        (writesStencil && (FieldAt(tests[1], 23, 3) != Replace || FieldAt(tests[2], 16, 8) != AllBits)))
        throw GpuFault("A draw of rectangles tests depth or stencil.");

    const DepthBuffers buffers(draw.memory, *draw.draw.state);
    ExpectAllSamples(buffers, draw.InForce("CmdSampleMask")[1]);
    for (const DrawnRectangle& rectangle : draw.Rectangles()) {
        if (writesDepth) buffers.WriteDepth(rectangle, rectangle.depth);
        if (writesStencil) buffers.WriteStencil(rectangle, FieldAt(tests[3], 8, 8));
    }
}

}  // namespace sim
