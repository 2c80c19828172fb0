// Who is in a conference. The router tells it from two sides, in any order: its participant list says who they are on
// the portal, its roster what they send. A participant is reported once both are there. No lock, no effects.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "zar/conferenceserver/confdata/confdata.h"
#include "zar/records/media/roster.h"

struct ZarPortalParticipant {
  std::string id{};            ///< "User_…" or "Guest_…"
  std::string portalUserId{};  ///< what moderation requests call the participant
  std::string address{};       ///< on the router; empty for one who is known from the portal only
  std::string displayName{};
  bool isGuest = false, isLegacy = false, isRecorder = false;
  ZarParticipantClearance clearance = ZarParticipantClearance::None;

  bool operator==(const ZarPortalParticipant&) const = default;
};

/// Its user id is "x:participant:entity".
ZarPortalParticipant ZarPortalParticipantRead(const ZarCsParticipant& item);

/// What the room is to be told, in this order.
struct ZarPortalRosterReport {
  std::vector<ZarMembershipParticipant> added{}, updated{}, removed{};
  std::vector<ZarRosterEntry> addedEntries{}, updatedEntries{}, removedEntries{};
  std::optional<std::vector<std::string>> selected{};
};

class ZarPortalRoster {
 public:
  /// `byAddress`: the room knows participants by their addresses.
  explicit ZarPortalRoster(bool byAddress) : byAddress_(byAddress) {}

  void setOwnAddress(std::string address) { ownAddress_ = std::move(address); }
  const std::string& ownAddress() const { return ownAddress_; }

  /// Two endpoints of one account are one participant: this endpoint, or else the later one.
  ZarPortalRosterReport list(const std::vector<ZarPortalParticipant>& listed);
  /// Those of whom only the roster tells are listed by their addresses, since the message with them may have been lost.
  /// Nothing changes unless the room knows everybody by address.
  ZarPortalRosterReport listUnlisted();
  /// From the portal's own list. False when the participant is known already.
  bool introduce(const ZarPortalParticipant& participant);

  /// The ids of entries are addresses.
  ZarPortalRosterReport set(const std::vector<ZarRosterEntry>& entries);
  ZarPortalRosterReport modify(const std::vector<ZarRosterEntry>& added, const std::vector<ZarRosterEntry>& updated,
                               const std::vector<ZarRosterEntry>& removed);
  ZarPortalRosterReport select(std::vector<std::string> addresses);
  /// All of them, by their participants' addresses.
  ZarPortalRosterReport setCameras(std::map<std::string, ZarCameraControlCapabilities> cameras);
  ZarPortalRosterReport clear();

  // Null when there is none.
  const ZarPortalParticipant* find(const std::string& idOrAddress) const;
  const ZarCameraControlCapabilities* findCamera(const std::string& address) const;
  const std::map<std::string, ZarPortalParticipant>& participants() const { return participants_; }

  ZarContact contactOf(const ZarPortalParticipant& participant) const;

 private:
  struct Reported {
    ZarMembershipParticipant participant;
    ZarRosterEntry entry;
  };

  const std::string& roomIdOf(const ZarPortalParticipant& participant) const;
  Reported describe(const ZarPortalParticipant& participant, ZarRosterEntry entry) const;
  /// Makes the endpoint's account a participant, or moves it there.
  void place(const ZarPortalParticipant& endpoint);
  /// The account stays with another endpoint, if it has one.
  void forget(const std::string& address);
  /// Compares what the room has heard with what is known now.
  ZarPortalRosterReport report(bool withSelection = false);

  const bool byAddress_;
  std::string ownAddress_;
  std::map<std::string, ZarPortalParticipant> participants_;  ///< by id
  // By address.
  std::map<std::string, ZarPortalParticipant> endpoints_;  ///< all that were listed
  std::map<std::string, ZarPortalParticipant> departed_;   ///< whoever comes back isn't always listed again
  std::map<std::string, ZarRosterEntry> entries_;
  std::map<std::string, ZarCameraControlCapabilities> cameras_;
  std::map<std::string, Reported> reported_;
  std::set<std::string> touched_;  ///< since the last report
  std::vector<std::string> selection_;
};
