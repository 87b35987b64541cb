#include "passes/client.h"

namespace BRIVO::passes {

ddi::Format Client::StorageFormat(ddi::Format format) const {
    using enum ddi::Format;
    switch (format) {
        case R10G10B10A2_UNORM: {
            constexpr u32 TypedStores = 0x20200;
            u32 support = 0;
            Call(pfn::CheckFormatSupport, format, &support);
            return (support & TypedStores) == TypedStores ? format : R32_UINT;
        }
        case R8G8B8A8_UNORM_SRGB:
            return R8G8B8A8_UNORM;
        case B8G8R8X8_UNORM:
        case B8G8R8A8_UNORM_SRGB:
        case B8G8R8X8_UNORM_SRGB:
            return B8G8R8A8_UNORM;
        default:
            return format;
    }
}

void Client::MakeResident(std::span<const ddi::TypedHandle> objects) const {
    constexpr u32 CannotTrimFurther = 1;
    u64 fenceValue = 0;
    ddi::MakeObjectsResident request{.adapterCount = 1,
                                     .pagingQueues = &host_.pagingQueue,
                                     .count = static_cast<u32>(objects.size()),
                                     .objects = objects.data(),
                                     .flags = CannotTrimFurther,
                                     .pagingFenceValue = &fenceValue};
    const HRESULT result = Call(pfn::MakeResident, &request);
    if (result != E_PENDING) return ThrowIfFailed(result);

    const ddi::WaitFromCpuArguments wait{.count = 1, .fences = &host_.pagingFence, .values = &fenceValue};
    const HRESULT waited = host_.kernel->WaitFromCpu(host_.runtimeDevice, &wait);
    if (Failed(waited)) Evict(objects);
    ThrowIfFailed(waited);
}

void Client::Evict(std::span<const ddi::TypedHandle> objects) const noexcept {
    const ddi::EvictObjects request{.count = static_cast<u32>(objects.size()), .objects = objects.data()};
    static_cast<void>(Guard([&] { ThrowIfFailed(Call(pfn::Evict, &request)); }));
}

}  // namespace BRIVO::passes
