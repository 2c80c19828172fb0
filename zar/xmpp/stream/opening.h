// Opens a stream, or resumes it after an interruption: each message of the server leads to our next one. There is no
// thread or socket here.
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "base/bytes/secret.h"
#include "zar/xmpp/stream/ending.h"
#include "zar/xmpp/stream/negotiation.h"
#include "zar/xmpp/stream/sasl.h"
#include "zar/xmpp/stream/stream.xsd.h"

struct ZarXmppIdentity {
  bool isClient = true;
  std::string domain{};  ///< for which the stream is opened
  std::string user{};    ///< within it; empty: anybody
  ZarSecretText secret{};
  std::string resource{};
  bool isSecure = false;  ///< the connection hides what is said
};

struct ZarXmppResumption {
  std::string id{};           ///< empty: there is nothing to resume
  std::uint32_t handled = 0;  ///< stanzas, in all
};

class ZarXmppOpening {
 public:
  struct Restarts {};  ///< both ends begin the stream anew
  struct Opens {
    std::string address;
    bool isManaged = false;  ///< stanzas are counted
    std::string resumeId;    ///< empty: it can't be resumed
  };
  struct GoesOn {
    std::uint32_t handled;
  };
  using Outcome = std::variant<std::monostate, Restarts, Opens, GoesOn, ZarXmppEnding>;
  /// Sends one element.
  using Send = std::function<void(std::initializer_list<std::string_view>)>;

  /// The opening tag has been sent. `identity` outlives this.
  ZarXmppOpening(const ZarXmppIdentity& identity, ZarXmppResumption resumed, Send send);

  Outcome take(const ZarXmppStreamPart& part);

 private:
  Outcome advance(ZarXmppNegotiationEvent event, const ZarXmppStreamPart& part);
  Outcome act(ZarXmppNegotiationAction action, const ZarXmppStreamPart& part);
  Outcome logIn(const ZarXmppStreamFeatures& features);
  Outcome answer(const std::string& challenge);
  Outcome resume(const ZarXmppStreamPart& part);
  Outcome bind();
  Outcome manage(const ZarXmppStreamPart& bound);

  const ZarXmppIdentity& identity_;
  const ZarXmppResumption resumed_;
  const Send send_;
  ZarXmppNegotiationState state_;
  std::unique_ptr<ZarXmppSasl> sasl_;
  bool isManagementOffered_ = false;
  std::string address_;
};
