#include "passes/passes.h"

#include "base/bytes.h"
#include "passes/anti_aliasing/pass.h"
#include "passes/sharpening.h"

namespace BRIVO {

namespace {

// The largest size of an object, in bytes.
template <class Object>
constexpr u64 RoomOf = 0;
template <>
constexpr u64 RoomOf<AuxPassA::DeviceObject> = 1904;
template <>
constexpr u64 RoomOf<AuxPassB::DeviceObject> = 1640;
template <>
constexpr u64 RoomOf<AuxPassA::ResourceObject> = 376;
template <>
constexpr u64 RoomOf<AuxPassB::ResourceObject> = 232;

template <class Object>
u64 ReportedRoom(bool isWanted) {
    return isWanted ? base::AlignUp(RoomOf<Object>, 16) : 0;
}

// Creates objects in the private memory that follows a handle record.
class MemoryAfterHandle {
  public:
    explicit MemoryAfterHandle(HandleRecord* handle) : next_(reinterpret_cast<u8*>(handle + 1)) {}

    // Returns null if the constructor fails.
    template <class Object, class... Arguments>
    Object* Create(Arguments&... arguments) noexcept {
        static_assert(sizeof(Object) <= RoomOf<Object> && alignof(Object) <= alignof(HandleRecord));
        void* const place = std::exchange(next_, next_ + RoomOf<Object>);
        Object* object = nullptr;
        static_cast<void>(Guard([&] { object = ::new (place) Object(arguments...); }));
        return object;
    }

    template <class Object, class DeviceObject>
    Object* CreateIfSuited(DeviceObject* device, const passes::Image& image) noexcept {
        bool suits = false;
        static_cast<void>(Guard([&] { suits = device != nullptr && Object::Suits(*device, image); }));
        return suits ? Create<Object>(*device, image) : nullptr;
    }

  private:
    u8* next_;
};

template <class Object>
void DestroyInPlace(Object*& object) {
    if (object != nullptr) std::destroy_at(std::exchange(object, nullptr));
}

}  // namespace

u64 PassObjects::GetDeviceObjectSize() const {
    return ReportedRoom<AuxPassA::DeviceObject>(antiAliasing) +
           ReportedRoom<AuxPassB::DeviceObject>(sharpening);
}

u64 PassObjects::GetResourceObjectSize() const {
    return ReportedRoom<AuxPassA::ResourceObject>(antiAliasing) +
           ReportedRoom<AuxPassB::ResourceObject>(sharpening);
}

void DevicePasses::CreateDeviceObjects(PassObjects wanted, const passes::Host& host,
                                       u32 strengthPercentage) noexcept {
    MemoryAfterHandle room(host.device);
    if (wanted.antiAliasing) antiAliasing = room.Create<AuxPassA::DeviceObject>(host);
    if (wanted.sharpening) sharpening = room.Create<AuxPassB::DeviceObject>(host, strengthPercentage);
}

DevicePasses::~DevicePasses() {
    DestroyInPlace(antiAliasing);
    DestroyInPlace(sharpening);
}

void ResourcePasses::CreateResourceObjects(PassObjects wanted, const DevicePasses& device,
                                           HandleRecord* resource,
                                           const ddi::ResourceDescription& description) noexcept {
    if (!passes::Image::Suits(description)) return;
    const passes::Image image(resource, description);
    MemoryAfterHandle room(resource);
    if (wanted.antiAliasing)
        antiAliasing = room.CreateIfSuited<AuxPassA::ResourceObject>(device.antiAliasing, image);
    if (wanted.sharpening)
        sharpening = room.CreateIfSuited<AuxPassB::ResourceObject>(device.sharpening, image);
}

void ResourcePasses::DestroyResourceObjects() noexcept {
    DestroyInPlace(antiAliasing);
    DestroyInPlace(sharpening);
}

void ResourcePasses::RecordPasses(HandleRecord* list) const {
    if (antiAliasing != nullptr) static_cast<void>(Guard([&] { antiAliasing->RecordPass(list); }));
    if (sharpening != nullptr) static_cast<void>(Guard([&] { sharpening->RecordPass(list); }));
}

}  // namespace BRIVO
