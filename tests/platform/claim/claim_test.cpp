#include "platform/claim/claim.h"

#include <optional>

#include <gtest/gtest.h>

namespace ovra5::platform {
namespace {

TEST(Claim, IsHeldByOneInItsRealmUntilItGoes) {
  std::optional<Claim> first(std::in_place, "portal.test", "id");
  EXPECT_EQ(first->name(), "id");
  const Claim second("portal.test", "id");
  EXPECT_EQ(second.name(), "id-2");
  EXPECT_EQ(Claim("other.test", "id").name(), "id");
  first.reset();
  EXPECT_EQ(Claim("portal.test", "id").name(), "id");
}

}  // namespace
}  // namespace ovra5::platform
