#include "tests/ml/mutation.h"

#include "base/bytes.h"

namespace ml_test {

namespace {

u64 OtherValue(u64 value, std::mt19937& random) {
    constexpr u64 Word = u64{1} << 32;
    const u64 values[] = {0, 0, 1, 2, 3, 5, 6, value - 1, value + 1, 2 * value,
                          // Multiplied or cut to 32 bits, most of these become something small.
                          1 << 16, Word / 4, Word / 2, Word - 1, Word, Word + value, (u64{1} << 62) + value,
                          u64{1} << 63, 0 - value, ~u64{0}};
    return values[random() % std::size(values)];
}

}  // namespace

Mutator::Mutator(const std::vector<ddi::MetaCommandParameterDesc>& parameters) {
    for (const ddi::MetaCommandParameterDesc& parameter : parameters) {
        const std::u16string_view wide = parameter.Name;
        const std::string name(wide.begin(), wide.end());
        const std::string last = name.substr(name.rfind('.') + 1);
        const std::string kind = last.substr(0, last.find('['));
        // Activations stay unchanged: each takes another run of the compiler, and none affects which memory
        // is accessed.
        const bool isActivation = name.find("Activation") != std::string::npos;
        if (parameter.Type != ddi::MetaCommandParameterType::Uint64 || isActivation) continue;
        const bool isMinor = last.ends_with("[4]") || kind.find("Alignment") != std::string::npos;
        fields_.insert(fields_.end(), isMinor ? 1 : 4, {name, kind, parameter.StructureOffset});
    }
}

std::string Mutator::Mutate(std::vector<u8>& description, u32 seed) const {
    std::mt19937 random(seed);
    std::string changes;
    for (u32 left = 1 + random() % 3; left > 0; --left) {
        const Field& chosen = fields_[random() % fields_.size()];
        const u64 before = base::Load<u64>(description.data(), chosen.offset);
        const u64 after = OtherValue(before, random);
        const bool othersFollow = random() % 3 == 0;
        for (const Field& field : fields_) {
            const bool isChosen =
                field.offset == chosen.offset || (othersFollow && field.kind == chosen.kind);
            if (!isChosen || before == after || base::Load<u64>(description.data(), field.offset) != before)
                continue;
            base::Store<u64>(description.data(), field.offset, after);
            changes += " " + field.name + " = " + std::to_string(after);
        }
    }
    return changes;
}

}  // namespace ml_test
