// What a conference tells its members of each other: who is there, and what each of them sends.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "zar/records/contact.h"
#include "zar/records/media/source.h"

struct ZarParticipantFlags {
  bool recording = false;
  bool hidden = false;
  bool selectable = true;

  bool operator==(const ZarParticipantFlags&) const = default;
};

/// One participant's media. A room ignores an entry without an id.
struct ZarRosterEntry {
  std::string participantId{};
  std::string participantUri{};  ///< when it differs from the id
  std::string displayText{};
  std::vector<ZarSourceDescription> sources{};
  bool local = false;
  ZarParticipantFlags flags{};

  bool operator==(const ZarRosterEntry&) const = default;
};

enum class ZarParticipantTrust { Local, Federated, Anonymous };
enum class ZarParticipantClearance { None, Member, Owner, Admin, Moderator };

/// One member of a room. A room ignores one without an id.
struct ZarMembershipParticipant {
  std::string id{};
  std::string displayName{};
  std::optional<std::string> userId{};
  std::optional<ZarContact> contact{};
  bool local = false;
  ZarParticipantTrust trust = ZarParticipantTrust::Local;  ///< a guest is anonymous
  std::uint32_t clientKind{};                              ///< 1 or 2 where the conference tells, else 0
  ZarParticipantClearance clearance = ZarParticipantClearance::None;
  ZarParticipantFlags flags{};  ///< to begin with; its roster entry tells of changes
};

/// Changes to a member's flags that wait to be sent.
struct ZarOptionalFlagTriple {
  std::optional<bool> recording{}, hidden{}, selectable{};

  bool isEmpty() const { return !recording && !hidden && !selectable; }

  /// What `newer` says holds.
  void merge(const ZarOptionalFlagTriple& newer) {
    if (newer.recording) recording = newer.recording;
    if (newer.hidden) hidden = newer.hidden;
    if (newer.selectable) selectable = newer.selectable;
  }

  bool operator==(const ZarOptionalFlagTriple&) const = default;
};
