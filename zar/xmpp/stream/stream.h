// A connection to an XMPP server, as a client's or as a component's: stanzas go out and come in, and requests find
// their answers.
//
//   stream->open(listener);                 -> openCompleted(Ok)
//   stream->send(presence);
//   stream->request(iq, [](const auto& answer) { … });
//                                           -> messageReceived, presenceReceived, requestReceived …
//   stream->close();
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "zar/service/signalingservice.h"
#include "zar/xmpp/xmpp.xsd.h"

/// Its functions are called one at a time and in order, without a lock, and may call the stream. None may wait for an
/// answer, which is queued behind it.
class ZarXmppStreamListener {
 public:
  virtual ~ZarXmppStreamListener() = default;

  /// The outcome of `open`, once, unless the stream is closed first.
  virtual void openCompleted(ZarLogInResult result) = 0;
  /// An open stream has ended for good. Not after one's own `close`.
  virtual void closed(ZarLogOutReason reason) = 0;
  /// `NoCommunication` when the server has fallen silent or the connection has broken, `Connected` when the same
  /// stream goes on. No stanza is lost between the two; those that the server has kept back bear a `delay` from one's
  /// own account.
  virtual void connectionStatusChanged(ZarConnectionStatus) {}

  virtual void messageReceived(const ZarXmppMessage&) {}
  virtual void presenceReceived(const ZarXmppPresence&) {}
  /// A `get` or `set`. With true it is answered by `reply` or `refuse`, now or later; with false the stream refuses it
  /// as something that nobody here serves.
  virtual bool requestReceived(const ZarXmppIq&) { return false; }
};

/// Any thread may call. What is sent while the connection is interrupted goes out when it is back; what is sent before
/// the stream is open or after its end is refused with false. Dropping the last reference closes it.
class ZarXmppStream {
 public:
  /// The answer, which may be an error; nothing when none has come in time, or the stream has ended.
  using Answer = std::function<void(const std::optional<ZarXmppIq>&)>;

  virtual ~ZarXmppStream() = default;

  virtual void open(std::weak_ptr<ZarXmppStreamListener> listener) = 0;
  /// Sends the closing tag to the server, and doesn't wait: the connection stays until the server has answered, for two
  /// seconds at most. Without an answer, or while the connection is interrupted, the tag goes out on a new connection.
  /// The end of the process waits for the answer too, again for two seconds at most. No event begins after this;
  /// requests that are still open end without an answer.
  virtual void close() = 0;

  /// A client's own address with its resource, a component's domain; empty before the stream is open. Stanzas are from
  /// there unless they say otherwise, as a component's may within its domain.
  virtual std::string address() const = 0;

  virtual bool send(const ZarXmppMessage& message) = 0;
  virtual bool send(const ZarXmppPresence& presence) = 0;

  /// The id is the stream's to give. Only the address that was asked can answer. After true `done` is called once,
  /// like an event of the listener.
  virtual bool request(ZarXmppIq request, Answer done,
                       std::chrono::nanoseconds patience = std::chrono::seconds(30)) = 0;
  virtual bool reply(const ZarXmppIq& request, ZarXmppIq::Payload payload = {}) = 0;
  virtual bool refuse(const ZarXmppIq& request, const ZarXmppStanzaError& error) = 0;
};
