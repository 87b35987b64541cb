#include "address_space.h"

namespace layout {

namespace {

constexpr u64 GiB = u64{1} << 30;

// The two windows that GPU state addresses by 32-bit offsets are 4 GiB, the others 1 TiB.
constexpr struct {
    std::size_t blockOffset;
    ddi::AddressWindow window;
} Windows[] = {
    {offsetof(ddi::FrontEndAdapterBlock, dynamicStateWindow), {4 * GiB, 8 * GiB}},
    {offsetof(ddi::FrontEndAdapterBlock, internalBufferWindow), {8 * GiB, 12 * GiB}},
    {offsetof(ddi::FrontEndAdapterBlock, resourceWindow), {1024 * GiB, 2048 * GiB}},
    {offsetof(ddi::FrontEndAdapterBlock, resourceWindow64K), {2048 * GiB, 3072 * GiB}},
    {offsetof(ddi::FrontEndAdapterBlock, reservedResourceWindow), {3072 * GiB, 4096 * GiB}},
};

}  // namespace

AddressSpace MakeAddressSpace() {
    AddressSpace area{};
    for (const auto& [blockOffset, window] : Windows) {
        base::Store<ddi::AddressWindow>(area.data(), blockOffset - ddi::AddressSpaceOffset, window);
    }
    return area;
}

}  // namespace layout
