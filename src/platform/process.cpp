#include "platform/process.h"

#include <unistd.h>

#include <fstream>
#include <iterator>

#include "platform/machine.h"
#include "platform/path.h"

namespace platform {

u32 ProcessId() {
    return static_cast<u32>(getpid());
}

std::string ExecutablePath() {
    const auto set = WithMachine([](const Machine& m) { return m.executablePath; });
    return set ? *set : SystemPath(HostExecutablePath());
}

std::string ProgramName() {
    return std::string(FileStem(ExecutablePath()));
}

std::optional<std::string> CommandLine() {
    const auto [isSet, line] =
        WithMachine([](const Machine& m) { return std::pair(m.commandLineIsSet, m.commandLine); });
    if (isSet) return line;

    std::ifstream file("/proc/self/cmdline", std::ios::binary);
    const std::string arguments{std::istreambuf_iterator<char>(file), {}};
    std::string quoted;
    for (std::size_t at = 0; at < arguments.size();) {
        const std::string argument = arguments.c_str() + at;
        at += argument.size() + 1;
        if (!quoted.empty()) quoted += ' ';
        quoted += argument.find(' ') == argument.npos ? argument : '"' + argument + '"';
    }
    return quoted;
}

std::optional<std::u16string> ApplicationUserModelId() {
    return WithMachine([](const Machine& m) { return m.applicationUserModelId; });
}

u16 UserLanguageId() {
    constexpr u16 EnglishUnitedStates = 0x0409;
    return EnglishUnitedStates;
}

Account ProcessAccount() {
    return WithMachine([](const Machine& m) { return m.account; });
}

}  // namespace platform
