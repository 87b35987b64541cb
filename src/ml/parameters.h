#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "ddi/meta_commands.h"

// The parameter lists, by which applications lay out their parameter structures. They mirror those
// structures: records within records, fields without gaps.

namespace BRIVO {

// A single parameter, or a record of several. If `length` is not 0, an array of them.
struct ParameterField {
    std::string_view name;
    u32 length = 0;
    ddi::MetaCommandParameterType type = ddi::MetaCommandParameterType::Uint64;
    ddi::MetaCommandParameterFlags flags = ddi::MetaCommandParameterFlags::Input;
    const ParameterField* members = nullptr;
    std::size_t memberCount = 0;
};
using ParameterFields = std::span<const ParameterField>;

// The lists of an operator's three stages.
struct OperatorParameters {
    ParameterFields creation;
    ParameterFields initialization;
    ParameterFields execution;

    constexpr ParameterFields Of(ddi::MetaCommandStage stage) const {
        if (stage == ddi::MetaCommandStage::Creation) return creation;
        return stage == ddi::MetaCommandStage::Initialization ? initialization : execution;
    }
};

namespace parameter {

constexpr ParameterField Integer(std::string_view name, u32 length = 0) {
    return {name, length};
}
constexpr ParameterField Float(std::string_view name) {
    return {name, 0, ddi::MetaCommandParameterType::Float};
}
constexpr ParameterField Record(std::string_view name, ParameterFields members, u32 length = 0) {
    return {.name = name, .length = length, .members = members.data(), .memberCount = members.size()};
}
// Lists the members as if they were fields of the surrounding record: their names get no prefix of their own.
constexpr ParameterField Inline(ParameterFields members) {
    return Record("", members);
}

// Resources.
constexpr ParameterField In(std::string_view name) {
    return {name, 0, ddi::MetaCommandParameterType::GpuDescriptorHandle,
            ddi::MetaCommandParameterFlags::Input};
}
constexpr ParameterField Out(std::string_view name) {
    return {name, 0, ddi::MetaCommandParameterType::GpuDescriptorHandle,
            ddi::MetaCommandParameterFlags::Output};
}
constexpr ParameterField InOut(std::string_view name) {
    return {name, 0, ddi::MetaCommandParameterType::GpuDescriptorHandle,
            ddi::MetaCommandParameterFlags::InputOutput};
}
inline constexpr ParameterField Persistent = InOut("PersistentResource"),
                                Temporary = InOut("TemporaryResource");
// The only resource that operators of the first GUIDs get at initialization.
inline constexpr ParameterField OnlyPersistent[] = {Persistent};

inline constexpr ParameterField TensorFields[] = {Integer("DataType"),
                                                  Integer("Flags"),
                                                  Integer("DimensionCount"),
                                                  Integer("Size", 5),
                                                  Integer("Stride", 5),
                                                  Integer("StrideAlignment", 5),
                                                  Integer("BaseAlignmentInBytes"),
                                                  Integer("PhysicalSizeInElements")};
inline constexpr ParameterField LegacyTensorFields[] = {Integer("DataType"), Integer("Layout"),
                                                        Integer("Flags"),    Integer("DimensionCount"),
                                                        Integer("Size", 5),  Integer("Stride", 5)};
inline constexpr ParameterField ActivationFields[] = {Integer("Function"), Float("Params.first"),
                                                      Float("Params.second")};
inline constexpr ParameterField OptionalTensorFields[] = {Inline(TensorFields), Integer("IsNull")};
inline constexpr ParameterField OptionalLegacyTensorFields[] = {Inline(LegacyTensorFields),
                                                                Integer("IsNull")};
inline constexpr ParameterField OptionalActivationFields[] = {Inline(ActivationFields), Integer("IsNull")};

}  // namespace parameter

// A parameter list as the runtime gets it: records and arrays are resolved into single parameters, with one
// description for each.
class ParameterList {
  public:
    explicit ParameterList(ParameterFields fields);
    ParameterList(const ParameterList&) = delete;  // the descriptions point to the names
    ParameterList(ParameterList&&) = default;

    std::span<const ddi::MetaCommandParameterDesc> Descriptions() const { return descriptions_; }

  private:
    void Add(const std::string& prefix, ParameterFields fields);
    void AddElement(const std::string& name, const ParameterField& field);

    std::vector<std::u16string> names_;
    std::vector<ddi::MetaCommandParameterDesc> descriptions_;
    u32 size_ = 0;  // of the structure so far
};

}  // namespace BRIVO
