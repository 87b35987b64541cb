#include "ml/parameters.h"

namespace BRIVO {

ParameterList::ParameterList(ParameterFields fields) {
    Add("", fields);
    for (std::size_t i = 0; i < names_.size(); ++i) descriptions_[i].Name = names_[i].c_str();
}

void ParameterList::Add(const std::string& prefix, ParameterFields fields) {
    for (const ParameterField& field : fields) {
        const char* dot = prefix.empty() || field.name.empty() ? "" : ".";
        const std::string name = prefix + dot + std::string(field.name);
        if (field.length == 0) AddElement(name, field);
        for (u32 i = 0; i < field.length; ++i) AddElement(name + '[' + std::to_string(i) + ']', field);
    }
}

void ParameterList::AddElement(const std::string& name, const ParameterField& field) {
    using Type = ddi::MetaCommandParameterType;
    if (field.members != nullptr) return Add(name, {field.members, field.memberCount});
    const u32 state =
        field.type == Type::GpuDescriptorHandle ? ddi::MetaCommandParameterDesc::UnorderedAccess : 0;
    names_.emplace_back(name.begin(), name.end());
    descriptions_.push_back(
        {.Type = field.type, .Flags = field.flags, .RequiredResourceState = state, .StructureOffset = size_});
    size_ += field.type == Type::Float ? sizeof(f32) : sizeof(u64);
}

}  // namespace BRIVO
