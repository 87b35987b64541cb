#include "tests/command.h"

#include <cstdio>

namespace sim {

CommandResult RunCommand(const std::string& command) {
    std::FILE* pipe = popen(("(" + command + ") 2>&1").c_str(), "r");
    if (pipe == nullptr) return {false, "no shell"};
    std::string output;
    for (int letter; (letter = std::fgetc(pipe)) != EOF;) output += static_cast<char>(letter);
    return {pclose(pipe) == 0, output};
}

std::string Quoted(std::string_view text) {
    std::string word = "'";
    for (const char letter : text) {
        if (letter == '\'') word += "'\\'";
        word += letter;
    }
    return word + "'";
}

}  // namespace sim
