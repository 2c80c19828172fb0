// What a conference's server publishes: its cameras, recorders, routers and participants. The records of confdata.xsd
// are both the updates that travel and the entries that are kept. Whoever owns the tables guards them.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <type_traits>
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

/// Since when each of a router's settings has been as it is, in nanoseconds of the monotonic clock.
template <class Item>
struct ZarCsConfDataAges {};
template <>
struct ZarCsConfDataAges<ZarCsRouter> {
  std::array<std::int64_t, 5> since{};
};

/// Where a conference has several foci, an entry belongs to the one that it came from. Most come without one.
template <class Item>
class ZarCsConfDataTable {
 public:
  using Key = std::pair<std::string, std::string>;

  /// Gives the updates that took effect; any other is logged and skipped. An Add needs every member of its kind but a
  /// participant's UserId, and replaces the entry of its key. No two participants share an endpoint, nor an address
  /// unless they come from a focus: the second one is added when the first is removed. A focus changes its own entries
  /// only, and its full table replaces only those.
  std::vector<Item> apply(const std::vector<Item>& updates, bool full, const std::string& focus = {});

  /// Takes out what came from the focus, and what came without one and belongs to the participant.
  std::vector<Item> collect(const std::string& focus, const std::string& participantUri = {});
  /// The same, and gives each as a Remove.
  std::vector<Item> clear(const std::string& focus, const std::string& participantUri = {});

  /// Each as an Add, in the order of their keys.
  std::vector<Item> list() const;

  /// The routers that care about this setting, the one that changed it last first. For their own table only.
  std::vector<std::string> latest(std::optional<ZarCsConfDataParserOnJoinRequestType> ZarCsRouter::*setting) const;

 private:
  struct Entry : ZarCsConfDataAges<Item> {
    Item item;
    std::string focus;
  };

  bool add(const Item& update, const std::string& focus, std::vector<Item>& changes);
  bool change(const Item& update, const std::string& focus, std::vector<Item>& changes);
  bool remove(const Item& update, const std::string& focus, std::vector<Item>& changes);
  static void store(Entry& entry, const Item& update);
  static std::vector<Key> claimsOf(const Entry& entry);

  std::map<Key, Entry> entries_;
  std::set<Key> claimed_;  // the values that only one entry may have, each with its member's name
  std::map<Key, std::pair<Item, std::string>> waiting_;  // for such a value, each with its focus
};

template <>
std::vector<std::string> ZarCsConfDataTable<ZarCsRouter>::latest(
    std::optional<ZarCsConfDataParserOnJoinRequestType> ZarCsRouter::*setting) const;

struct ZarCsConfData {
  ZarCsConfDataTable<ZarCsCamera> cameras;
  ZarCsConfDataTable<ZarCsRecorder> recorders;
  ZarCsConfDataTable<ZarCsRouter> routers;
  ZarCsConfDataTable<ZarCsParticipant> participants;
};

/// Applies the message's tables, which come from `focus` if that isn't empty. The Notify that it gives has those that
/// were replaced or have changed.
ZarCsConfDataMessage ZarCsConfDataRecvdNotify(ZarCsConfData& data, const ZarCsConfDataMessage& message,
                                              const std::string& focus = {});

/// A Notify with all four tables in full.
ZarCsConfDataMessage ZarCsConfDataGetAll(const ZarCsConfData& data);
