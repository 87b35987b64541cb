#include "entry/device/device_options.h"

#include <algorithm>
#include <span>

#include "core/adapter.h"
#include "shader/program_cache.h"

namespace BRIVO {

namespace {

enum Option : u32 {
    VideoCodecs = 2,
    OwnFirst = 3,
    OwnSecond = 4,
    VideoProtection = 5,
    VideoBasics = 6,  // supported, but not listed
    ShaderCache = 10,
    VideoData = 16,
};

constexpr u32 OwnOptions[] = {OwnFirst, OwnSecond};

bool IsOwn(u32 id) {
    return id == OwnFirst || id == OwnSecond;
}

std::span<const u32> VideoEnumerateDeviceOptions(const Device& device) {
    static constexpr u32 Options[] = {VideoCodecs, VideoProtection};
    if (device.video == nullptr) return {};
    return std::span(Options).first(device.switches.Supports(InterfaceSupport::Interface50) ? 2 : 1);
}

// The values of video options. They depend on the interfaces that the adapter supports: an option has the
// value of its first row whose bits are all set in `interfaceSupport`. A second word of 0 is not written.
struct VideoOptionValue {
    u32 option;
    u32 supportBits;
    u32 words[2];
};
constexpr VideoOptionValue VideoOptionValues[] = {
    {VideoCodecs, InterfaceSupport::Interface80Build92, {24, 22}},
    {VideoCodecs, InterfaceSupport::Interface80, {22, 17}},
    {VideoCodecs, InterfaceSupport::Interface70, {17}},
    {VideoCodecs, InterfaceSupport::Interface60, {15}},
    {VideoCodecs, InterfaceSupport::Interface50, {13}},
    {VideoCodecs, InterfaceSupport::Interface40, {12}},
    {VideoCodecs, InterfaceSupport::Interface30, {8}},
    {VideoProtection, InterfaceSupport::Interface70, {3}},
    {VideoProtection, InterfaceSupport::Interface50, {2}},
    {VideoBasics, 0, {1}},
};

void QueryVideoOptionValue(u32 support, u32 id, u32* value) {
    const auto* row = std::find_if(
        std::begin(VideoOptionValues), std::end(VideoOptionValues), [=](const VideoOptionValue& candidate) {
            return candidate.option == id && (candidate.supportBits & support) == candidate.supportBits;
        });
    if (row == std::end(VideoOptionValues)) return;
    value[0] = row->words[0];
    if (row->words[1] != 0) value[1] = row->words[1];
}

u32 VideoOptionLevel(u32 support, u32 id) {
    constexpr u32 WithSecondLevel = InterfaceSupport::Interface80 | InterfaceSupport::Interface80Build92;
    if (id == VideoCodecs) return (support & WithSecondLevel) != 0 ? 2 : 1;
    return id == VideoProtection || id == VideoBasics;
}

void VideoQueryDeviceOptionSupport(u32 support, u32 id, u32& level, u32* value) {
    if (value != nullptr) return QueryVideoOptionValue(support, id, value);
    level = VideoOptionLevel(support, id);
}

// Ignores invalid data: the runtime gets no error.
void VideoSetDeviceOptionData(VideoDevice& video, u32 id, const void* data, u32 size) {
    if (id == VideoData && size == sizeof(u64) && data != nullptr) video.SetOption(base::Load<u64>(data));
}

}  // namespace

void EnumerateDeviceOptions(Device& device, u32* count, u32* ids) {
    const std::span<const u32> videoOptions = VideoEnumerateDeviceOptions(device);
    const auto total = static_cast<u32>(std::size(OwnOptions) + videoOptions.size());
    if (ids == nullptr) {
        if (count != nullptr) *count = total;
        return;
    }
    if (*Require(count) < total) throw Exception(E_INVALIDARG);
    std::copy(std::begin(OwnOptions), std::end(OwnOptions), ids);
    std::copy(videoOptions.begin(), videoOptions.end(), ids + *count - videoOptions.size());
}

void QueryDeviceOptionSupport(Device& device, u32 id, u32* level, u32* value) {
    Require(level);
    if (value == nullptr) *level = IsOwn(id);
    if (IsOwn(id)) {
        if (value != nullptr) *value = 1;
    } else if (device.video != nullptr) {
        VideoQueryDeviceOptionSupport(device.switches.interfaceSupport, id, *level, value);
    }
}

void SetDeviceOption(Device&, u32, u32) {}

void SetDeviceOptionData(Device& device, u32 id, const void* data, u32 size) {
    if (id == ShaderCache) {
        if (size != sizeof(ddi::ShaderCacheCallbacks)) throw Exception(E_INVALIDARG);
        device.programCache->SetCallbacks(static_cast<const ddi::ShaderCacheCallbacks*>(data));
    }
    if (device.video != nullptr) VideoSetDeviceOptionData(*device.video, id, data, size);
}

void SetBackgroundProcessingMode(Device& device, u32 mode, u32, u32* needsMeasurements) {
    if (needsMeasurements != nullptr) *needsMeasurements = 0;
    device.tasks.SetMode(mode);
}

}  // namespace BRIVO
