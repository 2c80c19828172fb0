// One person as the signalling knows them: a participant, an entry of the contact list, an inviter.
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <vector>

/// From the least to the most available; the numbers are those of the meeting API.
enum class ZarPresenceState : std::int32_t {
  Unavailable,
  DoNotDisturb,
  ExtendedAway,
  Away,
  Available,
  InterestedInChat
};

struct ZarPresence {
  ZarPresenceState state = ZarPresenceState::Unavailable;
  std::string statusText{};

  bool operator==(const ZarPresence&) const = default;
};

/// What one source, such as one of the person's devices, has said.
struct ZarContactPresence {
  std::string resource{};
  ZarPresence presence{};
  std::int64_t time = 0;  ///< nanoseconds since 1970

  bool operator==(const ZarContactPresence&) const = default;
};

/// An e-mail address or a telephone number.
struct ZarContactAddress {
  std::string value{};
  std::vector<std::string> types{};  ///< the words of a vCard: "HOME", "WORK", "CELL" …

  bool operator==(const ZarContactAddress&) const = default;
};

enum class ZarSubscriptionState : std::int32_t { None, PreApproved, Pending, Subscribed };

struct ZarContact {
  std::string id{};  ///< "User_" and the portal's entity id, or "Guest_" and the guest's
  std::string name{}, rosterName{}, nickname{};
  std::vector<ZarContactAddress> emailAddresses{}, telephoneNumbers{};
  std::vector<std::string> groups{};
  std::vector<ZarContactPresence> presences{};  ///< the most available first, and among equals the latest
  ZarPresence basePresence{};                   ///< holds while no source has said anything
  ZarSubscriptionState incomingSubscription{};  ///< the contact's subscription to the user's presence
  ZarSubscriptionState outgoingSubscription{};  ///< the user's to the contact's
  bool incomingSubscriptionKnown = false, outgoingSubscriptionKnown = false, incomingSubscriptionUnapproved = false;
  std::string photo{};  ///< a data URL, or a reference as it was received
  std::string title{}, department{};

  bool operator==(const ZarContact&) const = default;
};

inline constexpr std::int64_t kZarNoPresenceTime = std::numeric_limits<std::int64_t>::max();

/// Nanoseconds since 1970, as the records carry time.
std::int64_t ZarWallClockNow();

/// The first of roster name, nickname, name and id that isn't empty.
const std::string& ZarContactGetDisplayName(const ZarContact& contact);

/// Takes the place of what this resource said before.
void ZarContactAddPresence(ZarContact& contact, std::string resource, ZarPresence presence,
                           std::int64_t time = ZarWallClockNow());

const ZarPresence& ZarContactGetPresence(const ZarContact& contact);

// ---- Called by tests alone ----

/// Nothing for an empty id.
std::optional<ZarContact> ZarContactConstruct(std::string id);

/// Afterwards both have the presences of both; for a resource that both know, the source's holds.
void ZarContactMergePresences(ZarContact& contact, ZarContact& source);

/// Null, and kZarNoPresenceTime, while no source has said anything.
const std::string* ZarContactGetPresenceResource(const ZarContact& contact);
std::int64_t ZarContactGetPresenceTime(const ZarContact& contact);
