#pragma once

#include "base/handle.h"
#include "ml/creation_request.h"
#include "ml/parameters.h"

namespace BRIVO {

class CommandList;
struct Device;

// The parameters of an initialization or an execution: a GPU descriptor handle for each resource in the
// stage's list.
class MetaCommandResources {
  public:
    MetaCommandResources(const void* handles, bool isSizeKnown)
        : handles_(handles), isSizeKnown_(isSizeKnown) {}

    // Returns the low half of the resource's handle, for MlKernelDispatch::surfaces.
    u32 operator[](std::size_t index) const { return base::Load<u32>(handles_, index * sizeof(u64)); }
    bool IsBound(std::size_t index) const { return base::Load<u64>(handles_, index * sizeof(u64)) != 0; }
    // Throws E_INVALIDARG for a null handle, unless the caller did not state the size of its parameters.
    void RequireBound(std::size_t index) const {
        if (isSizeKnown_ && !IsBound(index)) throw Exception(E_INVALIDARG);
    }

  private:
    const void* handles_;
    bool isSizeKnown_;
};

// The bytes that each resource needs, in the order of a stage's list.
using RequiredSizes = std::array<u64, 13>;

// One machine-learning operator with all its kernels. The constructor that `Operator::create` calls takes
// (const OperatorParameters&, Device&, const CreationRequest&) and throws if the driver does not support the
// operator. Several command lists may record the same object at once, so recording changes nothing in it
// except atomics.
class MetaCommand {
  public:
    virtual ~MetaCommand() = default;
    MetaCommand(const MetaCommand&) = delete;
    MetaCommand& operator=(const MetaCommand&) = delete;

    const OperatorParameters& Parameters() const { return parameters_; }
    // The size of the parameters of an initialization or an execution.
    std::size_t ParameterBytes(ddi::MetaCommandStage stage) const {
        return parameters_.Of(stage).size() * sizeof(u64);
    }

    // The sizes of all resources of a stage. Never called for the creation stage.
    virtual RequiredSizes GetRequiredParameterInfo(ddi::MetaCommandStage stage) const = 0;
    // How many sizes GetRequiredParameterInfo returns for the stage.
    virtual std::size_t SizeCount(ddi::MetaCommandStage stage) const { return parameters_.Of(stage).size(); }
    virtual void Initialize(CommandList&, MetaCommandResources) const {}
    virtual void Execute(CommandList& list, MetaCommandResources resources) const = 0;
    // Called before the destructor, which could not report a failure. Releases the main kernel first.
    virtual HRESULT ReleaseKernels() { return S_OK; }

  protected:
    explicit MetaCommand(const OperatorParameters& parameters) : parameters_(parameters) {}

  private:
    const OperatorParameters& parameters_;
};

// The command-list entries for meta-commands.
void InitializeMetaCommand(CommandList& list, const MetaCommand& command, const void* parameters,
                           std::size_t size);
void ExecuteMetaCommand(CommandList& list, const MetaCommand& command, const void* parameters,
                        std::size_t size);
// How many bytes of an execution's parameters a bundle has to keep.
std::size_t KeptParameterBytes(const HandleRecord* command, const void* parameters, std::size_t size);

}  // namespace BRIVO
