#pragma once

#include <string>

// Logs the driver's exceptions, from its module and from the driver code that tests link directly. A test
// that fails prints the log.

namespace sim {

// Returns a line for each of the last few exceptions, "file:line: threw 0x80070057", the newest last, and
// clears the log.
std::string TakeExceptionLog();

}  // namespace sim
