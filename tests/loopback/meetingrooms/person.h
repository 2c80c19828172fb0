// A client that writes its stanzas by hand, and notes in short what it gets.
#pragma once

#include <gmock/gmock.h>

#include "loopback/meetingrooms/meetingrooms.h"
#include "tests/kit/journal.h"
#include "tests/kit/recordof.h"
#include "zar/xmpp/address.h"
#include "zar/xmpp/answers.h"

namespace test {

// Plays one XMPP client in a test: it turns hand-written XML into typed stanzas, sends them over a
// stream, and turns what comes back into short text lines. Presences, messages and a few requests
// from the server end up in `heard`, where a test looks for them, while the replies to its own
// requests pass through `answers` to the caller of ask. connect comes first, since it makes the
// person the listener of the stream and waits until that is open.
class Person : public ZarXmppStreamListener {
 public:
  /// `settle` waits until nothing is under way any more, where the server can tell.
  static std::shared_ptr<Person> connect(
      std::shared_ptr<ZarXmppStream> stream, std::function<void()> settle = [] {}) {
    auto person = std::make_shared<Person>();
    person->stream = std::move(stream);
    person->settle = std::move(settle);
    person->stream->open(person);
    EXPECT_TRUE(person->heard.gets("open"));
    person->heard.take();
    return person;
  }

  /// Sends "<presence …" or "<message …", then waits with `settle`.
  void say(const std::string& text) {
    // Text that doesn't begin with exactly "<message" is read as a presence, even if only a blank
    // comes before it.
    if (text.starts_with("<message"))
      stream->send(recordOf<ZarXmppMessage>(text));
    else
      stream->send(recordOf<ZarXmppPresence>(text));
    settle();
  }

  std::string enter(const std::string& occupant, const std::string& password = {}, const std::string& history = {}) {
    // Drops earlier notes, so that the subject or refusal of a former entry can't end the wait
    // below.
    heard.take();
    const std::string pin = password.empty() ? "" : "<password>" + password + "</password>";
    say("<presence to='" + occupant + "'><x xmlns='http://jabber.org/protocol/muc'>" + history + pin +
        "</x></presence>");
    // A room sends its subject after the occupants and the history, so a subject means that the
    // entry is complete. A refused client gets an error instead, hence either one ends the wait.
    waitFor([&] { return heard.lines("refused").size() + heard.lines("subject").size() != 0; });
    const auto refusals = heard.lines("refused");
    return refusals.empty() ? "entered" : refusals.front();
  }
  void leave(const std::string& occupant) { say("<presence type='unavailable' to='" + occupant + "'/>"); }

  /// The payload of the answer, or the condition of its refusal.
  std::string ask(const std::string& to, const std::string& type, const std::string& payload) {
    stream->request(
        recordOf<ZarXmppIq>("<iq id='1' type='" + type + "' to='" + to + "'>" + payload + "</iq>"),
        [this](const std::optional<ZarXmppIq>& iq) { answers.note("> " + (iq ? textOf(*iq) : "silence")); });
    // The mark "> " gives even an empty payload a line to wait for: textOf returns "", the note is
    // "> ", and cutting off two characters leaves "" again.
    const std::string answer = answers.await("> ").substr(2);
    // Otherwise the next call would find this answer and take it for its own.
    answers.take();
    settle();
    return answer;
  }

  std::shared_ptr<ZarXmppStream> stream;
  Journal heard;

  using OnRequest = std::function<bool(const ZarXmppIq&)>;
  /// Each request goes to `take` first, which returns true when it has answered. None is under way in the earlier one
  /// any more when this returns.
  void onRequest(OnRequest take) {
    // requestReceived holds this mutex while the handler runs, so the exchange waits for a running
    // one to finish. For the same reason a handler must not call onRequest itself.
    const std::lock_guard guard(taking_);
    take_ = std::move(take);
  }

 private:
  std::mutex taking_;
  OnRequest take_ = [](const auto&) { return false; };
  std::function<void()> settle;
  // Kept apart from `heard`, so that ask can empty it without losing notes which the test has yet
  // to read.
  Journal answers;

  /// "not-authorized"
  static std::string nameOf(const ZarXmppStanzaError& error) {
    // The name ends at the first blank, slash or bracket, so attributes don't matter: in
    // "<not-authorized/>" the slash is at 15, which leaves the 14 characters from 1 on.
    const std::string text = xml::write(error);
    return text.substr(1, text.find_first_of(" />") - 1);
  }
  static std::string textOf(const ZarXmppIq& iq) {
    if (iq.error) return nameOf(*iq.error);
    const std::string text = xml::write(iq);
    // Cuts off the outer element: in "<iq><a/></iq>" begin is 4 and end is 8, which gives "<a/>".
    // In "<iq></iq>" both are 4, and the result is empty.
    const auto begin = text.find('>') + 1, end = text.rfind("</");
    return begin < end ? text.substr(begin, end - begin) : "";
  }

  void openCompleted(ZarLogInResult result) override { heard.note(result == ZarLogInResult::Ok ? "open" : "not open"); }
  void closed(ZarLogOutReason) override {}
  bool requestReceived(const ZarXmppIq& request) override {
    // The lock lasts only for this statement, so the notes and the reply below are made without
    // it.
    if (const std::lock_guard guard(taking_); take_(request)) return true;
    if (const auto* notice = std::get_if<ZarXmppComponentMessageNotify>(&request.payload))
      heard.note(*request.from + " notifies " + notice->message);
    else if (std::holds_alternative<ZarXmppMucMediaState>(request.payload))
      heard.note("the conference of " + *request.from + " has failed");
    else
      return false;
    return stream->reply(request);
  }

  /// "Ann comes: owner moderator 110 201", "Bob goes: none none 307"
  void presenceReceived(const ZarXmppPresence& presence) override {
    // Has to come before the check for an item, since a refusal need not carry one and would then
    // fail the test.
    if (const auto* error = ZarXmppFind<ZarXmppStanzaError>(presence.items))
      return heard.note("refused " + nameOf(*error));
    const auto* user = ZarXmppFind<ZarXmppMucUserElement>(presence.items);
    ASSERT_TRUE(user && user->item);
    std::string line = ZarXmppResource(*presence.from) + (presence.type ? " goes: " : " comes: ") +
                       std::string(xml::text(*user->item->affiliation)) + ' ' +
                       std::string(xml::text(*user->item->role));
    for (const auto& status : user->status) line += ' ' + std::to_string(status.code);
    if (user->destroy) line += " destroyed";
    heard.note(line);
  }

  /// "Ann says Hello", "Ann whispers …", "Ann said …" of what was before; "subject …"; "104"
  void messageReceived(const ZarXmppMessage& message) override {
    if (message.error) return heard.note("refused " + nameOf(*message.error));
    const std::string from = ZarXmppResource(*message.from);
    const auto* body = ZarXmppFind<ZarXmppBody>(message.extensions);
    const auto* subject = ZarXmppFind<ZarXmppSubject>(message.extensions);
    const auto* user = ZarXmppFind<ZarXmppMucUserElement>(message.extras);
    // Age outranks the kind of message: a delayed one is noted as "said", whether it went to all
    // or to one.
    const bool isOld = ZarXmppFind<ZarXmppDelayElement>(message.extras);
    const bool isForAll = message.type == ZarXmppMessageAttrsType::groupchat;
    if (body)
      heard.note(from + (isOld ? " said " : isForAll ? " says " : " whispers ") + body->text);
    else if (subject)
      heard.note("subject " + subject->text);
    else if (user && !user->status.empty())
      heard.note(std::to_string(user->status.front().code));
    else if (user && !user->invite.empty())
      heard.note("invited by " + user->invite.front().from.value_or("") + " with " + user->password.value_or("no PIN"));
    else if (user && user->decline)
      heard.note("declined by " + user->decline->from.value_or(""));
  }
};

}  // namespace test
