// The signed-in user's contacts: polled every 30 seconds, and reported when they change.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "zar/portal/session.h"
#include "zar/service/signalingservice.h"

/// Without presence and subscriptions.
ZarContact ZarContactFromPortalEntity(const ZarPortalEntity& entity);
ZarPresenceState ZarPortalEntityGetPresence(const ZarPortalEntity& entity);

struct ZarPortalContactManagement;

/// `listener` never gives null. It hears of contacts in order, and without a lock.
std::shared_ptr<ZarPortalContactManagement> ZarPortalContactManagementConstruct(
    std::shared_ptr<ZarPortalSession> session, std::function<std::shared_ptr<ZarSignalingListener>()> listener);

/// Polls at once. What is known stays after the stop.
void ZarPortalContactManagementStart(ZarPortalContactManagement& contacts);
void ZarPortalContactManagementStop(ZarPortalContactManagement& contacts);
void ZarPortalContactManagementSetPaused(ZarPortalContactManagement& contacts, bool skipsPolls);

bool ZarPortalContactManagementAddContact(ZarPortalContactManagement& contacts, const std::string& id);
bool ZarPortalContactManagementRemoveContact(ZarPortalContactManagement& contacts, const std::string& id);
std::optional<ZarContact> ZarPortalContactManagementGetContact(ZarPortalContactManagement& contacts,
                                                               const std::string& id);

/// A guest is known only in a conference, by the name that `guestName` gives. False unless started.
bool ZarPortalContactManagementGetContactFromServer(ZarPortalContactManagement& contacts, const std::string& id,
                                                    const std::function<std::string()>& guestName,
                                                    ZarSignalingService::ContactCallback done);

/// What a conference or a search has shown of a user. Nothing happens unless the user is a contact.
void ZarPortalContactManagementUpdatePresence(ZarPortalContactManagement& contacts, const std::string& id,
                                              const ZarPresence& presence);
