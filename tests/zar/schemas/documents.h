// Compares a record with the document that stands for it, typed by hand as a peer writes it, so that a mistake which
// writer and parser share can't hide.
#pragma once

#include <gtest/gtest.h>

#include "base/xml/xml.h"

/// The text with the line breaks and indentation taken out that keep it readable here.
inline std::string flat(std::string_view text) {
  std::string result;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] != '\n') {
      result += text[at];
      continue;
    }
    while (at + 1 < text.size() && text[at + 1] == ' ') ++at;
  }
  return result;
}

template <class Record>
void expectDocument(const Record& record, std::string_view text, const xml::WriteOptions& options = {}) {
  EXPECT_EQ(xml::write(record, options), flat(text));
  xml::ParseError error;
  const auto parsed = xml::parse<Record>(flat(text), &error);
  ASSERT_TRUE(parsed) << error.line << ':' << error.column << ' ' << error.text;
  EXPECT_EQ(xml::write(*parsed, options), flat(text));
}
