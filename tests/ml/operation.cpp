#include "tests/ml/operation.h"

#include "ml/meta_command.h"
#include "sim/modules/kernel_compiler_control.h"
#include "sim/slots.h"
#include "tests/failures.h"
#include "tests/ml/mutation.h"

namespace ml_test {

namespace {

using testing::AnyOf;
using testing::Each;

constexpr u64 GuardBytes = 256;
constexpr u8 NanByte = 0xFF;
constexpr u32 DescriptorCount = 1024;

std::string ResourceName(const ddi::MetaCommandParameterDesc& parameter) {
    std::u16string_view name = parameter.Name;
    name.remove_suffix(std::string_view("Resource").size());
    return {name.begin(), name.end()};
}

}  // namespace

GuardedBuffer::GuardedBuffer(const sim::Device& device, u64 size, const sim::ViewHeap& heap, u32 view)
    : resource_(device, sim::DescribeBuffer(size + 2 * GuardBytes, ddi::ResourceFlags::UnorderedAccess),
                sim::UploadMemory),
      whole_(static_cast<u8*>(resource_.Map()), size + 2 * GuardBytes) {
    std::memset(whole_.data(), NanByte, whole_.size());
    heap.SetBufferToWrite(view, resource_, {GuardBytes / sizeof(u32), static_cast<u32>(size / sizeof(u32))});
    Remember();
}

GuardedBuffer::~GuardedBuffer() {
    resource_.Unmap();
}

std::span<u8> GuardedBuffer::Bytes() const {
    return whole_.subspan(GuardBytes, whole_.size() - 2 * GuardBytes);
}

void GuardedBuffer::Remember() {
    remembered_.assign(whole_.data(), whole_.data() + whole_.size());
    released_.clear();
}

void GuardedBuffer::Release(std::span<const u8> bytes) {
    const bool continues =
        !released_.empty() && released_.back().data() + released_.back().size() == bytes.data();
    if (!continues) return released_.push_back(bytes);
    released_.back() = {released_.back().data(), released_.back().size() + bytes.size()};
}

bool GuardedBuffer::IsIntact() const {
    std::vector<u8> expected = remembered_;
    for (const std::span<const u8> bytes : released_)
        std::memcpy(&expected[bytes.data() - whole_.data()], bytes.data(), bytes.size());
    return std::memcmp(expected.data(), whole_.data(), whole_.size()) == 0;
}

Views::Views(const sim::Device& device) : device_(device), heap_(device, DescriptorCount) {}

Views::View Views::NewBuffer(u64 size) {
    if (size == 0) return {};
    if (buffers_.size() == DescriptorCount) throw std::length_error("The heap is full.");
    const auto view = static_cast<u32>(buffers_.size());
    return {&buffers_.emplace_back(device_, size, heap_, view), heap_.GpuHandle(view)};
}

Operation::Operation(const sim::Device& device, Views& views, const ddi::Guid& id,
                     const std::vector<u8>& description)
    : views_(views), command_(device, id, description.data(), description.size()) {
    if (Failed(Result())) return;
    u32 index = 0;
    for (const auto& parameter : sim::ParametersOf(device, id, Stage::Execution)) {
        resources_.push_back({.name = ResourceName(parameter),
                              .size = command_.RequiredSize(Stage::Execution, index++),
                              .isWritten = parameter.Flags != ddi::MetaCommandParameterFlags::Input});
    }
    index = 0;
    for (const auto& parameter : sim::ParametersOf(device, id, Stage::Initialization)) {
        const std::size_t place = Find(ResourceName(parameter));
        const u64 size = command_.RequiredSize(Stage::Initialization, index++);
        EXPECT_THAT(size, AnyOf(0u, resources_[place].size))
            << resources_[place].name << " at initialization";
        initializationResources_.push_back({place, size != 0});
    }
}

std::size_t Operation::Find(std::string_view name) const {
    const auto resource = std::ranges::find(resources_, name, &Resource::name);
    if (resource == resources_.end()) throw std::out_of_range("There is no resource " + std::string(name));
    return resource - resources_.begin();
}

const Views::View& Operation::ViewOf(Resource& resource) {
    if (!resource.view) resource.view = views_.NewBuffer(resource.size);
    return *resource.view;
}

u64 Operation::RequiredSize(std::string_view resource) const {
    return resources_[Find(resource)].size;
}

u64 Operation::LargestRequiredSize() const {
    return std::ranges::max_element(resources_, {}, &Resource::size)->size;
}

std::span<u8> Operation::Bytes(std::string_view resource) {
    const GuardedBuffer* buffer = ViewOf(resources_[Find(resource)]).buffer;
    return buffer != nullptr ? buffer->Bytes() : std::span<u8>();
}

TensorData Operation::Output(std::string_view resource, const Tensor& tensor) {
    resources_[Find(resource)].tensor = tensor;
    return {tensor, Bytes(resource)};
}

TensorData Operation::Input(std::string_view resource, const Tensor& tensor, const Range& values) {
    const TensorData data = Output(resource, tensor);
    data.FillRandomly(static_cast<u32>(Find(resource)), values);
    return data;
}

std::vector<u64> Operation::Handles(Stage stage) {
    std::vector<u64> handles;
    if (stage == Stage::Initialization) {
        for (const auto& [place, isNeeded] : initializationResources_)
            handles.push_back(isNeeded ? ViewOf(resources_[place]).handle : 0);
        return handles;
    }
    for (Resource& resource : resources_) handles.push_back(ViewOf(resource).handle);
    for (const auto& [place, isNeeded] : initializationResources_) {
        if (resources_[place].tensor && resources_[place].tensor->IsManaged()) handles[place] = 0;
    }
    return handles;
}

void Operation::Record(slot::MetaCommandSlot entry, Stage stage, const sim::CommandList& list) {
    const std::vector<u64> handles = Handles(stage);
    list.Call(entry, command_.Handle(), handles.data(), handles.size() * sizeof(u64));
    for (Resource& resource : resources_) {
        GuardedBuffer* buffer = ViewOf(resource).buffer;
        if (buffer == nullptr) continue;
        buffer->Remember();
        if (!resource.isWritten) continue;
        if (!resource.tensor) {
            buffer->Release(buffer->Bytes());
        } else if (stage == Stage::Execution) {
            const TensorData data(*resource.tensor, buffer->Bytes());
            ForEachIndex(*resource.tensor, [&](const Index& index) { buffer->Release(data.Element(index)); });
        }
    }
}

void Operation::Initialize(const sim::CommandList& list) {
    Record(slot::InitializeMetaCommand, Stage::Initialization, list);
}

void Operation::Execute(const sim::CommandList& list) {
    Record(slot::ExecuteMetaCommand, Stage::Execution, list);
}

void Operation::ExpectIntact() const {
    for (const Resource& resource : resources_) {
        const bool isIntact =
            !resource.view || resource.view->buffer == nullptr || resource.view->buffer->IsIntact();
        EXPECT_TRUE(isIntact) << "bytes have changed in or around " << resource.name;
    }
}

MlTest::MlTest(const sim::FrontEnd& frontEnd)
    : ApplicationTest(frontEnd), views(std::in_place, app->device) {}

void MlTest::Restart(const sim::FrontEnd& frontEnd) {
    views.reset();
    StartOn(frontEnd);
    views.emplace(app->device);
}

std::vector<sim::Dispatch> MlTest::RunAlone(Operation& operation,
                                            void (Operation::*record)(const sim::CommandList&)) {
    const sim::CommandList list = NewList();
    views->BindTo(list);
    (operation.*record)(list);
    const sim::Gpu& gpu = Run(list);
    operation.ExpectIntact();
    return gpu.dispatches;
}

std::vector<sim::Dispatch> MlTest::InitializeAndExecute(Operation& operation) {
    Initialize(operation);
    return Execute(operation);
}

std::vector<HRESULT> MlTest::ErrorsWithout(Operation& operation, std::size_t resource) const {
    std::vector<u64> handles = operation.Handles(Stage::Execution);
    handles.at(resource) = 0;
    const sim::CommandList list = NewList();
    list.Call(slot::ExecuteMetaCommand, operation.Command().Handle(), handles.data(),
              handles.size() * sizeof(u64));
    return list.TakeErrors();
}

void MlTest::ExpectMutationsRefusedOrHarmless(const ddi::Guid& id,
                                              const std::vector<std::vector<u8>>& descriptions, u32 count) {
    constexpr u64 LargestRun = 1 << 16;
    const Mutator mutator(sim::ParametersOf(app->device, id, Stage::Creation));
    u32 refusals = 0, runs = 0;
    for (u32 seed = 0; seed < count && !HasFailure(); ++seed) {
        std::vector<u8> description = descriptions[seed % descriptions.size()];
        SCOPED_TRACE("seed " + std::to_string(seed) + ":" + mutator.Mutate(description, seed));
        {
            Operation operation(app->device, *views, id, description);
            if (Failed(operation.Result())) {
                EXPECT_THAT(operation.Result(), AnyOf(DXGI_ERROR_UNSUPPORTED, E_INVALIDARG));
                ++refusals;
            } else if (operation.LargestRequiredSize() <= LargestRun) {
                InitializeAndExecute(operation);
                ++runs;
            }
        }
        views->Clear();
    }
    EXPECT_GT(refusals, count / 10);
    EXPECT_GT(runs, count / 20);
}

void MlTest::ExpectFailuresLeaveNothing(const ddi::Guid& id, const std::vector<u8>& description) {
    views.reset();
    HRESULT result = S_OK;
    const auto scenario = [&] {
        sim::ProvideShaderCache(app->device);
        runtime.shaderCache.clear();
        const sim::MetaCommand command(app->device, id, description.data(), description.size());
        result = command.Result();
        EXPECT_THAT(result, AnyOf(S_OK, E_OUTOFMEMORY, E_FAIL));
        if (Failed(result)) {
            EXPECT_EQ(command.Handle()->object, nullptr);
            return;
        }
        const sim::CommandList list = NewList();
        if (Failed(list.Result()) || !list.TakeErrors().empty()) return;
        const std::vector<u64> handles(std::tuple_size_v<RequiredSizes>, 0x100);  // the list never runs
        for (const auto entry : {slot::InitializeMetaCommand, slot::ExecuteMetaCommand})
            list.Call(entry, command.Handle(), handles.data(), handles.size() * sizeof(u64));
        EXPECT_THAT(list.TakeErrors(), Each(E_OUTOFMEMORY));
    };
    FailEachCallback(scenario);
    FailEachAllocation(scenario);

    const sim::FailureKind kind = sim::FailingCalls("call of the compiler module", sim::KernelCompiler());
    sim::FailEachInTurn(kind, [&](u64 n) {
        StartOn();
        kind.begin(n);
        scenario();
        const bool hasFailed = kind.end();
        // If creation has succeeded, the failed call is a release, and the driver reports its failure.
        EXPECT_EQ(runtime.TakeErrors(app->device.RuntimeHandle()),
                  std::vector(hasFailed && result == S_OK, E_FAIL));
        EXPECT_TRUE(hasFailed || result == S_OK);
        Stop();
        sim::ExpectClean(runtime);
        EXPECT_EQ(sim::KernelCompiler().Problems(), "");
        return hasFailed;
    });
    Restart();
}

}  // namespace ml_test
