#include "shader/patch_tokens.h"

#include <span>

#include "base/bytes.h"

namespace BRIVO {

using namespace siblings;

namespace {

void NoteParameter(const DataParameterToken& token, KernelNeeds& needs) {
    switch (token.parameter) {
        case DataParameterToken::LocalSize:
        case DataParameterToken::GlobalSize:
        case DataParameterToken::GroupCount:
        case DataParameterToken::EnqueuedLocalSize:
            needs.workSizes.push_back(token);
            break;
        case DataParameterToken::StatefulBuffer:
            needs.hasStatefulBuffers = true;
            break;
    }
}

}  // namespace

KernelNeeds ScanKernelPatchTokens(const KernelBinaryRecord& kernel) {
    KernelNeeds needs;
    if (kernel.patchTokens.data == nullptr) return needs;
    std::span<const u8> rest(kernel.patchTokens.data, kernel.patchTokens.count);
    while (rest.size() >= sizeof(PatchToken)) {
        const auto token = base::Load<PatchToken>(rest.data());
        if (token.size < sizeof token || token.size > rest.size()) break;
        if (token.type == PatchToken::DataParameter && token.size >= sizeof(DataParameterToken)) {
            NoteParameter(base::Load<DataParameterToken>(rest.data()), needs);
        } else if (token.type == PatchToken::ThreadPayload && token.size >= sizeof(ThreadPayloadToken)) {
            needs.argumentsComeFirst = base::Load<ThreadPayloadToken>(rest.data()).argumentsComeFirst != 0;
        } else if (token.type == PatchToken::StatelessBuffer) {
            needs.hasStatelessBuffers = true;
        }
        rest = rest.subspan(token.size);
    }
    return needs;
}

}  // namespace BRIVO
