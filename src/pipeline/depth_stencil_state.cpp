#include "base/table.h"
#include "pipeline/fixed_states.h"

namespace BRIVO {

using ddi::Comparison;
using ddi::DepthStencilDescription;
using ddi::StencilFaceDescription;

namespace {

using Function = CmdDepthStencil::Function;

// The GPU's codes for comparisons and stencil operations, indexed by the runtime's numbers for them.
constexpr u8 Functions[] = {Function::Never,    Function::Never,        Function::Less,
                            Function::Equal,    Function::LessEqual,    Function::Greater,
                            Function::NotEqual, Function::GreaterEqual, Function::Always};
constexpr u8 StencilOperations[] = {0, 0, 1, 2, 3, 4, 7, 5, 6};

enum class StencilReference { Any, Lowest, Highest };
enum class Outcome { Passes, Fails, Varies };

// The result of the stencil test, or `Varies` if it may depend on the contents of the stencil buffer.
Outcome OutcomeOf(u32 function, u8 readMask, StencilReference reference) {
    const auto when = [&](bool isDecided, Outcome outcome) {
        return isDecided || readMask == 0 ? outcome : Outcome::Varies;
    };
    switch (function) {
        case Comparison::Always:
            return Outcome::Passes;
        case Comparison::Never:
            return Outcome::Fails;
        case Comparison::LessEqual:
            return when(reference == StencilReference::Lowest, Outcome::Passes);
        case Comparison::GreaterEqual:
            return when(reference == StencilReference::Highest && readMask == 255, Outcome::Passes);
        case Comparison::Equal:
            return when(false, Outcome::Passes);
        case Comparison::Greater:
            return when(reference == StencilReference::Lowest, Outcome::Fails);
        case Comparison::Less:
            return when(reference == StencilReference::Highest, Outcome::Fails);
        case Comparison::NotEqual:
            return when(false, Outcome::Fails);
        default:
            return Outcome::Varies;
    }
}

bool FaceWrites(const DepthStencilDescription& description, const StencilFaceDescription& face,
                StencilReference reference) {
    const Outcome outcome = OutcomeOf(face.function, description.stencilReadMask, reference);
    const bool onFail = face.failOperation != ddi::StencilOperation::Keep;
    const bool onDepthFail = face.depthFailOperation != ddi::StencilOperation::Keep;
    const bool onPass = face.passOperation != ddi::StencilOperation::Keep;
    if (outcome == Outcome::Fails) return onFail;
    if (outcome == Outcome::Varies) return onFail || onDepthFail || onPass;
    const u32 depthFunction = description.depthEnable != 0 ? description.depthFunction : Comparison::Always;
    return (onDepthFail && depthFunction != Comparison::Always) ||
           (onPass && depthFunction != Comparison::Never);
}

bool WritesStencil(const DepthStencilDescription& description, StencilReference reference) {
    if (description.stencilEnable == 0 || description.stencilWriteMask == 0) return false;
    return (description.frontFaceEnable != 0 && FaceWrites(description, description.front, reference)) ||
           (description.backFaceEnable != 0 && FaceWrites(description, description.back, reference));
}

// Switches off a test that always passes, and depth writes if only equal depths pass.
void EncodeDepth(const DepthStencilDescription& description, CmdDepthStencil& command) {
    const u32 function = base::Translate(Functions, description.depthFunction);
    command.Put(CmdDepthStencil::DepthFunction, function);
    command.Put(CmdDepthStencil::TestsDepth, function != Function::Always);
    command.Put(
        CmdDepthStencil::WritesDepth,
        description.depthWriteMask == DepthStencilDescription::WriteAll && function != Function::Equal);
}

void EncodeFace(const StencilFaceDescription& face, const CmdDepthStencil::Face& fields,
                CmdDepthStencil& command) {
    command.Put(fields.function, base::Translate(Functions, face.function));
    command.Put(fields.fail, base::Translate(StencilOperations, face.failOperation));
    command.Put(fields.depthFail, base::Translate(StencilOperations, face.depthFailOperation));
    command.Put(fields.pass, base::Translate(StencilOperations, face.passOperation));
}

void EncodeStencil(const DepthStencilDescription& description, CmdDepthStencil& command) {
    command.Put(CmdDepthStencil::TestsStencil, true);
    command.Put(CmdDepthStencil::IsTwoSided, true);
    command.Put(CmdDepthStencil::WritesStencil, WritesStencil(description, StencilReference::Any));
    command.Put(CmdDepthStencil::FrontReadMask, description.stencilReadMask);
    command.Put(CmdDepthStencil::BackReadMask, description.stencilReadMask);
    command.Put(CmdDepthStencil::FrontWriteMask, description.stencilWriteMask);
    command.Put(CmdDepthStencil::BackWriteMask, description.stencilWriteMask);
    if (description.frontFaceEnable != 0) EncodeFace(description.front, CmdDepthStencil::Front, command);
    if (description.backFaceEnable != 0) EncodeFace(description.back, CmdDepthStencil::Back, command);
}

PreparedDepthStencil EncodeDepthStencilState(const DepthStencilDescription& description) {
    PreparedDepthStencil prepared{
        .stencilWritesRef0 = WritesStencil(description, StencilReference::Lowest),
        .stencilWritesRef255 = WritesStencil(description, StencilReference::Highest)};
    if (description.depthEnable != 0) EncodeDepth(description, prepared.command);
    if (description.stencilEnable != 0) EncodeStencil(description, prepared.command);
    return prepared;
}

}  // namespace

DepthStencilState::DepthStencilState(const Description& given)
    : description(given), prepared(EncodeDepthStencilState(given)) {}

}  // namespace BRIVO
