#pragma once

#include <string>
#include <string_view>

// Other programs, for tests that ask them.

namespace sim {

struct CommandResult {
    bool hasSucceeded;
    std::string output;  // with its complaints
};
CommandResult RunCommand(const std::string& command);

// One word to the shell, whatever stands in it.
std::string Quoted(std::string_view text);

}  // namespace sim
