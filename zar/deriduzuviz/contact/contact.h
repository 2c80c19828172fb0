// One entry of the user's contact list, as the meeting API hands it to its listeners.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "zar/records/contact.h"

enum DarodContactPresenceState {
  DAROD_CONTACTPRESENCESTATE_Unavailable,
  DAROD_CONTACTPRESENCESTATE_DoNotDisturb,
  DAROD_CONTACTPRESENCESTATE_ExtendedAway,
  DAROD_CONTACTPRESENCESTATE_Away,
  DAROD_CONTACTPRESENCESTATE_Available,
  DAROD_CONTACTPRESENCESTATE_InterestedInChat,
};

enum DarodContactSubscriptionState {
  DAROD_CONTACTSUBSCRIPTIONSTATE_Unavailable,
  DAROD_CONTACTSUBSCRIPTIONSTATE_NotSubscribed,
  DAROD_CONTACTSUBSCRIPTIONSTATE_Preapproved,
  DAROD_CONTACTSUBSCRIPTIONSTATE_AwaitingApproval,
  DAROD_CONTACTSUBSCRIPTIONSTATE_Subscribed,
};

struct DarodContact {
  std::string id{};  ///< never empty
  std::string name{}, handle{}, nickname{};
  std::vector<ZarContactAddress> emails{}, telephones{};
  std::vector<std::string> groups{};
  DarodContactPresenceState presenceState{};
  std::string presenceStatus{};
  DarodContactSubscriptionState publicationState{};   ///< of the user's presence, to this contact
  DarodContactSubscriptionState subscriptionState{};  ///< the user's, to this contact's presence
  std::string photo{}, title{}, department{};

  bool operator==(const DarodContact&) const = default;
};

/// Nothing for an empty id.
std::optional<DarodContact> DarodContactConstructFromZarContact(const ZarContact& contact);
