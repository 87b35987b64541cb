#pragma once

#include "ddi/meta_commands.h"
#include "sim/device.h"

namespace sim {

// The GUIDs by which applications know the operators.
namespace guid {
// clang-format off
inline constexpr ddi::Guid LegacyConvolution{0x8D5FAE79, 0x108F, 0x42D7, {0xA9, 0x0A, 0x08, 0xDB, 0x67, 0xC8, 0x12, 0xB0}};
inline constexpr ddi::Guid LegacyGemm{0x88685729, 0x4AEF, 0x42F5, {0xB3, 0x55, 0xEC, 0x7E, 0xB2, 0xA3, 0xC8, 0x1C}};
inline constexpr ddi::Guid LegacyPooling{0x5428B5ED, 0x9F25, 0x4016, {0x80, 0x9D, 0x99, 0xB3, 0xE9, 0x8D, 0xBA, 0x86}};
inline constexpr ddi::Guid Convolution{0x17804D6B, 0xEBFE, 0x426F, {0x88, 0xFC, 0xFE, 0xA7, 0x2E, 0x3F, 0x33, 0x56}};
inline constexpr ddi::Guid Gemm{0x1E52EBAB, 0x25BA, 0x463A, {0xA2, 0x85, 0x0A, 0x78, 0x8E, 0xEF, 0x5D, 0x01}};
inline constexpr ddi::Guid Mvn{0x71FDE7BE, 0x1295, 0x4E13, {0x84, 0x7C, 0x40, 0x16, 0x45, 0xF8, 0x23, 0x5E}};
inline constexpr ddi::Guid Pooling{0xFAF24E4F, 0xC6D0, 0x418F, {0xAE, 0xE1, 0x3D, 0xAE, 0xC7, 0xB6, 0x29, 0x1B}};
inline constexpr ddi::Guid Lstm{0xDC6D11D0, 0x1264, 0x4DE4, {0xB6, 0x38, 0xB5, 0xBC, 0x22, 0xFC, 0x36, 0x1D}};
inline constexpr ddi::Guid DStorageCustom{0xCF72C406, 0x3DB8, 0x4FA4, {0xB9, 0x7D, 0x06, 0x49, 0x06, 0xCC, 0xEA, 0xEA}};
inline constexpr ddi::Guid Video{0x9C365CB6, 0xAF13, 0x49B6, {0xBA, 0x9C, 0x4B, 0x74, 0xE1, 0x0F, 0xCD, 0xE1}};
// clang-format on
}  // namespace guid

std::vector<ddi::MetaCommandParameterDesc> ParametersOf(const Device& device, const ddi::Guid& id,
                                                        ddi::MetaCommandStage stage);

class MetaCommand {
  public:
    MetaCommand(const Device& device, const ddi::Guid& id, const void* parameters, std::size_t size);
    ~MetaCommand();
    MetaCommand(const MetaCommand&) = delete;
    MetaCommand& operator=(const MetaCommand&) = delete;

    HRESULT Result() const { return result_; }  // of the creation
    BRIVO::HandleRecord* Handle() const { return memory_.Handle(); }

    // What RequiredSize returns if the driver reports no size.
    static constexpr u64 NoAnswer = ~u64{0};
    u64 RequiredSize(ddi::MetaCommandStage stage, u32 index) const;

  private:
    const Device& device_;
    PrivateMemory memory_;
    HRESULT result_;
};

}  // namespace sim
