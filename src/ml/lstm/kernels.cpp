#include "ml/lstm/kernels.h"

#include <bit>
#include <cstring>

#include "ml/kernels/kernel_texts.h"

namespace BRIVO {

namespace {

struct LstmGemmKey {
    std::array<u8, PackedSize<LstmCreateDesc>()> description;
    u32 FirstStep;
    u64 BuildingBackward;  // always 0: both directions share this kernel
};
static_assert(sizeof(LstmGemmKey) == 1976);

// The weights, the recurrence and the bias are left out: of them, this kernel uses only sizes that the
// outputs have too.
struct LstmEltKey {
    MetaCommandTensorDesc InputDesc;
    MetaCommandOptionalTensorDesc HiddenInitDesc;
    MetaCommandOptionalTensorDesc CellMemInitDesc;
    MetaCommandOptionalTensorDesc SingleOutputDesc;
    MetaCommandOptionalTensorDesc SequenceOutputDesc;
    MetaCommandOptionalTensorDesc CellSingleOutputDesc;
    TensorDataType Precision;
    MetaCommandActivation Activation[LstmActivationsOfDirection];
    u64 ClipThresholdBits;
    u64 UseClipThreshold;
    u64 CoupleInputForget;
    u64 BindFlags;
    u64 BuildingBackward;
    LstmDirection Direction;
    u64 FirstStep;
};
static_assert(sizeof(LstmEltKey) == 1112);

LstmEltKey LstmEltKeyOf(const LstmCreateDesc& lstm, LstmStep step, u32 direction) {
    const LstmAttributes attributes = lstm.Attributes;
    const MetaCommandActivation* used = attributes.Activation + direction * LstmActivationsOfDirection;
    const bool clips = attributes.UseClipThreshold != 0;
    return {.InputDesc = lstm.InputDesc,
            .HiddenInitDesc = lstm.HiddenInitDesc,
            .CellMemInitDesc = lstm.CellMemInitDesc,
            .SingleOutputDesc = lstm.SingleOutputDesc,
            .SequenceOutputDesc = lstm.SequenceOutputDesc,
            .CellSingleOutputDesc = lstm.CellSingleOutputDesc,
            .Precision = attributes.Precision,
            .Activation = {used[0], used[1], used[2]},
            .ClipThresholdBits = clips ? std::bit_cast<u32>(attributes.ClipThreshold) : 0,
            .UseClipThreshold = attributes.UseClipThreshold,
            .CoupleInputForget = attributes.CoupleInputForget,
            .BindFlags = attributes.BindFlags,
            .BuildingBackward = direction != 0 || attributes.Direction == LstmDirection::Backward,
            .Direction = attributes.Direction,
            .FirstStep = step == LstmStep::First};
}

}  // namespace

MlKernel BuildLstmGemmKernel(Device& device, const LstmCreateDesc& lstm, LstmStep step) {
    LstmGemmKey key{.FirstStep = step == LstmStep::First};
    std::memcpy(key.description.data(), &lstm, key.description.size());
    return {device, kernel_text::lstm_gemm(), MlKernel::KeyOf(key),
            [&] { return FormatLstmGemmKernelOptions(lstm, step); }};
}

MlKernel BuildEtlGemmKernel(Device& device, const LstmCreateDesc& lstm, LstmStep step, u32 direction) {
    const LstmEltKey key = LstmEltKeyOf(lstm, step, direction);
    return {device, kernel_text::lstm_elt(), MlKernel::KeyOf(key),
            [&] { return FormatLstmEltKernelOptions(lstm, step, direction); }};
}

}  // namespace BRIVO
