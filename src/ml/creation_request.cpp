#include "ml/creation_request.h"

namespace BRIVO {

void CreationRequest::CopyTo(void* description, std::size_t packedBytes, std::size_t wholeBytes) const {
    if (IsTooSmall(size, packedBytes)) throw Exception(E_INVALIDARG);
    std::memcpy(description, Require(parameters), packedBytes);
    if (wholeBytes != packedBytes)
        std::memset(static_cast<u8*>(description) + packedBytes, 0, wholeBytes - packedBytes);
}

}  // namespace BRIVO
