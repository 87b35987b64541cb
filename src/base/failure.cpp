#include "base/failure.h"

namespace BRIVO {

extern "C" [[gnu::weak]] void VeskOnException(const Exception& exception) noexcept;

Exception::Exception(HRESULT result, SourcePlace place) noexcept : result_(result), place_(place) {
    if (VeskOnException != nullptr) VeskOnException(*this);
}

void Throw(HRESULT result, SourcePlace place) {
    throw Exception(result, place);
}

HRESULT ResultOfCurrentException() noexcept {
    try {
        throw;
    } catch (const Exception& failure) {
        return failure.Result();
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (const std::length_error&) {
        return E_OUTOFMEMORY;
    } catch (...) {
        return E_FAIL;
    }
}

}  // namespace BRIVO
