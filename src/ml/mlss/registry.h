#pragma once

#include "ml/mlss/selectors.h"
#include "ml/mlss/shader.h"

// The interface of the selection catalogue; see docs/meta_commands.md. If no kernel supports a description,
// the result is a null handle or an empty list: that is not a failure.

namespace BRIVO::MLSS {

// The catalogue's queries and results are the records with which an application asks for an operator's
// layouts (ml/layout_query.h).
template <class Description>
struct MlssQuery : MetaCommandLayoutQuery<Operand::Count> {
    Description Desc;
};
using MlssConvolutionQuery = MlssQuery<ConvolutionQueryDesc>;
using MlssGemmQuery = MlssQuery<GemmQueryDesc>;
using MlssCandidateTensor = TensorLayoutRequirements;
using MlssCandidate = LayoutSupportRecord<Operand::Count>;
using MlssCandidateList = MetaCommandLayoutQueryResult<Operand::Count>;

// Any number of threads may call the const methods at once.
class MlssSelectorRegistry {
  public:
    // Builds the catalogue if it is empty, and adds the selectors of its kernels after the existing ones.
    void BuildMlssSelectors(const MlssSettings& settings);
    // Keeps the catalogue.
    void ClearMlssSelectors() { selectors_.clear(); }

    const MlssKernelCatalogue& Catalogue() const { return catalogue_; }

    // Returns the shader of the first selector that takes the description.
    MlssShaderHandle SelectConvolutionShader(const MlssSettings& settings,
                                             const ConvolutionCreateDesc& desc) const;
    MlssShaderHandle SelectGemmShader(const MlssSettings& settings, const GemmCreateDesc& desc) const;

    // Lists a candidate for each combination of layouts that a selector takes, in the order of the selectors.
    void EnumerateConvolutionShaders(const MlssSettings& settings, const MlssConvolutionQuery& query,
                                     MlssCandidateList& list) const;
    void EnumerateGemmShaders(const MlssSettings& settings, const MlssGemmQuery& query,
                              MlssCandidateList& list) const;

  private:
    struct Registered {
        const Selector* selector;
        const MlssKernelEntry* entry;
    };
    struct Enumeration;

    const MlssKernelEntry* FirstAccepting(SelectorList list, const SelectionCase& each) const;
    MlssShaderHandle SelectGemmBasedShader(const MlssSettings& settings,
                                           const MlssConvolutionDesc& convolution) const;
    void EnumerateShaders(SelectorList list, SelectionCase each, const Enumeration& enumeration) const;

    MlssKernelCatalogue catalogue_;
    std::vector<Registered> selectors_;
};

}  // namespace BRIVO::MLSS
