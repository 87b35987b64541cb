#pragma once

#include <cassert>
#include <new>
#include <stdexcept>
#include <utility>

#include "base/types.h"

using HRESULT = i32;

constexpr HRESULT MakeResult(u32 bits) {
    return static_cast<HRESULT>(bits);
}
constexpr bool Failed(HRESULT result) {
    return result < 0;
}

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT E_NOTIMPL = MakeResult(0x80004001);
inline constexpr HRESULT E_FAIL = MakeResult(0x80004005);
inline constexpr HRESULT E_PENDING = MakeResult(0x8000000A);
inline constexpr HRESULT E_ACCESSDENIED = MakeResult(0x80070005);
inline constexpr HRESULT E_OUTOFMEMORY = MakeResult(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = MakeResult(0x80070057);
inline constexpr HRESULT DXGI_ERROR_NOT_FOUND = MakeResult(0x887A0002);
inline constexpr HRESULT DXGI_ERROR_MORE_DATA = MakeResult(0x887A0003);
inline constexpr HRESULT DXGI_ERROR_UNSUPPORTED = MakeResult(0x887A0004);

namespace BRIVO {

// A line of the source. As a default argument, Here() is the line of the call: exceptions show where a check
// was called, not the check itself. Not std::source_location, which would store the names of all such
// callers: a tenth of the module's size.
struct SourcePlace {
    const char* file;
    int line;

    static constexpr SourcePlace Here(const char* inFile = __builtin_FILE(), int atLine = __builtin_LINE()) {
        return {inFile, atLine};
    }
};

// The driver's exception type. Thrown where a failure is detected, and turned into a result at the driver's
// boundary. Mistakes of callers throw it; mistakes that only the driver itself can make are asserts.
class Exception {
  public:
    [[gnu::cold]] explicit Exception(HRESULT result, SourcePlace place = SourcePlace::Here()) noexcept;
    HRESULT Result() const { return result_; }
    SourcePlace Place() const { return place_; }

  private:
    HRESULT result_;
    SourcePlace place_;
};

// Called for every exception, if the program defines and exports it. The tests do. It must not allocate.
extern "C" [[gnu::visibility("default")]] void VeskOnException(const Exception& exception) noexcept;

// Throws out of line, so that the checks in every entry need no registers for the throw and can be inlined.
[[noreturn, gnu::cold]] void Throw(HRESULT result, SourcePlace place = SourcePlace::Here());

// Throws if `result` is a failure. E_PENDING counts as one.
inline void ThrowIfFailed(HRESULT result, SourcePlace place = SourcePlace::Here()) {
    if (Failed(result)) Throw(result, place);
}

// For operations that may complete later: E_PENDING counts as a success.
inline void ThrowUnlessStarted(HRESULT result, SourcePlace place = SourcePlace::Here()) {
    if (result != E_PENDING) ThrowIfFailed(result, place);
}

template <class T>
T* Require(T* pointer, SourcePlace place = SourcePlace::Here()) {
    if (pointer == nullptr) Throw(E_INVALIDARG, place);
    return pointer;
}

// The result code for the exception being handled. Call it only inside a catch block.
[[gnu::cold]] HRESULT ResultOfCurrentException() noexcept;

// Runs `body` at the driver's boundary: exceptions become a result.
template <class Body>
[[nodiscard]] HRESULT Guard(Body&& body) noexcept {
    try {
        std::forward<Body>(body)();
        return S_OK;
    } catch (...) {
        return ResultOfCurrentException();
    }
}

// Calls another module. If that throws anything, throws E_FAIL instead.
template <class Call>
decltype(auto) CallOutside(Call&& call, SourcePlace place = SourcePlace::Here()) {
    try {
        return std::forward<Call>(call)();
    } catch (...) {
        throw Exception(E_FAIL, place);
    }
}

}  // namespace BRIVO
