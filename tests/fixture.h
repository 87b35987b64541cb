#pragma once

#include <functional>
#include <optional>

#include "sim/application.h"
#include "sim/testing.h"

// The fixtures of all test folders. A folder adds what only it needs in a class derived from one of them.

namespace sim {

// A machine with fresh sibling modules, and a runtime. The destructor expects that the driver has released
// all that it got from them and has broken none of their rules.
class SimulatorTest : public testing::Test {
  protected:
    SimulatorTest();
    ~SimulatorTest() override;

    // Reads GPU memory.
    template <class T>
    T Load(u64 address) {
        return runtime.kernel.Load<T>(address);
    }

    Machine machine;
    Runtime runtime;
};

// A SimulatorTest with an application that is ready to record. The application is destroyed after the members
// of derived fixtures. An error that the driver reports for the device fails the test, unless the test takes
// it with `Errors`.
class ApplicationTest : public SimulatorTest {
  protected:
    explicit ApplicationTest(const FrontEnd& frontEnd = {});
    ~ApplicationTest() override;

    // Ends the application, and starts another on an adapter with this front end. Everything that was made on
    // the device must be destroyed before.
    void StartOn(const FrontEnd& frontEnd = {});
    void Stop();

    CommandList NewList(ddi::CommandListType type = ddi::CommandListType::Commands) const;

    // Closes and executes lists, and expects no error. The GPU then holds the commands, draws and dispatches
    // of this run alone.
    const Gpu& Run(const CommandList& list);
    const Gpu& Run(std::initializer_list<const CommandList*> lists);
    // The commands of the last run that have this name.
    std::vector<KeptCommand> CommandsNamed(std::string_view name) const;
    // Returns the flags of all flushes after the last pipeline selection of the last run. This leaves out
    // those with which most lists begin.
    std::vector<u32> Flushes() const;

    // Returns the errors that the driver has reported for the device since the last call.
    std::vector<HRESULT> Errors();

    // Runs the scenario without failures, then again for each of its callbacks that can fail, with that one
    // failing. FailEachAllocation does the same with the driver's allocations. Each run has a new
    // application, which is made without failures, and must leave nothing behind.
    void FailEachCallback(const std::function<void()>& scenario, HRESULT result = E_OUTOFMEMORY);
    void FailEachAllocation(const std::function<void()>& scenario);

    std::optional<Application> app;

  private:
    // `run(n)` runs the scenario while the n-th callback or allocation fails, none if n is 0, and returns how
    // many there were.
    void FailEach(const char* what, const std::function<u64(u64 n)>& run);

    FrontEnd frontEnd_;
};

}  // namespace sim
