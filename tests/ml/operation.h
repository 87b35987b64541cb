#pragma once

#include <deque>

#include "sim/meta_command.h"
#include "tests/compute.h"
#include "tests/fixture.h"
#include "tests/ml/tensors.h"

namespace ml_test {

using Stage = ddi::MetaCommandStage;

// A buffer whose view has exactly the requested size, between two guard areas that nothing may write. At
// first, all of it reads as NaN in either precision.
class GuardedBuffer {
  public:
    GuardedBuffer(const sim::Device& device, u64 size, const sim::ViewHeap& heap, u32 view);
    ~GuardedBuffer();

    std::span<u8> Bytes() const;
    // Remembers the present contents, which must not change from now on.
    void Remember();
    // Allows these bytes to change from now on.
    void Release(std::span<const u8> bytes);
    bool IsIntact() const;

  private:
    sim::Resource resource_;
    std::span<u8> whole_;
    std::vector<u8> remembered_;
    std::vector<std::span<const u8>> released_;
};

// The descriptor heap of a test, and buffers with views in it.
class Views {
  public:
    explicit Views(const sim::Device& device);

    struct View {
        GuardedBuffer* buffer;  // null, like the handle, for a size of 0
        u64 handle;
    };
    View NewBuffer(u64 size);
    void BindTo(const sim::CommandList& list) const { heap_.Bind(list); }
    void Clear() { buffers_.clear(); }

  private:
    const sim::Device& device_;
    sim::ViewHeap heap_;
    std::deque<GuardedBuffer> buffers_;
};

// One operator as an application uses it, which knows only what the driver's entries return: each resource
// has the size that the driver requires. Resources have the names of the parameter lists, without "Resource"
// at the end.
//
//     Operation gemm(app->device, views, sim::guid::Gemm, BytesOf(description));
//     const TensorData a = gemm.Input("A", description.ADesc), ...;
//     const TensorData output = gemm.Output("Output", description.OutputDesc);
//     InitializeAndExecute(gemm);
//     ExpectElements(output, [&](const Index& index) { ... a(n, c, h, w) ... });
class Operation {
  public:
    Operation(const sim::Device& device, Views& views, const ddi::Guid& id,
              const std::vector<u8>& description);

    HRESULT Result() const { return command_.Result(); }
    const sim::MetaCommand& Command() const { return command_; }
    u64 RequiredSize(std::string_view resource) const;  // at execution
    u64 LargestRequiredSize() const;

    // Fills the resource with random values. A managed resource is passed only to the initialization, or only
    // to the execution if the initialization has no parameter for it.
    TensorData Input(std::string_view resource, const Tensor& tensor, const Range& values = {});
    // Declares an output: execution may change the elements of the tensor, but not the gaps between them.
    // Undeclared outputs and the persistent and temporary resources may change everywhere.
    TensorData Output(std::string_view resource, const Tensor& tensor);
    std::span<u8> Bytes(std::string_view resource);

    // The parameters of a stage: a handle for each resource.
    std::vector<u64> Handles(Stage stage);
    void Initialize(const sim::CommandList& list);
    void Execute(const sim::CommandList& list);

    // Expects that the work recorded last has changed nothing that must not change.
    void ExpectIntact() const;

  private:
    struct Resource {
        std::string name;
        u64 size;
        bool isWritten;
        std::optional<Views::View> view = {};  // made when it is first needed
        std::optional<Tensor> tensor = {};
    };
    std::size_t Find(std::string_view name) const;
    const Views::View& ViewOf(Resource& resource);
    void Record(slot::MetaCommandSlot entry, Stage stage, const sim::CommandList& list);

    Views& views_;
    sim::MetaCommand command_;
    std::vector<Resource> resources_;  // in the order of the execution's parameters
    struct AtInitialization {
        std::size_t place;  // among `resources_`
        bool isNeeded;
    };
    std::vector<AtInitialization> initializationResources_;
};

class MlTest : public sim::ApplicationTest {
  protected:
    explicit MlTest(const sim::FrontEnd& frontEnd = {});

    // Starts a new application, on an adapter with this front end. Operations and lists must be destroyed
    // before.
    void Restart(const sim::FrontEnd& frontEnd = {});

    template <class Description>
    Operation Create(const ddi::Guid& id, const Description& description) {
        return {app->device, *views, id, BytesOf(description)};
    }

    // Record each stage into a list of its own, run it, and check what it has changed. Return the dispatches
    // of the last list.
    std::vector<sim::Dispatch> Initialize(Operation& operation) {
        return RunAlone(operation, &Operation::Initialize);
    }
    std::vector<sim::Dispatch> Execute(Operation& operation) {
        return RunAlone(operation, &Operation::Execute);
    }
    std::vector<sim::Dispatch> InitializeAndExecute(Operation& operation);
    // Returns the errors that a list reports if one resource of the execution is missing.
    std::vector<HRESULT> ErrorsWithout(Operation& operation, std::size_t resource) const;

    // Changes a few parameters of valid descriptions, `count` times. Creation must either refuse them or
    // return an operator that stays inside its resources, and each must happen several times.
    void ExpectMutationsRefusedOrHarmless(const ddi::Guid& id,
                                          const std::vector<std::vector<u8>>& descriptions, u32 count);
    // Makes each callback, allocation and call of the compiler module fail in turn during creation and
    // recording, and expects that nothing is left behind.
    void ExpectFailuresLeaveNothing(const ddi::Guid& id, const std::vector<u8>& description);

    std::optional<Views> views;

  private:
    std::vector<sim::Dispatch> RunAlone(Operation& operation,
                                        void (Operation::*record)(const sim::CommandList&));
};

}  // namespace ml_test
