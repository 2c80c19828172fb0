// Searching a directory: the services that a connection offers, a request to one of them, and its result.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "zar/xmpp/advancedsearch.xsd.h"

enum class ZarSearchType : std::int32_t { User, Room, Message };
enum class ZarSearchStatus : std::int32_t { Ok, NoRecords, MiscLocalError, MiscRemoteError, NoResponse };

/// A field by which a service can search.
struct ZarSearchFieldDescription {
  std::string name{}, label{};
  std::vector<std::string> options{};  ///< the values that it takes; empty: any
  ZarXmppAdvancedSearchQueryFieldTypeAttrsType type{};

  bool operator==(const ZarSearchFieldDescription&) const = default;
};

struct ZarSearchFieldValue {
  std::string name{}, value{};
};

struct ZarSearchService {
  std::string address{};
  std::vector<ZarSearchFieldDescription> simpleFields{}, advancedFields{};
  std::vector<ZarXmppAdvancedSearchFieldDescriptionType> returnFields{}, orderbyFields{};
  bool offersSimpleSearch = false, offersAdvancedSearch = false;
};

/// What a service says about its advanced search.
struct ZarSearchForm {
  std::vector<ZarSearchFieldDescription> searchFields{};
  std::vector<ZarXmppAdvancedSearchFieldDescriptionType> returnFields{}, orderbyFields{};
  ZarSearchStatus status = ZarSearchStatus::Ok;
};

using ZarSearchRecord = ZarXmppAdvancedSearchRecordType;

struct ZarSearchResult {
  std::vector<ZarXmppAdvancedSearchFieldDescriptionType> reported{};
  std::vector<ZarSearchRecord> records{};
  std::uint32_t count = 0;  ///< all matches, also those beyond this page
  ZarSearchStatus status = ZarSearchStatus::Ok;
};

using ZarSearchCallback = std::function<void(const ZarSearchResult&)>;

/// Counts on from 1, on any thread.
std::int32_t ZarSearchRequestNextId();

struct ZarSimpleSearchRequest {
  std::int32_t id = ZarSearchRequestNextId();
  std::optional<std::string> serviceAddress{};  ///< none: the one for the search type
  std::vector<ZarSearchFieldValue> fields{};
  ZarSearchType searchType = ZarSearchType::User;
  ZarSearchCallback callback{};
};

/// An advanced search: by a tree of conditions.
struct ZarSearchRequest {
  std::int32_t id = ZarSearchRequestNextId();
  std::optional<std::string> serviceAddress{};
  ZarXmppAdvancedSearchFindType find{};
  std::vector<ZarXmppAdvancedSearchReturnFieldType> returnFields{};
  std::vector<ZarXmppAdvancedSearchOrderbyType> orderby{};
  ZarSearchType searchType = ZarSearchType::User;
  ZarSearchCallback callback{};
};

/// Appends a field with one value.
void ZarSearchRecordAdd(ZarSearchRecord& record, std::string name, std::string value);
/// The first value of the field with that name; nothing when there is no such field, or it has no plain value.
std::optional<std::string> ZarSearchRecordGet(const ZarSearchRecord& record, std::string_view name);
