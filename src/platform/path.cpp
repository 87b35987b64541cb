#include "platform/path.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/machine.h"

namespace platform {

namespace {

char UpperLetter(char c) {
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - ('a' - 'A')) : c;
}

}  // namespace

std::string HostPath(std::string_view path) {
    std::string folder;
    if (path.size() >= 2 && path[1] == ':') {
        folder = WithMachine([&](const Machine& m) {
            const auto drive = m.driveFolders.find(UpperLetter(path[0]));
            return drive != m.driveFolders.end() ? drive->second : std::string();
        });
        if (folder.empty()) return {};  // no such drive
        path.remove_prefix(2);
        if (folder == "/" && !path.empty()) folder.clear();
    }
    std::string host = folder + std::string(path);
    std::replace(host.begin() + static_cast<std::ptrdiff_t>(folder.size()), host.end(), '\\', '/');
    return host;
}

std::string SystemPath(std::string_view hostPath) {
    char letter = 'Z';
    std::string_view rest = hostPath;
    WithMachine([&](const Machine& m) {
        for (const auto& [drive, folder] : m.driveFolders) {
            const bool isInside =
                hostPath.starts_with(folder) && hostPath.substr(folder.size()).starts_with('/');
            if (folder != "/" && isInside && hostPath.size() - folder.size() < rest.size()) {
                letter = drive;
                rest = hostPath.substr(folder.size());
            }
        }
    });
    std::string path(rest.size() + 2, ':');
    path.front() = letter;
    std::ranges::replace_copy(rest, path.begin() + 2, '/', '\\');
    return path;
}

std::string_view FileName(std::string_view path) {
    const auto separator =
        std::find_if(path.rbegin(), path.rend(), [](char c) { return c == '\\' || c == '/'; });
    return {separator.base(), path.end()};
}

std::string_view FileStem(std::string_view path) {
    const std::string_view name = FileName(path);
    return name.substr(0, name.rfind('.'));
}

std::string Narrow(std::u16string_view text) {
    std::string narrow;
    for (std::size_t i = 0; i < text.size(); ++i) {
        u32 code = text[i];
        if (code >= 0xD800 && code < 0xDC00 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00) {
            code = 0x10000 + ((code - 0xD800) << 10) + (text[++i] - 0xDC00u);
        }
        if (code < 0x80) {
            narrow += static_cast<char>(code);
            continue;
        }
        const int following = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
        narrow += static_cast<char>((0xFF00 >> (following + 1) & 0xFF) | code >> 6 * following);
        for (int left = following - 1; left >= 0; --left) {
            narrow += static_cast<char>(0x80 | (code >> 6 * left & 0x3F));
        }
    }
    return narrow;
}

std::u16string Wide(std::string_view text) {
    std::u16string wide;
    for (std::size_t i = 0; i < text.size();) {
        const u8 lead = static_cast<u8>(text[i++]);
        const int following = lead < 0xC0 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
        u32 code = following == 0 ? lead : lead & (0x3Fu >> following);
        for (int left = following; left > 0 && i < text.size(); --left) {
            code = code << 6 | (static_cast<u8>(text[i++]) & 0x3F);
        }
        if (code < 0x10000) {
            wide += static_cast<char16_t>(code);
        } else {
            wide += static_cast<char16_t>(0xD7C0 + (code >> 10));
            wide += static_cast<char16_t>(0xDC00 + (code & 0x3FF));
        }
    }
    return wide;
}

i64 ModificationTime(std::string_view path) {
    struct stat status;
    return !path.empty() && stat(HostPath(path).c_str(), &status) == 0 ? status.st_mtime : 0;
}

}  // namespace platform
