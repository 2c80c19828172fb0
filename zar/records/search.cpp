#include "zar/records/search.h"

#include <algorithm>
#include <atomic>

using Field = ZarXmppAdvancedSearchRecordFieldType;

std::int32_t ZarSearchRequestNextId() {
  constexpr std::uint32_t kPositiveIds = 0x7FFF'FFFF;
  static std::atomic<std::uint32_t> handedOut;
  return static_cast<std::int32_t>(handedOut++ % kPositiveIds + 1);
}

void ZarSearchRecordAdd(ZarSearchRecord& record, std::string name, std::string value) {
  auto& field = record.recordfield.emplace_back();
  field.name = std::move(name);
  field.value.emplace<Field::kValue>().push_back(std::move(value));
}

std::optional<std::string> ZarSearchRecordGet(const ZarSearchRecord& record, std::string_view name) {
  const auto field = std::ranges::find(record.recordfield, name, &Field::name);
  const auto* values = field == record.recordfield.end() ? nullptr : std::get_if<Field::kValue>(&field->value);
  if (!values || values->empty()) return std::nullopt;
  return values->front();
}
