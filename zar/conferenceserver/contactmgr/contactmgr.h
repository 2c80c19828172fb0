// Contacts: servers that we stay in touch with. A contact keeps one connection, makes a new one when that closes, holds
// back what is sent meanwhile, and watches every request until it is answered. A server may also connect to us, if the
// network says where. Its connection belongs to no contact until one takes it. When it closes, that contact waits for
// the server to connect again.
//
// As with the connection manager, no operation waits, and callbacks hold weak references.
#pragma once

#include <any>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "zar/conferenceserver/connmgr/connmgr.h"
#include "zar/conferenceserver/contactmgr/reconnect.h"

struct ZarCsContactMgr;
struct ZarCsContactMgrContact;

/// Both are required, and run without a lock.
struct ZarCsContactMgrContactCallbacks {
  using Contact = const std::shared_ptr<ZarCsContactMgrContact>&;

  /// The contact is null for an incoming connection that none has taken.
  std::function<void(Contact, const std::shared_ptr<ZarCsConnMgrConn>&, std::string_view message)> msgReceived{};
  /// On the clock's thread; for the requests of a contact that is deleted, within that operation.
  std::function<void(Contact, std::uint32_t requestNum, const std::any& requestData)> requestTimedOut{};
};

/// Null when the connection manager can't be made. Dropping the last reference stops it.
std::shared_ptr<ZarCsContactMgr> ZarCsContactMgrConstruct(const ZarCsNetwork& network,
                                                          ZarCsContactMgrContactCallbacks callbacks);

void ZarCsContactMgrStart(ZarCsContactMgr& manager);
/// Deletes every contact.
void ZarCsContactMgrStop(ZarCsContactMgr& manager);

/// Null when the id is taken.
std::shared_ptr<ZarCsContactMgrContact> ZarCsContactMgrNewContact(ZarCsContactMgr& manager, const std::string& id);
/// Null when there is none.
std::shared_ptr<ZarCsContactMgrContact> ZarCsContactMgrGetContactById(ZarCsContactMgr& manager, const std::string& id);
/// False when it was deleted before.
bool ZarCsContactMgrDeleteContact(ZarCsContactMgr& manager, const std::shared_ptr<ZarCsContactMgrContact>& contact);

const std::string& ZarCsContactMgrContactGetId(const ZarCsContactMgrContact& contact);

/// Each attempt has 20 s. False when the contact has a connection or waits for one, or when the attempt can't begin.
bool ZarCsContactMgrConnectToContact(ZarCsContactMgrContact& contact, const std::string& address,
                                     const std::optional<ZarCsTlsSettings>& tls,
                                     const ZarCsContactMgrReconnectPolicy& policy);

/// Takes over a connection that has come in, in place of the one that it has. False for a contact that connects by
/// itself, when the last one came from another host and this peer has shown no certificate, and when the connection has
/// closed.
bool ZarCsContactMgrContactUseConn(ZarCsContactMgrContact& contact,
                                   const std::shared_ptr<ZarCsConnMgrConn>& connection);

/// After true the request ends exactly once: it is completed, or reported as timed out. A number that is in use is
/// refused.
bool ZarCsContactMgrContactSendRequest(ZarCsContactMgrContact& contact, std::uint32_t requestNum, std::any requestData,
                                       std::chrono::nanoseconds timeout, std::string_view message);

/// Ends the request and gives its data back; nothing when none of that number is under way.
std::optional<std::any> ZarCsContactMgrContactRequestComplete(ZarCsContactMgrContact& contact,
                                                              std::uint32_t requestNum);
