#include "core/video_caps.h"

#include "core/adapter.h"
#include "ddi/caps.h"

namespace BRIVO {

namespace {

constexpr HRESULT E_POINTER = MakeResult(0x80004003);

// The only kind of protected session.
constexpr u8 SessionType[16] = {0x4E, 0x08, 0xB0, 0x62, 0x0E, 0xC7, 0xAA, 0x4D,
                                0xA1, 0x09, 0x30, 0xFF, 0x8D, 0x5A, 0x04, 0x82};

struct SessionSupport {
    u32 node;
    u32 isSupported;  // out
};

struct SessionTypes {
    u32 node;
    u32 count;
    void* types;  // out
};

}  // namespace

HRESULT VideoGetCaps(HandleRecord* handle, const ddi::GetCapsArguments* query) {
    using ddi::CapsType;
    if (query == nullptr || handle == nullptr || handle->object == nullptr) return E_FAIL;
    const HardwareSwitches& switches = static_cast<Adapter*>(handle->object)->switches;
    const bool hasSessions = switches.protectedSessions;
    const bool hasSessionTypes = hasSessions && switches.Supports(InterfaceSupport::Interface70);
    switch (query->type) {
        case CapsType::ProtectedSessionSupport:
        case CapsType::ProtectedSessionTypeCount: {
            if (query->data == nullptr) return E_POINTER;
            const bool isSupported = query->type == CapsType::ProtectedSessionSupport
                                         ? hasSessions && switches.Supports(InterfaceSupport::Interface50)
                                         : hasSessionTypes;
            static_cast<SessionSupport*>(query->data)->isSupported = isSupported;
            return S_OK;
        }
        case CapsType::ProtectedSessionTypes: {
            const auto* answer = static_cast<const SessionTypes*>(query->data);
            if (answer == nullptr || answer->types == nullptr) return E_POINTER;
            if (hasSessionTypes) std::memcpy(answer->types, SessionType, sizeof SessionType);
            return S_OK;
        }
        default:
            return E_NOTIMPL;
    }
}

}  // namespace BRIVO
