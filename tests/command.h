#pragma once

#include <string>
#include <string_view>

// Runs other programs, for tests that use them as a check.

namespace sim {

struct CommandResult {
    bool hasSucceeded;
    std::string output;  // standard output and standard error
};
CommandResult RunCommand(const std::string& command);

// Quotes the text so that the shell takes it as a single word.
std::string Quoted(std::string_view text);

}  // namespace sim
