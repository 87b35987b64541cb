#pragma once

#include <string>

// What the driver has thrown, in its module or in the parts that tests link. A test that fails prints it.

namespace sim {

// A line for each of the last few exceptions, "file:line: threw 0x80070057", the newest last; forgets them.
std::string TakeExceptionLog();

}  // namespace sim
