#pragma once

#include <gtest/gtest.h>

#include <string>

#include "base/xml/xml.h"

namespace test {

/// Parses a record from the text that a peer would send. The test fails when it can't be read.
template <class Record>
Record recordOf(const std::string& text) {
  xml::ParseError error;
  const auto record = xml::parse<Record>(text, &error);
  EXPECT_TRUE(record) << error.text << " in " << text;
  return record.value_or(Record{});
}

}  // namespace test
