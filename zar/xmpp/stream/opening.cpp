/*
 * Leads a stream from its opening tag to the point where stanzas can flow. Each part from the
 * server becomes an event, the negotiation table gives the next state and one action, and the
 * action usually sends our next element. The caller sees only the outcome: an empty one means to
 * wait for more, the others to restart, to begin, to go on with an old stream, or to give up.
 * Steps that the server doesn't offer are passed over by feeding Refused into the table ourselves.
 */
#include "zar/xmpp/stream/opening.h"

#include <openssl/evp.h>

#include <utility>

#include "base/bytes/hex.h"
#include "base/xml/xml.h"
#include "zar/xmpp/stream/framing.h"
#include "zar/xmpp/stream/log.h"

using State = ZarXmppNegotiationState;
using Event = ZarXmppNegotiationEvent;
using Action = ZarXmppNegotiationAction;
using Part = ZarXmppStreamPart;
using Outcome = ZarXmppOpening::Outcome;

namespace {

constexpr char kBindId[] = "bind";
constexpr std::string_view kLogin = " xmlns='urn:ietf:params:xml:ns:xmpp-sasl'";

constexpr ZarXmppEnding kProtocolError{ZarLogInResult::MiscError, ZarLogOutReason::MiscError},
    kForgotten{ZarLogInResult::ConnectionLost, ZarLogOutReason::ConnectionLost},
    kNotProved{ZarLogInResult::MiscAuthError, ZarLogOutReason::InvalidAuthentication};

// A part without content counts as the stream's header, just as kOpen does. An iq counts only with
// the id of our bind request; others give no event, so `take` ignores them.
std::optional<Event> eventOf(const Part& part) {
  switch (part.content.index()) {
    case 0:
    case Part::kOpen:
      return Event::Header;
    case Part::kFeatures:
      return Event::Features;
    case Part::kChallenge:
      return Event::Challenge;
    case Part::kSuccess:
      return Event::Success;
    case Part::kHandshake:
      return Event::Handshake;
    case Part::kEnabled:
      return Event::Managed;
    case Part::kResumed:
      return Event::Resumed;
    case Part::kFailed:
      return Event::Refused;
    case Part::kIq:
      if (std::get<Part::kIq>(part.content).id == kBindId) return Event::Bound;
      return std::nullopt;
    default:
      return std::nullopt;
  }
}

/// In hexadecimal digits.
std::string sha1(const ZarSecretText& text) {
  // Has room for the longest digest of OpenSSL. SHA-1 fills 20 bytes of it, which become 40
  // digits.
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  EVP_Digest(text.data(), text.size(), digest, &size, EVP_sha1(), nullptr);
  return ZarHexEncode({digest, size});
}

}  // namespace

ZarXmppOpening::ZarXmppOpening(const ZarXmppIdentity& identity, ZarXmppResumption resumed, Send send)
    : identity_(identity),
      resumed_(std::move(resumed)),
      send_(std::move(send)),
      state_(identity.isClient ? State::Greeting : State::Introducing) {}

Outcome ZarXmppOpening::take(const Part& part) {
  // A failure ends the opening in any state, so it doesn't go through the table.
  if (const auto* failure = std::get_if<Part::kFailure>(&part.content)) return ZarXmppEndingOfLogin(*failure);
  const auto event = eventOf(part);
  return event ? advance(*event, part) : Outcome();
}

Outcome ZarXmppOpening::advance(Event event, const Part& part) {
  const auto step = ZarXmppNegotiationStepOn(state_, event);
  if (!step) return {};
  // Set before the action runs, because `resume` and `manage` may call `advance` again, which must
  // start from the new state.
  state_ = step->next;
  return act(step->actions.front(), part);  // every row has exactly one action
}

// The std::get calls below rely on the table: an action that needs a certain content stands only
// in rows whose event comes from that content. A new row has to keep to this, or std::get throws.
Outcome ZarXmppOpening::act(Action action, const Part& part) {
  switch (action) {
    case Action::LogIn:
      return logIn(std::get<Part::kFeatures>(part.content));
    case Action::Answer:
      return answer(std::get<Part::kChallenge>(part.content));
    case Action::Restart:
      // The server has to prove itself too before the login counts. That needs the `sasl_` of the
      // exchange, so it is dropped only afterwards.
      if (!sasl_->verifyServer(std::get<Part::kSuccess>(part.content))) return kNotProved;
      sasl_ = nullptr;
      return Restarts();
    case Action::Resume:
      return resume(part);
    case Action::Bind:
      return bind();
    case Action::Manage:
      return manage(part);
    case Action::Prove: {
      // The proof is the hash of the stream's id, taken from the header, followed directly by the
      // secret. Both ends must join them in this order.
      ZarSecretText proof;
      const std::string id = part.id.value_or("");
      proof.reserve(id.size() + identity_.secret.size());
      proof.append(id).append(identity_.secret);
      send_({"<handshake>", sha1(proof), "</handshake>"});
      return {};
    }
    case Action::Open: {
      if (!identity_.isClient) return Opens{.address = identity_.domain, .resumeId = {}};
      // Null when managing was refused or never asked for; the stream then opens without counting.
      // With resume='true' and id='x7', `resumeId` is "x7"; without `resume` the stanzas are
      // counted, but the id is left out.
      const auto* managed = std::get_if<Part::kEnabled>(&part.content);
      const std::string resume = managed ? managed->resume.value_or("") : "";
      const bool canResume = resume == "true" || resume == "1";
      return Opens{address_, managed != nullptr, canResume ? managed->id.value_or("") : ""};
    }
    case Action::GoOn:
      return GoesOn{std::get<Part::kResumed>(part.content).h};
  }
  return {};
}

Outcome ZarXmppOpening::logIn(const ZarXmppStreamFeatures& features) {
  const auto offered = features.mechanisms.value_or(ZarXmppStreamMechanisms()).mechanism;
  sasl_ = ZarXmppSasl::choose(offered, identity_.isSecure, identity_.user, identity_.secret);
  ZarSecretText response;
  if (!sasl_ || !sasl_->answer({}, response)) {
    ZAR_LOG(ZarXmppStreamLog, Error, "None of the %zu ways to log in to %s will do", offered.size(),
            identity_.domain.c_str());
    return kNotProved;
  }
  // "=" stands for an empty response; no text would mean that there is none.
  const std::string_view text = response.empty() ? "=" : std::string_view(response);
  send_({"<auth", kLogin, " mechanism='", sasl_->mechanism(), "'>", text, "</auth>"});
  return {};
}

Outcome ZarXmppOpening::answer(const std::string& challenge) {
  ZarSecretText response;
  if (!sasl_->answer(challenge, response)) return kNotProved;
  send_({"<response", kLogin, ">", response, "</response>"});
  return {};
}

Outcome ZarXmppOpening::resume(const Part& part) {
  // Kept for `manage`, which gets the answer to the bind request and no longer sees the features.
  isManagementOffered_ = std::get<Part::kFeatures>(part.content).sm.has_value();
  // With nothing to resume, this moves on from Resuming to Binding at once, as if the server had
  // refused.
  if (resumed_.id.empty()) return advance(Event::Refused, part);
  send_({xml::write(ZarXmppStreamHandled{.h = resumed_.handled, .previd = resumed_.id},
                    {.element = "resume", .xmlns = kZarXmppManagementXmlns})});
  return {};
}

Outcome ZarXmppOpening::bind() {
  // The server no longer knows the stream to resume, so the stanzas of the interruption are lost.
  if (!resumed_.id.empty()) return kForgotten;
  ZarXmppBindMessage bind;
  // An empty resource isn't sent at all, which leaves the choice to the server.
  if (!identity_.resource.empty()) bind.address.emplace<ZarXmppBindMessage::kResource>(identity_.resource);
  send_({xml::write(ZarXmppIq{.id = kBindId, .type = ZarXmppIqAttrsType::set, .payload = std::move(bind)},
                    {.xmlns = kZarXmppClientXmlns, .followsXmlns = true})});
  return {};
}

// Takes our full address from the answer to the bind request. An error with the same id comes here
// as well, but carries no address and so ends the opening.
Outcome ZarXmppOpening::manage(const Part& bound) {
  const auto* bind = std::get_if<ZarXmppIq::kBind>(&std::get<Part::kIq>(bound.content).payload);
  const auto* address = bind ? std::get_if<ZarXmppBindMessage::kJid>(&bind->address) : nullptr;
  if (!address) return kProtocolError;
  address_ = *address;
  // Goes to Open without asking. The part passed on is the iq, so the Open action finds no
  // kEnabled in it and reports an unmanaged stream.
  if (!isManagementOffered_) return advance(Event::Refused, bound);
  send_({"<enable xmlns='", kZarXmppManagementXmlns, "' resume='true'/>"});
  return {};
}
