// What a conference's server publishes: its cameras, recorders, routers and participants. The records of confdata.xsd
// are both the updates that travel and the entries that are kept. Whoever owns the tables guards them.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "zar/conferenceserver/confdata.xsd.h"
#include "zar/conferenceserver/confdata/vocabulary.h"

using ZarCsConfDataMessage = ZarCsConfDataParserMessage;
using ZarCsCamera = ZarCsConfDataParserCameraType;
using ZarCsRecorder = ZarCsConfDataParserRecorderType;
using ZarCsRouter = ZarCsConfDataParserRouterType;
using ZarCsParticipant = ZarCsConfDataParserParticipantType;

ZarCsConfDataMessage ZarCsConfDataMessageConstruct(std::uint32_t number, ZarCsConfDataParserMessageTypes type);
bool ZarCsConfDataMessageHasTables(const ZarCsConfDataMessage& message);

template <class Item>
class ZarCsConfDataTable {
 public:
  using Key = std::pair<std::string, std::string>;

  /// Gives the updates that took effect; any other is logged and skipped. An Add needs every member of its kind but a
  /// participant's UserId, and replaces the entry of its key. No two participants share an endpoint or an address.
  std::vector<Item> apply(const std::vector<Item>& updates, bool full);

  /// Each as an Add, in the order of their keys.
  std::vector<Item> list() const;

 private:
  bool add(const Item& update, std::vector<Item>& changes);
  bool change(const Item& update, std::vector<Item>& changes);
  void remove(const Item& update, std::vector<Item>& changes);

  std::map<Key, Item> entries_;
  std::set<Key> claimed_;  // the values that only one entry may have, each with its member's name
};

struct ZarCsConfData {
  ZarCsConfDataTable<ZarCsCamera> cameras;
  ZarCsConfDataTable<ZarCsRecorder> recorders;
  ZarCsConfDataTable<ZarCsRouter> routers;
  ZarCsConfDataTable<ZarCsParticipant> participants;
};

/// Applies the message's tables. The Notify that it gives has those that were replaced or have changed.
ZarCsConfDataMessage ZarCsConfDataRecvdNotify(ZarCsConfData& data, const ZarCsConfDataMessage& message);

/// A Notify with all four tables in full.
ZarCsConfDataMessage ZarCsConfDataGetAll(const ZarCsConfData& data);
