/*
 * Nests the object of one builder in another and compares the serialized text: a repeated key
 * keeps its last value, states 2 and 7 become "unknown", and take() leaves the builder empty.
 */
#include "src/json/jsonobjectbuilder.h"

#include <gtest/gtest.h>

TEST(JsonObjectBuilder, CollectsNestsAndStartsAnew) {
  ovra5::core::conference::JsonObjectBuilder inner, outer;
  for (const int state : {0, 1, 2, 7}) inner.setTriState("state" + std::to_string(state), state);
  outer.setString("name", "first");
  outer.setString("name", "A \"B\"");
  outer.setObject("status", *inner.take());
  EXPECT_EQ(picojson::value(*outer.take()).serialize(),
            R"({"name":"A \"B\"","status":{"state0":"false","state1":"true","state2":"unknown","state7":"unknown"}})");
  EXPECT_TRUE(outer.take()->empty());
}
