#include "tests/exception_log.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <optional>
#include <sstream>

#include "base/failure.h"

namespace {

// Fixed in size: an allocation here would count as the driver's, and might be made to fail.
struct Thrown {
    HRESULT result;
    std::array<char, 256> file;  // a copy: the driver's module may be unloaded before the log is printed
    int line;
};

std::mutex mutex;  // guards lastThrown
std::array<std::optional<Thrown>, 4> lastThrown;

}  // namespace

void BRIVO::VeskOnException(const Exception& exception) noexcept {
    Thrown thrown{.result = exception.Result(), .line = exception.Place().line};
    std::string_view(exception.Place().file).copy(thrown.file.data(), thrown.file.size() - 1);
    const std::lock_guard lock(mutex);
    std::shift_left(lastThrown.begin(), lastThrown.end(), 1);
    lastThrown.back() = thrown;
}

std::string sim::TakeExceptionLog() {
    const std::lock_guard lock(mutex);
    std::ostringstream log;
    for (const std::optional<Thrown>& thrown : std::exchange(lastThrown, {})) {
        if (!thrown) continue;
        log << thrown->file.data() << ':' << std::dec << thrown->line << ": threw 0x" << std::hex
            << std::uppercase << thrown->result << '\n';
    }
    return log.str();
}
