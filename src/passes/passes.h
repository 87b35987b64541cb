#pragma once

#include "base/handle.h"

// How the rest of the driver holds the two passes. Their objects follow the handle record of the device or
// resource, in the runtime's private memory. If a pass's object cannot be created, the pass is left out,
// without an error.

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

// Which passes keep an object with a handle, and the private memory that the runtime must provide for them.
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

    // The device's handle must be valid from now until this object is destroyed.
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
    // The passes leave their own pipeline state, descriptor heap and compute root signature bound.
    void RecordPasses(HandleRecord* list) const;

    AuxPassA::ResourceObject* antiAliasing = nullptr;
    AuxPassB::ResourceObject* sharpening = nullptr;
};

}  // namespace BRIVO
