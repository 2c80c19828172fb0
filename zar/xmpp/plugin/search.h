// The directories of an XMPP server. What each can be asked becomes known after its discovery.
#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "zar/records/search.h"
#include "zar/xmpp/componentmanagement.h"
#include "zar/xmpp/stream/stream.h"

/// A page of what a search has found.
struct ZarXmppSearchPage {
  std::uint32_t start = 0, size = 0;
};

class ZarXmppSearchManagement : public std::enable_shared_from_this<ZarXmppSearchManagement> {
 public:
  explicit ZarXmppSearchManagement(std::shared_ptr<ZarXmppStream> stream) : stream_(std::move(stream)) {}

  /// Asks it for its fields, if it has a directory, and forgets one that it had.
  void componentFound(const ZarXmppRemoteComponent& component);

  std::vector<ZarSearchService> services(ZarSearchType type) const;

  /// The request's callback is called once after true.
  bool send(const ZarSimpleSearchRequest& request, ZarXmppSearchPage page);
  bool send(const ZarSearchRequest& request, ZarXmppSearchPage page);

 private:
  /// Adds it to the list of that type, or changes it there.
  template <class Change>
  void change(ZarSearchType type, const std::string& address, Change change);
  std::string resolve(const std::optional<std::string>& address, ZarSearchType type,
                      bool ZarSearchService::*offers) const;

  const std::shared_ptr<ZarXmppStream> stream_;
  mutable std::mutex lock_;
  std::array<std::vector<ZarSearchService>, 3> services_;  ///< by search type
  std::set<std::string> servicesWithForm_;                 ///< whose simple search is a form
};

// The rules behind it.

ZarSearchForm ZarSearchFormRead(const ZarXmppAdvancedSearchFormType& form);
ZarXmppAdvancedSearchFormType ZarSearchFormWrite(const ZarSearchForm& form);
std::vector<ZarSearchFieldDescription> ZarSimpleSearchFieldsRead(const ZarXmppSearchQuery& answer);
/// As a form where the service gave one.
ZarXmppSearchQuery ZarSimpleSearchWrite(const std::vector<ZarSearchFieldValue>& fields, bool asForm);
/// The standard doesn't know pages, so this takes one out of the whole.
ZarSearchResult ZarSimpleSearchRead(const ZarXmppSearchQuery& answer, ZarXmppSearchPage page);
