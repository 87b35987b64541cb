#pragma once

#include <string>

// What the driver has thrown, in its module or in the parts that tests link. A test that fails prints it.

namespace sim {

// Returns a line for each of the last few exceptions, "file:line: threw 0x80070057", the newest last, and
// clears the log.
std::string TakeExceptionLog();

}  // namespace sim
