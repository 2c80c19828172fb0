// An account on a server that says what a script has it say: its own service, its discovery and one service of rooms.
#pragma once

#include <gmock/gmock.h>

#include <mutex>

#include "tests/kit/accountjournal.h"
#include "tests/kit/manualclock.h"
#include "tests/kit/recordof.h"
#include "tests/zar/xmpp/kit/stanzaswitch.h"
#include "zar/xmpp/plugin/xmppservice.h"

namespace test {

/// One address of the server. Its answers are payloads, found by what the request has in it; "<error …" refuses.
class Component : public ZarXmppStreamListener, public std::enable_shared_from_this<Component> {
 public:
  explicit Component(std::shared_ptr<ZarXmppStream> stream) : stream_(std::move(stream)) {}

  void open() { stream_->open(weak_from_this()); }
  void answer(const std::string& question, const std::string& payload) {
    const std::lock_guard guard(lock_);
    answers_.insert(answers_.begin(), {question, payload});
  }
  /// An iq, a message or a presence.
  void send(const std::string& text) {
    if (text.starts_with("<message")) return void(stream_->send(recordOf<ZarXmppMessage>(text)));
    if (text.starts_with("<presence")) return void(stream_->send(recordOf<ZarXmppPresence>(text)));
    stream_->request(recordOf<ZarXmppIq>(text), [this](const auto& answer) {
      heard.note(!answer                                      ? "no answer"
                 : answer->type == ZarXmppIqAttrsType::result ? "result " + xml::write(*answer)
                                                              : "refused");
    });
  }

  Journal heard;  ///< what comes that is no request, and how its own requests were answered

 private:
  void openCompleted(ZarLogInResult) override {}
  void closed(ZarLogOutReason) override {}
  void messageReceived(const ZarXmppMessage& message) override { heard.note(xml::write(message, kStanza)); }
  void presenceReceived(const ZarXmppPresence& presence) override { heard.note(xml::write(presence, kStanza)); }
  bool requestReceived(const ZarXmppIq& request) override {
    const std::string text = xml::write(request, kStanza);
    heard.note(text);
    std::unique_lock guard(lock_);
    for (const auto& [question, payload] : answers_) {
      if (text.find(question) == text.npos) continue;
      const auto answer = recordOf<ZarXmppIq>("<iq id='1' type='result'>" + payload + "</iq>");
      guard.unlock();
      return answer.error ? stream_->refuse(request, *answer.error) : stream_->reply(request, answer.payload);
    }
    return false;
  }

  static constexpr xml::WriteOptions kStanza{.xmlns = "", .followsXmlns = true};

  const std::shared_ptr<ZarXmppStream> stream_;
  std::mutex lock_;
  std::vector<std::pair<std::string, std::string>> answers_;  ///< of several that fit, the last one counts
};

class ServedAccount {
 public:
  explicit ServedAccount(const std::string& role = "client") {
    for (const auto& component : {account, host, muc}) component->open();
    muc->answer("disco#info",
                "<query xmlns='http://jabber.org/protocol/disco#info'>"
                "<identity category='conference' type='text' name='Rooms'/>"
                "<feature var='http://jabber.org/protocol/muc'/></query>");
    service = VorizUzavXmppServiceCreate(
        {.stream = server.connect("ann@localhost/1"), .clock = clock, .displayName = "Ann", .role = role});
    service->setListener(heard);
  }
  ~ServedAccount() { service->stop(); }

  void signIn() {
    service->logIn();
    EXPECT_EQ(heard->await("login"), "login 0");
    server.settle();
  }

  StanzaSwitch server;
  /// Gets the stanzas without an address, which are for the account's own service.
  const std::shared_ptr<Component> account = std::make_shared<Component>(server.connect("")),
                                   host = std::make_shared<Component>(server.connect("localhost")),
                                   muc = std::make_shared<Component>(server.connect("muc.localhost"));
  const std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  const std::shared_ptr<AccountJournal> heard = std::make_shared<AccountJournal>();
  std::shared_ptr<VorizUzavXmppService> service;
};

}  // namespace test
