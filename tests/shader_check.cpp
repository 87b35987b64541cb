#include "tests/shader_check.h"

#define OPENSSL_SUPPRESS_DEPRECATED  // the newer interface always adds the usual padding
#include <openssl/md5.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "tests/command.h"

namespace sim {

namespace {

// The checksum of a container: MD5 with unusual padding.
std::array<u32, 4> ChecksumOf(std::span<const u32> words) {
    constexpr std::size_t Block = 16;  // words
    constexpr u32 EndMark = 0x80;
    const u32 bytes = static_cast<u32>(words.size_bytes());
    const std::size_t rest = words.size() % Block;
    std::vector<u32> padded(words.begin(), words.end());
    padded.push_back(EndMark);
    if (rest < Block - 2) {
        padded.insert(padded.end() - 1 - static_cast<std::ptrdiff_t>(rest), 8 * bytes);
    } else {
        padded.resize(words.size() - rest + Block);
        padded.push_back(8 * bytes);
    }
    padded.resize((padded.size() / Block + 1) * Block);
    padded.back() = 2 * bytes + 1;

    MD5_CTX state;
    MD5_Init(&state);
    for (std::size_t i = 0; i < padded.size(); i += Block)
        MD5_Transform(&state, reinterpret_cast<const u8*>(&padded[i]));
    return {state.A, state.B, state.C, state.D};
}

// A container with the stream as its only chunk.
std::vector<u32> ContainerOf(std::span<const u32> tokens) {
    constexpr u32 ContainerTag = 0x43425844, CodeTag = 0x58454853;  // "DXBC", "SHEX"
    constexpr u32 Version = 1, ChunkCount = 1, ChunkOffset = 36, ChunkHead = 8;
    const u32 size = static_cast<u32>(tokens.size_bytes());
    std::vector<u32> body{Version, ChunkOffset + ChunkHead + size, ChunkCount, ChunkOffset, CodeTag, size};
    body.insert(body.end(), tokens.begin(), tokens.end());
    std::vector<u32> container{ContainerTag};
    std::ranges::copy(ChecksumOf(body), std::back_inserter(container));
    container.insert(container.end(), body.begin(), body.end());
    return container;
}

}  // namespace

testing::AssertionResult IsValidShader(std::span<const u32> tokens, std::string* listing) {
    std::string folder = testing::TempDir() + "shader-XXXXXX";
    if (mkdtemp(folder.data()) == nullptr) return testing::AssertionFailure() << "no folder " << folder;
    const std::vector<u32> container = ContainerOf(tokens);
    std::ofstream(folder + "/in", std::ios::binary)
        .write(reinterpret_cast<const char*>(container.data()), std::ssize(container) * 4);

    // The translator skips much that it does not know, and reports that only if this variable is set.
    const std::string there = "cd " + Quoted(folder) + " && ";
    const CommandResult check = RunCommand(
        there + "VKD3D_SHADER_DEBUG=fixme vkd3d-compiler -o out in && spirv-val --target-env vulkan1.0 out");
    if (listing != nullptr) *listing = RunCommand(there + "spirv-dis out").output;
    std::filesystem::remove_all(folder);
    if (check.hasSucceeded && check.output.empty()) return testing::AssertionSuccess();
    return testing::AssertionFailure() << check.output;
}

}  // namespace sim
