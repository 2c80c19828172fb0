#include "zar/conferenceserver/confdata/confdata.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <tuple>

#include "base/zarlog/log.h"

using Message = ZarCsConfDataMessage;
using ItemType = ZarCsConfDataParserItemType;

namespace {

constinit ZarLogCategory category{"ZarCsConfData", "Conference Data"};

/// The members of a kind: those of its key, those that a Change may bring, and those that only an Add brings and must.
template <class Item>
struct Kind;

template <>
struct Kind<ZarCsCamera> {
  using I = ZarCsCamera;
  static constexpr const char *kName = "Camera", *kNoun = "camera";
  static constexpr auto kStore = &ZarCsConfData::cameras;
  static constexpr auto kTable = &Message::CameraTable;
  static constexpr auto kList = &ZarCsConfDataParserCameraListType::Cameras;
  static constexpr std::tuple kKey{&I::AltId, &I::CameraId};
  static constexpr std::tuple kChangeable{&I::CameraName, &I::CameraType, &I::CameraControl, &I::CameraSource,
                                          &I::CameraStatus};
  static constexpr std::tuple kFixed{&I::ParticipantUri};
};

template <>
struct Kind<ZarCsRecorder> {
  using I = ZarCsRecorder;
  static constexpr const char *kName = "Recorder", *kNoun = "recorder";
  static constexpr auto kStore = &ZarCsConfData::recorders;
  static constexpr auto kTable = &Message::RecorderTable;
  static constexpr auto kList = &ZarCsConfDataParserRecorderListType::Recorders;
  static constexpr std::tuple kKey{&I::AltId, &I::RecorderId};
  static constexpr std::tuple kChangeable{&I::RecorderName, &I::RecorderType, &I::RecorderControl, &I::RecorderSource,
                                          &I::RecorderStatus};
  static constexpr std::tuple kFixed{&I::ParticipantUri};
};

template <>
struct Kind<ZarCsRouter> {
  using I = ZarCsRouter;
  static constexpr const char *kName = "Router", *kNoun = "router";
  static constexpr auto kStore = &ZarCsConfData::routers;
  static constexpr auto kTable = &Message::RouterTable;
  static constexpr auto kList = &ZarCsConfDataParserRouterListType::Routers;
  static constexpr std::tuple kKey{&I::RouterId};
  static constexpr std::tuple kChangeable{&I::VideoBlockOnJoin, &I::AudioBlockOnJoin, &I::ShareBlockOnJoin,
                                          &I::VideoOffOnJoin, &I::AudioOffOnJoin};
  static constexpr std::tuple<> kFixed{};
};

template <>
struct Kind<ZarCsParticipant> {
  using I = ZarCsParticipant;
  static constexpr const char *kName = "Participant", *kNoun = "participant";
  static constexpr auto kStore = &ZarCsConfData::participants;
  static constexpr auto kTable = &Message::ParticipantTable;
  static constexpr auto kList = &ZarCsConfDataParserParticipantListType::Participants;
  static constexpr std::tuple kKey{&I::AltId};
  static constexpr std::tuple kChangeable{&I::Clearance, &I::Job, &I::VideoBlocked, &I::AudioBlocked, &I::ShareBlocked};
  static constexpr std::tuple kFixed{&I::EndpointId, &I::ParticipantUri, &I::ClientType};
};

template <class Visit>
void forEachKind(Visit visit) {
  visit(Kind<ZarCsCamera>());
  visit(Kind<ZarCsRecorder>());
  visit(Kind<ZarCsRouter>());
  visit(Kind<ZarCsParticipant>());
}

template <class Members, class Visit>
void forEach(const Members& members, Visit visit) {
  std::apply([&](auto... member) { (visit(member), ...); }, members);
}

using Key = std::pair<std::string, std::string>;

template <class Item>
Key keyOf(const Item& item) {
  constexpr auto& kMembers = Kind<Item>::kKey;
  if constexpr (std::tuple_size_v<decltype(Kind<Item>::kKey)> == 2)
    return {item.*std::get<0>(kMembers), item.*std::get<1>(kMembers)};
  else
    return {item.*std::get<0>(kMembers), ""};
}

/// Whether updates from `focus`, or from none, may touch an entry of `owner`.
template <class Item>
bool mayTouch(const std::string& focus, const std::string& owner) {
  constexpr bool kBelongsToItsParticipant = std::is_same_v<Item, ZarCsCamera> || std::is_same_v<Item, ZarCsRecorder>;
  return focus == owner || (focus.empty() && kBelongsToItsParticipant);
}

/// An update with nothing but the key and the type of this one.
template <class Item>
Item bare(const Item& update) {
  Item item{.InfoType = update.InfoType};
  forEach(Kind<Item>::kKey, [&](auto member) { item.*member = update.*member; });
  return item;
}

template <class K>
void setTable(Message& message, bool full, std::vector<typename K::I> items) {
  auto& table = (message.*K::kTable).emplace();
  table.Full = full;
  table.Updates.*K::kList = std::move(items);
}

}  // namespace

template <class Item>
std::vector<Key> ZarCsConfDataTable<Item>::claimsOf(const Entry& entry) {
  std::vector<Key> claims;
  if constexpr (std::is_same_v<Item, ZarCsParticipant>) {
    claims.emplace_back("EndpointId", *entry.item.EndpointId);
    if (entry.focus.empty()) claims.emplace_back("ParticipantUri", *entry.item.ParticipantUri);
  }
  return claims;
}

template <class Item>
void ZarCsConfDataTable<Item>::store(Entry& entry, const Item& update) {
  if constexpr (std::is_same_v<Item, ZarCsRouter>) {
    const auto now = std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
    std::size_t index = 0;
    forEach(Kind<Item>::kChangeable, [&](auto member) {
      if (update.*member) entry.since[index] = now - std::max<std::int64_t>((update.*member)->Age, 0);
      ++index;
    });
  }
  forEach(Kind<Item>::kChangeable, [&](auto member) {
    if (update.*member) entry.item.*member = update.*member;
  });
}

template <class Item>
bool ZarCsConfDataTable<Item>::add(const Item& update, const std::string& focus, std::vector<Item>& changes) {
  bool complete = true;
  forEach(std::tuple_cat(Kind<Item>::kChangeable, Kind<Item>::kFixed),
          [&](auto member) { complete &= (update.*member).has_value(); });
  if (!complete) return false;
  const auto key = keyOf(update);
  const auto old = entries_.find(key);
  const auto given = old == entries_.end() ? std::vector<Key>() : claimsOf(old->second);
  Entry entry{{}, update, focus};
  store(entry, update);
  const auto wanted = claimsOf(entry);
  for (const auto& claim : wanted) {
    if (!claimed_.contains(claim) || std::find(given.begin(), given.end(), claim) != given.end()) continue;
    ZAR_LOG(category, Error, "ZarCsConfData%sDataAddWithResultList: Error adding %s: %s.", Kind<Item>::kName,
            Kind<Item>::kNoun, key.first.c_str());
    waiting_.insert_or_assign(key, std::pair(update, focus));
    return false;
  }
  waiting_.erase(key);
  for (const auto& claim : given) claimed_.erase(claim);
  claimed_.insert(wanted.begin(), wanted.end());
  entries_[key] = std::move(entry);
  changes.push_back(update);
  return true;
}

template <class Item>
bool ZarCsConfDataTable<Item>::change(const Item& update, const std::string& focus, std::vector<Item>& changes) {
  const auto entry = entries_.find(keyOf(update));
  if (entry == entries_.end() || !mayTouch<Item>(focus, entry->second.focus)) return false;
  Item& made = changes.emplace_back(bare(update));
  forEach(Kind<Item>::kChangeable, [&](auto member) { made.*member = update.*member; });
  store(entry->second, update);
  return true;
}

template <class Item>
bool ZarCsConfDataTable<Item>::remove(const Item& update, const std::string& focus, std::vector<Item>& changes) {
  const auto entry = entries_.find(keyOf(update));
  if (entry != entries_.end() && !mayTouch<Item>(focus, entry->second.focus)) return false;
  waiting_.erase(keyOf(update));
  if (entry == entries_.end()) return true;
  for (const auto& claim : claimsOf(entry->second)) claimed_.erase(claim);
  entries_.erase(entry);
  changes.push_back(bare(update));
  for (const auto& [key, late] : std::exchange(waiting_, {})) add(late.first, late.second, changes);
  return true;
}

template <class Item>
std::vector<Item> ZarCsConfDataTable<Item>::collect(const std::string& focus, const std::string& participantUri) {
  const auto isSelected = [&](const Entry& entry) {
    if (!entry.focus.empty()) return entry.focus == focus;
    if constexpr (requires { entry.item.ParticipantUri; }) {
      return !participantUri.empty() && entry.item.ParticipantUri == participantUri;
    }
    return false;
  };
  std::vector<Item> taken;
  std::erase_if(entries_, [&](const auto& one) {
    if (!isSelected(one.second)) return false;
    for (const auto& claim : claimsOf(one.second)) claimed_.erase(claim);
    taken.push_back(one.second.item);
    return true;
  });
  return taken;
}

template <class Item>
std::vector<Item> ZarCsConfDataTable<Item>::clear(const std::string& focus, const std::string& participantUri) {
  auto removed = collect(focus, participantUri);
  for (Item& item : removed) {
    item = bare(item);
    item.InfoType = ItemType::Remove;
  }
  return removed;
}

template <class Item>
std::vector<Item> ZarCsConfDataTable<Item>::apply(const std::vector<Item>& updates, bool full,
                                                  const std::string& focus) {
  const char *const name = Kind<Item>::kName, *const noun = Kind<Item>::kNoun;
  std::vector<Item> changes;
  if (full && !focus.empty()) changes = clear(focus);
  if (full && focus.empty()) *this = {};
  ZAR_LOG(category, Info, "ConfData%sDataRecvdNotify: Updating %zu %ss in table (fullUpdate = %d).", name,
          updates.size(), noun, full);
  for (std::size_t i = 0; i < updates.size(); ++i) {
    switch (const Item& update = updates[i]; update.InfoType) {
      case ItemType::Add:
        if (!add(update, focus, changes))
          ZAR_LOG(category, Warning, "ConfData%sDataRecvdNotify: Could not add %s %zu to table, skipping.", name, noun,
                  i);
        break;
      case ItemType::Change:
        if (!change(update, focus, changes))
          ZAR_LOG(category, Warning,
                  "ConfData%sDataRecvdNotify: Could not change %s %zu information in table, skipping.", name, noun, i);
        break;
      case ItemType::Remove:
        if (!remove(update, focus, changes))
          ZAR_LOG(category, Warning, "ConfData%sDataRecvdNotify: Could not remove %s %zu from table, skipping.", name,
                  noun, i);
        break;
      default:
        ZAR_LOG(category, Error, "ConfData%sDataRecvdNotify: Unknown item type in %s %zu information, skipping.", name,
                noun, i);
    }
  }
  return changes;
}

template <class Item>
std::vector<Item> ZarCsConfDataTable<Item>::list() const {
  std::vector<Item> items;
  for (const auto& [key, entry] : entries_) items.push_back(entry.item);
  return items;
}

template <>
std::vector<std::string> ZarCsConfDataTable<ZarCsRouter>::latest(
    std::optional<ZarCsConfDataParserOnJoinRequestType> ZarCsRouter::*setting) const {
  std::size_t index = 0, wanted = 0;
  forEach(Kind<ZarCsRouter>::kChangeable, [&](auto member) {
    if (member == setting) wanted = index;
    ++index;
  });
  std::vector<std::pair<std::int64_t, std::string>> ordered;
  for (const auto& [key, entry] : entries_) {
    if ((entry.item.*setting)->Indication != ZarCsConfDataParserOnJoinType::DC)
      ordered.emplace_back(entry.since[wanted], entry.item.RouterId);
  }
  std::ranges::sort(ordered, std::greater());
  std::vector<std::string> ids;
  for (auto& [since, id] : ordered) ids.push_back(std::move(id));
  return ids;
}

template class ZarCsConfDataTable<ZarCsCamera>;
template class ZarCsConfDataTable<ZarCsRecorder>;
template class ZarCsConfDataTable<ZarCsRouter>;
template class ZarCsConfDataTable<ZarCsParticipant>;

Message ZarCsConfDataMessageConstruct(std::uint32_t number, ZarCsConfDataParserMessageTypes type) {
  return {.Version = "1.0.1.0", .MessageId = number, .MessageType = type};
}

bool ZarCsConfDataMessageHasTables(const Message& message) {
  return message.CameraTable || message.RecorderTable || message.RouterTable || message.ParticipantTable;
}

Message ZarCsConfDataRecvdNotify(ZarCsConfData& data, const Message& message, const std::string& focus) {
  auto result = ZarCsConfDataMessageConstruct(0, ZarCsConfDataParserMessageTypes::Notify);
  forEachKind([&]<class K>(K) {
    const auto& table = message.*K::kTable;
    if (!table) return;
    auto changes = (data.*K::kStore).apply(table->Updates.*K::kList, table->Full, focus);
    const bool isReplaced = table->Full && focus.empty();
    if (isReplaced || !changes.empty()) setTable<K>(result, isReplaced, std::move(changes));
  });
  return result;
}

Message ZarCsConfDataGetAll(const ZarCsConfData& data) {
  auto result = ZarCsConfDataMessageConstruct(0, ZarCsConfDataParserMessageTypes::Notify);
  forEachKind([&]<class K>(K) { setTable<K>(result, true, (data.*K::kStore).list()); });
  return result;
}
