#include "sim/modules/OmniBridgeModule64.dll/signature.h"

#include "sim/modules/OmniBridgeModule64.dll/clang.h"

namespace sim::opencl {

namespace {

constexpr std::size_t NotFound = std::string_view::npos;

// Empty if `start` is not found.
std::string_view Between(std::string_view text, std::string_view start, std::string_view end) {
    const std::size_t found = text.find(start);
    if (found == NotFound) return {};
    text.remove_prefix(found + start.size());
    return text.substr(0, text.find(end));
}

// The kernel's line refers to a list as `!name !7`. The list itself follows further down, as `!7 = !{...}`.
std::string Metadata(std::string_view module, std::string_view kernel, const std::string& name) {
    const std::string number(Between(kernel, "!" + name + " ", " "));
    return number.empty() ? "" : std::string(Between(module, "\n" + number + " = !{", "}"));
}

KernelArgument ArgumentOf(std::string_view parameter) {
    if (parameter.starts_with("ptr ") && parameter.find("byval") == NotFound)
        return {KernelArgument::Buffer, 8};
    if (parameter.starts_with("i32 ")) return {KernelArgument::Integer, 4};
    if (parameter.starts_with("i64 ")) return {KernelArgument::Integer, 8};
    if (parameter.starts_with("float ")) return {KernelArgument::Real, 4};
    throw CompileError("A kernel cannot have the parameter " + std::string(parameter));
}

}  // namespace

KernelSignature ReadSignature(std::string_view module) {
    // The second is what KZ_KERNEL makes of a C++ function.
    constexpr std::string_view OpenClStart = "spir_kernel void @", KzStart = "define protected void @";
    const std::string_view start = module.find(OpenClStart) != NotFound ? OpenClStart : KzStart;
    const std::string_view kernel = Between(module, start, "\n");
    if (kernel.empty() || module.find(start) != module.rfind(start))
        throw CompileError("The source must have exactly one kernel.");
    constexpr std::string_view InLocalMemory = "i32 3";
    if (Metadata(module, kernel, "kernel_arg_addr_space").find(InLocalMemory) != NotFound)
        throw CompileError("A kernel cannot have a parameter in local memory.");

    KernelSignature signature{std::string(kernel.substr(0, kernel.find('(')))};
    KernelBinary& binary = signature.binary;
    for (std::string_view rest = Between(kernel, "(", ") #"); !rest.empty();) {
        if (binary.argumentCount == MaxArguments) throw CompileError("A kernel has too many parameters.");
        const std::size_t comma = rest.find(", ");
        binary.arguments[binary.argumentCount++] = ArgumentOf(rest.substr(0, comma));
        rest.remove_prefix(comma != NotFound ? comma + 2 : rest.size());
    }
    auto& [x, y, z] = binary.localSize;
    std::sscanf(Metadata(module, kernel, "reqd_work_group_size").c_str(), "i32 %u, i32 %u, i32 %u", &x, &y,
                &z);
    binary.usesBarrier = module.find("@OfferAndWait(") != NotFound;
    return signature;
}

}  // namespace sim::opencl
