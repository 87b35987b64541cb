#include <gtest/gtest.h>

#include "base/handle_member.h"

namespace BRIVO {
namespace {

TEST(Handles, HaveNoMemberWithoutAnObject) {
    alignas(16) u8 object[24];
    const HandleRecord full{object}, empty{};
    EXPECT_EQ(GetHandleObjectMember(&full), &object[16]);
    EXPECT_EQ(GetHandleObjectMember(&empty), nullptr);
    EXPECT_EQ(GetHandleObjectMember(nullptr), nullptr);
}

}  // namespace
}  // namespace BRIVO
