#include "resources/extension_request.h"

#include <algorithm>
#include <string_view>

#include "core/adapter.h"
#include "core/device.h"
#include "passes/reported_failure.h"

namespace BRIVO {

namespace {

constexpr u32 ExtensionInterfaceVersion = 0x1000002;
constexpr u32 DriverBuild = 1;
constexpr char DriverVersion[14] = "1.0.0.1";

struct RequestHeader {
    u32 function;  // 0 asks what the driver can do
    char marker[8];
    char kind[8];
    char tag[4];
    u32 size;
    HRESULT result;

    bool Is(std::string_view expectedKind, std::string_view expectedTag) const {
        return std::string_view(marker, sizeof marker) == "DX12ORVX" &&
               std::string_view(kind, sizeof kind) == expectedKind &&
               std::string_view(tag, sizeof tag) == expectedTag;
    }
    bool CallsFunction() const { return Is("RESCEXTN", "FUNC") || Is("RESCEXTN", "FU02"); }
};
static_assert(sizeof(RequestHeader) == ExtensionRequest::PayloadOffset);

constexpr struct {
    u32 function;
    u32 minSize;
} Functions[] = {
    {ExtensionFunction::PipelineState, 312}, {ExtensionFunction::Shader, 56},
    {ExtensionFunction::Queue, 48},          {ExtensionFunction::PipelineState2, 136},
    {ExtensionFunction::Queue2, 48},         {ExtensionFunction::Shader2, 56},
    {ExtensionFunction::MipCount, 56},
};

// Applications may know these functions; this driver does not have them.
constexpr struct {
    u32 first, last;
} AbsentFunctions[] = {{4, 8}, {14, 17}, {10001, 10005}, {10011, 10014}, {10020, 10021}};

thread_local std::optional<ExtensionRequest> pendingRequest;
thread_local bool isTakenByLayout = false;

void DescribeGpu(const Device& device, u8* answer) {
    const auto& units = device.switches.unitCounts;
    const u32 words[] = {
        units[0], units[1], device.adapter.block.platform.platformCode, device.switches.engineCount,
        units[2], units[3]};
    std::memcpy(answer, words, sizeof words);
}

// Answers a request for capabilities, in its first or second form. Returns false for any other request.
bool AnswerCapabilities(const Device& device, const RequestHeader& header, u8* request) {
    constexpr u32 SizeOfFirst = 108, SizeOfSecond = 256, LargerGpu = 1210;
    const ddi::FrontEndAdapterBlock& block = device.adapter.block;
    if (header.Is("CAPSEXTN", "FUNC") && header.size >= SizeOfFirst) {
        base::Store<u32>(request, 36, ExtensionInterfaceVersion);
        base::Store<u32>(request, 40, DriverBuild);
        DescribeGpu(device, request + 44);
        return true;
    }
    if (header.Is("CAPSEXTN", "FU02") && header.size >= SizeOfSecond) {
        base::Store<u32>(request, 44, block.platform.platformCode == LargerGpu ? 3 : 1);
        base::Store<u32>(request, 48, 4);
        base::Store<u32>(request, 52, 0);
        base::Store<u32>(request, 68, DriverBuild);
        std::memcpy(request + 72, DriverVersion, sizeof DriverVersion);
        DescribeGpu(device, request + 104);
        return true;
    }
    return false;
}

HRESULT SetPendingExtensionRequest(const std::shared_ptr<ExtensionPages>& pages,
                                   const RequestHeader& header) {
    for (const auto& known : Functions) {
        if (known.function != header.function) continue;
        if (header.size < known.minSize) return E_OUTOFMEMORY;
        pendingRequest.emplace(pages, header.function);
        isTakenByLayout = false;
        return S_OK;
    }
    const bool isAbsent = std::any_of(
        std::begin(AbsentFunctions), std::end(AbsentFunctions),
        [&](const auto& range) { return header.function >= range.first && header.function <= range.last; });
    return isAbsent ? E_OUTOFMEMORY : E_INVALIDARG;
}

}  // namespace

const std::optional<ExtensionRequest>& PendingExtensionRequest() {
    static constexpr std::optional<ExtensionRequest> None;
    return passes::IsPassCalling() ? None : pendingRequest;
}

void DropExtensionRequest() {
    pendingRequest.reset();
}

bool IsRequestPendingForGraphicsPipeline() {
    const auto& request = PendingExtensionRequest();
    return request && (request->Function() == ExtensionFunction::PipelineState ||
                       request->Function() == ExtensionFunction::PipelineState2);
}

bool IsRequestPendingForComputePipeline() {
    const auto& request = PendingExtensionRequest();
    return request && (request->Function() == ExtensionFunction::Shader ||
                       request->Function() == ExtensionFunction::Shader2);
}

const ExtensionRequest* TakeExtensionRequestForLayout() {
    return IsRequestPendingForGraphicsPipeline() && !std::exchange(isTakenByLayout, true) ? &*pendingRequest
                                                                                          : nullptr;
}

std::optional<ExtensionRequest> TakeExtensionRequestForPipeline() {
    return IsRequestPendingForGraphicsPipeline() ? std::exchange(pendingRequest, std::nullopt) : std::nullopt;
}

void ProcessExtensionCall(Device& device, const std::shared_ptr<ExtensionPages>& pages) {
    u8* request = pages->Data();
    const auto header = base::Load<RequestHeader>(request);
    HRESULT result = S_OK;
    if (header.function == 0) {
        if (!AnswerCapabilities(device, header, request)) return;
        if (!device.hasReportedCapabilities.exchange(true)) DropExtensionRequest();
    } else {
        if (!header.CallsFunction()) return;
        result = SetPendingExtensionRequest(pages, header);
    }
    base::Store<HRESULT>(request, offsetof(RequestHeader, result), result);
}

// Accepts the value of a `CommandListValue` request, but nothing in this driver depends on it.
void ProcessCopiedExtensionCall(const ExtensionPages& pages) {
    const auto header = base::Load<RequestHeader>(pages.Data());
    if (!header.CallsFunction()) throw Exception(E_INVALIDARG);
    const bool isKnown =
        header.function == ExtensionFunction::CommandListValue && header.size >= sizeof header + sizeof(u64);
    base::Store<HRESULT>(pages.Data(), offsetof(RequestHeader, result), isKnown ? S_OK : E_OUTOFMEMORY);
}

}  // namespace BRIVO
