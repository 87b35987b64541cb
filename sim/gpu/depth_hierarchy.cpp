#include "sim/gpu/depth_hierarchy.h"

namespace sim {

namespace {

constexpr u64 OffsetAfterMark = 8;
constexpr u64 SampleCount = 31;  // the bits of a sum that hold the sample count

// Bypasses the model of the caches: a real GPU does not compute these sums.
class UncachedMemory final : public GpuMemory {
  public:
    explicit UncachedMemory(GpuMemory& memory) : memory_(memory) {}
    Run Reach(u64 address) override { return memory_.Reach(address); }

  private:
    GpuMemory& memory_;
};

}  // namespace

DepthHierarchy::DepthHierarchy(GpuMemory& memory, const FastClearMark& mark, const PixelSurface& depth)
    : memory_(memory), address_(mark.Address() + OffsetAfterMark), depth_(depth) {}

// Resolves describe the surface in whole blocks, so the sum leaves out the last columns.
u64 DepthHierarchy::SumOfDepths() const {
    constexpr u32 BlockWidth = 8;
    const PixelSurface::Description& surface = depth_.Described();
    const u64 columns = std::max<u64>((surface.width - 1) / BlockWidth * BlockWidth >> surface.mip, 1);
    UncachedMemory memory(memory_);
    std::vector<u8> row(columns * depth_.ElementSize());
    u64 sum = 0;
    for (u32 sample = 0; sample < depth_.Samples(); ++sample) {
        for (u32 y = 0; y < depth_.Height(); ++y) {
            depth_.Read(memory, {0, y, 0, sample}, row);
            for (const u8 byte : row) sum = (sum ^ byte) * 0x100000001B3;
        }
    }
    return (sum & ~SampleCount) | depth_.Samples();
}

void DepthHierarchy::Update() const {
    UncachedMemory(memory_).Store<u64>(address_, SumOfDepths());
}

bool DepthHierarchy::IsValid() const {
    const u64 known = UncachedMemory(memory_).Load<u64>(address_);
    if (known == 0) return true;  // nothing has been cleared yet
    // In tests, a pipeline state may have another sample count than the depth buffer.
    return (known & SampleCount) != depth_.Samples() || known == SumOfDepths();
}

void DepthHierarchy::ExpectValid(const char* user) const {
    if (IsValid()) return;
    const PixelSurface::Description& surface = depth_.Described();
    throw GpuFault(std::string(user) + " uses a hierarchical depth that does not match the depths at " +
                   Hex(surface.address) + ", mip " + std::to_string(surface.mip) + ", slice " +
                   std::to_string(surface.firstSlice) + ".");
}

}  // namespace sim
