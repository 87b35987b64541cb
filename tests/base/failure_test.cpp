#include <gmock/gmock.h>

#include "base/handle.h"
#include "sim/adapter.h"
#include "sim/machine.h"
#include "tests/exception_log.h"

namespace BRIVO {
namespace {

TEST(Exceptions, RecordWhereTheCheckWasCalled) {
    const std::pair<int, void (*)()> cases[] = {
        {__LINE__, [] { throw Exception(E_FAIL); }},      {__LINE__, [] { ThrowIfFailed(E_FAIL); }},
        {__LINE__, [] { Require<int>(nullptr); }},        {__LINE__, [] { ObjectFromHandle<int>(nullptr); }},
        {__LINE__, [] { CallOutside([] { throw 1; }); }},
    };
    for (const auto& [line, fail] : cases) {
        EXPECT_TRUE(Failed(Guard(fail)));
        EXPECT_THAT(sim::TakeExceptionLog(), testing::StartsWith(__FILE__ ":" + std::to_string(line) + ":"));
    }
}

TEST(Exceptions, OfTheLibraryBecomeResults) {
    EXPECT_EQ(Guard([] { throw std::bad_alloc(); }), E_OUTOFMEMORY);
    EXPECT_EQ(Guard([] { std::vector<u64>().reserve(~std::size_t{0}); }), E_OUTOFMEMORY);
    EXPECT_EQ(Guard([] { throw std::runtime_error("any other"); }), E_FAIL);
}

TEST(Exceptions, OfTheDriversModuleReachTheTests) {
    const sim::Machine machine;
    sim::Runtime runtime;
    EXPECT_EQ(sim::Adapter(runtime).Call(&ddi::AdapterTable::GetCaps, nullptr), E_INVALIDARG);
    EXPECT_THAT(sim::TakeExceptionLog(), testing::ContainsRegex("adapter_caps.cpp:[0-9]+: threw 0x80070057"));
}

}  // namespace
}  // namespace BRIVO
