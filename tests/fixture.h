#pragma once

#include <functional>
#include <optional>

#include "sim/application.h"
#include "sim/testing.h"

// The fixtures of all test folders. A folder adds what only it needs in a class derived from one of them.

namespace sim {

// A machine with fresh sibling modules, and a runtime. The end is quiet: the driver has given back all that
// it had of them, and did nothing wrong.
class SimulatorTest : public testing::Test {
  protected:
    SimulatorTest();
    ~SimulatorTest() override;

    // What the GPU finds at an address.
    template <class T>
    T Load(u64 address) {
        return runtime.kernel.Load<T>(address);
    }

    Machine machine;
    Runtime runtime;
};

// The same with an application that is ready to record. Members of a derived fixture go before it does. An
// error that the driver reported for the device fails the test unless Errors took it.
class ApplicationTest : public SimulatorTest {
  protected:
    explicit ApplicationTest(const FrontEnd& frontEnd = {});
    ~ApplicationTest() override;

    // Ends the application, and starts one on that adapter. All that was made on the device must be gone.
    void StartOn(const FrontEnd& frontEnd = {});
    void Stop();

    CommandList NewList(ddi::CommandListType type = ddi::CommandListType::Commands) const;

    // Closes and executes lists, and expects no error. The GPU then holds the commands, draws and dispatches
    // of this run alone.
    const Gpu& Run(const CommandList& list);
    const Gpu& Run(std::initializer_list<const CommandList*> lists);
    // The commands of the last run that have this name.
    std::vector<KeptCommand> CommandsNamed(std::string_view name) const;
    // The flags of the last run's flushes, behind those with which every list begins.
    std::vector<u32> Flushes() const;

    // What the driver reported for the device since the last call.
    std::vector<HRESULT> Errors();

    // Runs the scenario as it is, then once for each callback, or each allocation of the driver, that it led
    // to, with that one failing. Each run has a new application, made without failures, and a quiet end.
    void FailEachCallback(const std::function<void()>& scenario, HRESULT result = E_OUTOFMEMORY);
    void FailEachAllocation(const std::function<void()>& scenario);

    std::optional<Application> app;

  private:
    // `run(n)` lets the n-th of something fail, none for 0, and answers how many there were.
    void FailEach(const char* what, const std::function<u64(u64 n)>& run);

    FrontEnd frontEnd_;
};

}  // namespace sim
