#pragma once

#include "base/handle.h"

// What the rest of the driver keeps of the two passes. Their objects lie in the runtime's private memory,
// behind the handle record of the device or resource. A pass whose object cannot be made is left out, and
// nobody hears of it.

namespace ddi {
struct ResourceDescription;
}

namespace BRIVO {

namespace AuxPassA {
struct DeviceObject;
class ResourceObject;
}  // namespace AuxPassA
namespace AuxPassB {
struct DeviceObject;
class ResourceObject;
}  // namespace AuxPassB
namespace passes {
struct Host;
}

// Which passes keep an object behind a handle, and the room that the runtime is asked for.
struct PassObjects {
    bool antiAliasing = false;
    bool sharpening = false;

    u64 GetDeviceObjectSize() const;
    u64 GetResourceObjectSize() const;
};

struct DevicePasses {
    DevicePasses() = default;
    DevicePasses(const DevicePasses&) = delete;
    DevicePasses& operator=(const DevicePasses&) = delete;
    ~DevicePasses();

    // The device's handle must be good by now, and stay so until this is destroyed.
    void CreateDeviceObjects(PassObjects wanted, const passes::Host& host, u32 strengthPercentage) noexcept;

    AuxPassA::DeviceObject* antiAliasing = nullptr;
    AuxPassB::DeviceObject* sharpening = nullptr;
};

struct ResourcePasses {
    ResourcePasses() = default;
    ResourcePasses(const ResourcePasses&) = delete;
    ResourcePasses& operator=(const ResourcePasses&) = delete;
    ~ResourcePasses() { DestroyResourceObjects(); }

    void CreateResourceObjects(PassObjects wanted, const DevicePasses& device, HandleRecord* resource,
                               const ddi::ResourceDescription& description) noexcept;
    void DestroyResourceObjects() noexcept;
    // They leave their own pipeline state, descriptor heap and compute root signature bound.
    void RecordPasses(HandleRecord* list) const;

    AuxPassA::ResourceObject* antiAliasing = nullptr;
    AuxPassB::ResourceObject* sharpening = nullptr;
};

}  // namespace BRIVO
