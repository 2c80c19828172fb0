#include "platform/claim/claim.h"

#include <optional>

#include <gtest/gtest.h>

namespace ovra5::platform {
namespace {

TEST(Claim, IsHeldByOneUntilItGoes) {
  std::optional<Claim> first(std::in_place, "test of claims");
  EXPECT_EQ(first->name(), "test of claims");
  const Claim second("test of claims");
  EXPECT_EQ(second.name(), "test of claims-2");
  first.reset();
  EXPECT_EQ(Claim("test of claims").name(), "test of claims");
}

}  // namespace
}  // namespace ovra5::platform
