#include "core/border_color_pool.h"

#include <bit>
#include <cmath>
#include <limits>
#include <mutex>

namespace BRIVO {

namespace {

constexpr u32 Alignment = 64;

// The largest sizes of the pool's two parts. The address range has room for both, even if the system leaves
// gaps: it has 16 MiB if the runtime maps allocations, and otherwise 8 MiB.
constexpr u64 ColorBytes = 8 << 20, ColorBytesInSmallRange = 4 << 20, SamplerBytes = 2 << 20;

f32 SumOf(const BorderColorPool::Color& color) {
    const f32 sum = color[0] + color[1] + color[2] + color[3];
    return std::isfinite(sum) ? sum : 0;
}

// The sum of the channels' differences. It is never less than the difference of the two sums, so `NearestTo`
// can stop early.
f32 Distance(const BorderColorPool::Color& a, const BorderColorPool::Color& b) {
    return std::abs(a[0] - b[0]) + std::abs(a[1] - b[1]) + std::abs(a[2] - b[2]) + std::abs(a[3] - b[3]);
}

}  // namespace

// Adds the colors whose channels are all 0 or 1 first, so that their places never change.
BorderColorPool::BorderColorPool(const RuntimeMemory& memory) : pool_(memory, MemoryKind::BorderColors) {
    arena_.Initialize(pool_);
    for (u32 i = 0; i < 16; ++i) {
        Color color;
        for (u32 channel = 0; channel < 4; ++channel) color[channel] = base::Bit(i, channel) ? 1.0f : 0.0f;
        AddColor(color, Write(std::bit_cast<std::array<u32, 4>>(color)));
    }
}

u32 BorderColorPool::GetBorderColorAddress(const Color& color) {
    const auto record = std::bit_cast<std::array<u32, 4>>(color);
    {
        const std::shared_lock lock(mutex_);
        if (const auto known = places_.find(Record(record)); known != places_.end()) return known->second;
        if (!HasRoomForColors()) return NearestTo(color);
    }
    const std::unique_lock lock(mutex_);
    if (const auto known = places_.find(Record(record)); known != places_.end()) return known->second;
    if (!HasRoomForColors()) return NearestTo(color);
    const u32 place = Place(record);
    AddColor(color, place);
    return place;
}

u32 BorderColorPool::GetStaticSamplersAddress(Record samplers) {
    const std::unique_lock lock(mutex_);
    if (const auto known = places_.find(samplers); known != places_.end()) return known->second;
    const u64 size = base::AlignUp(samplers.size_bytes(), Alignment);
    if (samplerBytes_ + size > SamplerBytes) throw Exception(E_OUTOFMEMORY);
    const u32 place = Place(samplers);
    samplerBytes_ += size;
    return place;
}

bool BorderColorPool::HasRoomForColors() const {
    const u64 bytes = pool_.Memory().MapsGpuAddresses() ? ColorBytes : ColorBytesInSmallRange;
    return colors_.size() < bytes / Alignment;
}

// Starts at colors with a similar sum, and searches in both directions until none can be nearer.
u32 BorderColorPool::NearestTo(const Color& color) const {
    const f32 sum = SumOf(color);
    u32 nearest = colors_.front().place;
    f32 least = std::numeric_limits<f32>::infinity();
    const auto isWorthGoingOn = [&](const PlacedColor& placed) {
        const f32 distance = Distance(placed.color, color);
        if (distance < least) {
            least = distance;
            nearest = placed.place;
        }
        return std::abs(placed.sum - sum) < least;
    };
    const auto start = std::ranges::lower_bound(colors_, sum, {}, &PlacedColor::sum);
    for (auto at = start; at != colors_.end() && isWorthGoingOn(*at);) ++at;
    for (auto at = start; at != colors_.begin() && isWorthGoingOn(*std::prev(at));) --at;
    return nearest;
}

void BorderColorPool::AddColor(const Color& color, u32 place) {
    colors_.push_back({color, SumOf(color), place});
    if (!HasRoomForColors()) std::ranges::sort(colors_, {}, &PlacedColor::sum);
}

// Nothing can fail once the record is written, so its place is never lost.
u32 BorderColorPool::Place(Record record) {
    decltype(places_) added;
    u32& place = added[std::vector(record.begin(), record.end())];
    place = Write(record);
    places_.merge(added);
    return place;
}

u32 BorderColorPool::Write(Record record) {
    const CommandSpace space = arena_.Reserve(record.size_bytes(), Alignment);
    std::memcpy(space.cpu, record.data(), record.size_bytes());
    return static_cast<u32>(space.gpuAddress);
}

}  // namespace BRIVO
