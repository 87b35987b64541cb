#include "base/failure.h"

namespace BRIVO {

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
