#include <gmock/gmock.h>

#include <iostream>

#include "tests/exception_log.h"

namespace {

// When a test fails, prints where the driver threw its last exceptions.
class ExceptionPrinter : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { sim::TakeExceptionLog(); }
    void OnTestPartResult(const testing::TestPartResult& result) override {
        if (!result.failed()) return;
        const std::string log = sim::TakeExceptionLog();
        if (!log.empty())
            std::cout << "The driver's last exceptions before this failure:\n" << log << std::flush;
    }
};

}  // namespace

int main(int count, char** arguments) {
    testing::InitGoogleMock(&count, arguments);
    testing::UnitTest::GetInstance()->listeners().Append(new ExceptionPrinter);
    return RUN_ALL_TESTS();
}
