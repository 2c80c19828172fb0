// The signalling service of an XMPP server: the account's contacts, the server's directories and its rooms.
//
//   auto service = VorizUzavXmppServiceCreate({.stream = stream, .clock = clock, .displayName = "Ann"});
//   service->setListener(listener);
//   service->logIn();                  // opens the stream, which has the credentials
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/timer/clock.h"
#include "zar/records/reflectorcontext.h"
#include "zar/service/signalingservice.h"

class ZarXmppRoomServer;  // zar/xmpp/plugin/roomserver.h
class ZarXmppStream;
struct ZarComponentProperties;  // zar/xmpp/props.xsd.h

/// Handles the messages that the server's components send to this side. Called like the service's other events. Any may
/// be empty; a request without its function is refused.
struct ZarXmppComponentHandler {
  /// A component has introduced itself as "muc", "svcs", "admin" …
  std::function<void(const std::string& from, const std::string& role, const ZarComponentProperties&)> introduced{};
  /// Gives the text of the reply, or nothing to refuse.
  std::function<std::optional<std::string>(const std::string& from, const std::string& topic, const std::string& text)>
      requested{};
  /// False refuses it.
  std::function<bool(const std::string& from, const std::string& topic, const std::string& text)> notified{};
};

class VorizUzavXmppService : public ZarSignalingService {
 public:
  /// They go to the contacts with the user's presence, and to the components that ask who this is.
  virtual void setComponentProperties(const ZarComponentProperties& properties) = 0;
  /// `found` gets the address of the server's room service, perhaps only after the sign-in; rooms can be used from then
  /// on. An empty address: the server has none so far.
  virtual void setRoomServiceListener(std::function<void(const std::string& address)> found) = 0;
  virtual void sendStatistics(const ZarReflectorContext& reflector, const std::string& name,
                              const std::string& text) = 0;
  /// For what isn't about a room.
  virtual void setComponentHandler(ZarXmppComponentHandler handler) = 0;
  /// For a program that serves rooms itself.
  virtual std::shared_ptr<ZarXmppRoomServer> roomServer() = 0;
};

struct VorizUzavXmppSettings {
  std::shared_ptr<ZarXmppStream> stream{};
  std::shared_ptr<ovra5::Clock> clock{};
  std::string displayName{};  ///< the nickname in rooms
  bool isSecure = false;      ///< the stream is encrypted
  /// A component's is "muc", "svcs" or "admin". Of any other, its peers hear that it is "other".
  std::string role = "client";
};

std::shared_ptr<VorizUzavXmppService> VorizUzavXmppServiceCreate(VorizUzavXmppSettings settings);
