#include "sim/modules/OmniBridgeModule64.dll/clang.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iomanip>
#include <sstream>

#include "base/bytes.h"
#include "base/hash.h"
#include "sim/modules/OmniBridgeModule64.dll/signature.h"

namespace sim::opencl {

namespace {

namespace fs = std::filesystem;
using Words = std::vector<std::string>;

// The build provides KERNEL_FLAGS, with which the built-in functions were compiled too. They insert a call
// before every load and store, to a function of work_group.cpp.
constexpr const char* OpenClFlags =
    KERNEL_FLAGS " -finclude-default-header -fdeclare-opencl-builtins -Dcl_khr_subgroup_shuffle=1";
// The last -x takes effect.
constexpr const char* KzFlags = KERNEL_FLAGS " -x c++ -std=c++20 -fno-rtti";
constexpr const char* CommonFlags =
    " -emit-obj"
    // `restrict` is ignored, because other work-items may change such memory at a barrier. Vectors need no
    // alignment, as on a GPU.
    " -Drestrict= -D__restrict= -fmax-type-align=4"
    " -mllvm -asan-instrumentation-with-call-threshold=0 -mllvm -asan-stack=0 -mllvm -asan-globals=0"
    // Starting clang takes longer than most compiles, so the one run also prints the kernel's signature.
    " -mllvm -print-before=annotation2metadata";

std::string ReadFile(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return std::move(text).str();
}

void WriteFile(const fs::path& path, std::string_view bytes) {
    if (!(std::ofstream(path, std::ios::binary) << bytes << std::flush))
        throw CompileError("Cannot write " + path.string());
}

// Splits at blanks, but not inside quotes.
Words Split(std::string_view text) {
    std::istringstream stream{std::string(text)};
    Words words;
    for (std::string word; stream >> std::quoted(word, '"', '\0');) words.push_back(word);
    return words;
}

bool IsForKzCodeGenerator(const std::string& word) {
    return word == "-kzc" || word == "-kz-codegen" || word == "-mKZ_no_debug" ||
           word == "-Qunused-arguments" || word.starts_with("-mcpu=") || word.starts_with("-Qxkz_");
}

// Keeps the options that matter on the host: not those for the KZ code generator, nor folders.
Words OptionsForClang(std::string_view options) {
    const Words words = Split(options);
    Words kept;
    for (std::size_t i = 0; i < words.size(); ++i) {
        const std::string& word = words[i];
        if (word == "-I") {
            ++i;
        } else if (word == "-D" && i + 1 < words.size()) {
            kept.push_back(word + words[++i]);
        } else if (word.starts_with("-D") || word.starts_with("-cl-")) {
            kept.push_back(word);
        } else if (!IsForKzCodeGenerator(word)) {
            throw CompileError("Unknown option " + word);
        }
    }
    return kept;
}

// How the texts of one language are compiled.
struct Toolchain {
    Words arguments;
    u64 hash;  // of all that goes into a kernel besides its text and options
};

u64 HashOfToolchain(const std::string& flags, std::initializer_list<const char*> files) {
    std::string all = flags + std::to_string(sizeof(KernelBinary));
    for (const char* file : files) all += ReadFile(file);
    return CityHash64(all.data(), all.size());
}

Toolchain OpenClToolchain() {
    const std::string flags = OpenClFlags + std::string(CommonFlags);
    Words arguments = Split(flags);
    arguments.insert(arguments.end(),
                     {"-internal-isystem", CLANG_HEADERS, "-mlink-builtin-bitcode", BUILTINS_FILE});
    return {arguments, HashOfToolchain(flags, {BUILTINS_FILE, WORK_GROUP_FILE})};
}

Toolchain KzToolchain() {
    const std::string flags = KzFlags + std::string(CommonFlags);
    Words arguments = Split(flags);
    std::erase_if(arguments, [](const std::string& word) { return word.starts_with("-cl-std="); });
    arguments.insert(arguments.end(), {"-I", LIBRARY_FOLDER "/include"});
    return {arguments, HashOfToolchain(flags, {WORK_GROUP_FILE, LIBRARY_FOLDER "/include/kz/kz.h",
                                               LIBRARY_FOLDER "/include/kz/kztl.h"})};
}

const Toolchain& ToolchainFor(std::string_view text) {
    static const Toolchain openCl = OpenClToolchain(), kz = KzToolchain();
    return text.find("#include <kz/") != text.npos ? kz : openCl;
}

LibraryName NameOf(std::string_view text, const Words& options) {
    std::string all = std::to_string(ToolchainFor(text).hash) + '\0' + std::string(text);
    for (const std::string& option : options) all += '\0' + option;
    const auto hash = CityHashCrc256(all.data(), all.size());
    return {{hash[0], hash[1]}};
}

// The temporary folder of one compile. Its results are moved out of it when they are complete.
class CompileFolder {
  public:
    CompileFolder() {
        fs::create_directories(KERNEL_CACHE_FOLDER);
        std::string pattern = KERNEL_CACHE_FOLDER "/compiling-XXXXXX";
        if (mkdtemp(pattern.data()) == nullptr) throw CompileError("Cannot create " + pattern);
        folder_ = pattern;
    }
    ~CompileFolder() {
        std::error_code ignored;
        fs::remove_all(folder_, ignored);
    }

    fs::path operator/(const char* name) const { return folder_ / name; }

    // Returns what the program prints.
    std::string Run(Words command) const {
        std::vector<char*> arguments;
        for (std::string& word : command) arguments.push_back(word.data());
        arguments.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addchdir_np(&actions, folder_.c_str());
        posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, "output", O_WRONLY | O_CREAT | O_TRUNC,
                                         0600);
        pid_t child;
        const int error = posix_spawn(&child, arguments[0], &actions, nullptr, arguments.data(), environ);
        posix_spawn_file_actions_destroy(&actions);
        if (error != 0) throw CompileError("Cannot start " + command[0]);

        int status = -1;
        while (waitpid(child, &status, 0) == -1 && errno == EINTR) {}
        const std::string output = ReadFile(folder_ / "output");
        if (status != 0) throw CompileError(command[0] + " failed:\n" + output);
        return output;
    }

  private:
    fs::path folder_;
};

void Build(const LibraryName& library, std::string_view text, const Words& options) {
    const CompileFolder folder;
    WriteFile(folder / "kernel.cl", text);
    Words command{CLANG_PROGRAM};
    for (const Words& more : {ToolchainFor(text).arguments, options})
        command.insert(command.end(), more.begin(), more.end());
    command.insert(command.end(), {"kernel.cl", "-o", "kernel.o"});
    KernelSignature signature = ReadSignature(folder.Run(command));
    folder.Run({LINKER_PROGRAM, "-shared", "-z", "noexecstack", "--defsym=Kernel=\"" + signature.name + '"',
                "kernel.o", WORK_GROUP_FILE, "-o", "kernel.so"});

    signature.binary.library = library;
    WriteFile(folder / "binary", {reinterpret_cast<const char*>(&signature.binary), sizeof signature.binary});
    fs::rename(folder / "kernel.so", library.Path(".so"));
    fs::rename(folder / "binary", library.Path(".binary"));
}

}  // namespace

KernelBinary CompileForHost(std::string_view text, std::string_view options,
                            std::atomic<unsigned>& clangRuns) {
    text = text.substr(0, text.find('\0'));
    const Words words = OptionsForClang(options);
    const LibraryName library = NameOf(text, words);
    std::string binary = ReadFile(library.Path(".binary"));
    if (binary.size() != sizeof(KernelBinary)) {
        ++clangRuns;
        Build(library, text, words);
        binary = ReadFile(library.Path(".binary"));
    }
    if (binary.size() != sizeof(KernelBinary)) throw CompileError("Cannot read " + library.Path(".binary"));
    return base::Load<KernelBinary>(binary.data());
}

u32 DefinedValue(std::string_view options, std::string_view macro, u32 absent) {
    const std::string start = "-D" + std::string(macro) + "=";
    u32 value = absent;
    for (const std::string& word : Split(options)) {
        if (word.starts_with(start)) value = static_cast<u32>(std::strtoul(&word[start.size()], nullptr, 10));
    }
    return value;
}

}  // namespace sim::opencl
