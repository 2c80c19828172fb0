#include "src/darod/statisticsparser.h"

#include "base/json/binding.h"
#include "base/log/log.h"

namespace json = ovra5::json;

namespace {

/// One reader per kind of ktlite/statisticsfields.h.
namespace reader {
constexpr auto Text = json::required(), U32 = Text, U64 = Text, I32 = Text, I64 = Text;
template <class>
constexpr auto Record = Text;
template <class>
constexpr auto List = Text;
constexpr auto Format = json::required(json::Using<std::string, [](std::string& to, const std::string& from) {
  constexpr std::string_view prefix = "DAROD_MEDIAFORMAT_";
  to = from.starts_with(prefix) ? from.substr(prefix.size()) : from;
}>());
constexpr auto Resolved = [](std::string& to, const json::value*) { to.clear(); };
}  // namespace reader

}  // namespace

#define READ_FIELD(kind, name) reader::kind(record.name, json::find(from, #name));
#define READ_RECORD(type, FIELDS)   \
  template <>                       \
  constexpr auto json::rows<type> = \
      std::tuple(json::custom([](type& record, const json::value& from) { FIELDS(READ_FIELD) }));
KT_STATISTICS_RECORDS(READ_RECORD)
#undef READ_RECORD
#undef READ_FIELD

namespace ovra5::core::conference {

bool DarodStatisticsInfoParser::parse(KtDarodStatisticsInfo& statistics, const std::string& text) {
  json::value root;
  std::string error;
  if (!json::parse(text, root, error)) {
    KT_LOG(logLevel::Error, "Failed to parse a json string of endpoint statistics informaion : %s", text.c_str());
    return false;
  }
  try {
    json::read(statistics, root);
    return true;
  } catch (const std::exception&) {
    KT_LOG(logLevel::Error, "Failed to parse a json object of endpoint statistics informaion : %s", text.c_str());
    return false;
  }
}

}  // namespace ovra5::core::conference
