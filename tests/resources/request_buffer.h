#pragma once

#include "resources/extension_request.h"
#include "sim/resource.h"

namespace BRIVO {

inline constexpr HRESULT Unanswered = 12345;

// A buffer for requests to the driver, as an application uses it.
class RequestBuffer {
  public:
    explicit RequestBuffer(const sim::Device& device, u64 size = 4096)
        : buffer_(device, sim::DescribeBuffer(size | ddi::ResourceDescription::ExtensionHeapWidth),
                  sim::UploadMemory),
          bytes_(static_cast<u8*>(buffer_.Map())) {}

    template <class T>
    void Write(u64 offset, T value) {
        base::Store<T>(bytes_, offset, value);
    }
    template <class T>
    T Read(u64 offset) const {
        return base::Load<T>(bytes_, offset);
    }
    // Sends a request, and returns the result that the driver has written.
    HRESULT Send(u32 function, const char* kindAndTag, u32 size) {
        Write<u32>(0, function);
        std::memcpy(bytes_ + 4, "DX12ORVX", 8);
        std::memcpy(bytes_ + 12, kindAndTag, 12);
        Write<u32>(24, size);
        Write<HRESULT>(28, Unanswered);
        buffer_.Unmap();
        return Read<HRESULT>(28);
    }
    HRESULT AskForMips(u16 mipCount, u32 size = 56) {
        Write<u32>(40, 1);
        Write<u16>(64, mipCount);
        return Send(ExtensionFunction::MipCount, "RESCEXTNFUNC", size);
    }
    sim::Resource& Buffer() { return buffer_; }

  private:
    sim::Resource buffer_;
    u8* const bytes_;
};

}  // namespace BRIVO
