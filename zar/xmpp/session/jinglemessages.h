// What a Jingle session says, as rules without a session: its changes, its requests to show, and why it ends.
#pragma once

#include <optional>

#include "zar/records/media/capabilities.h"
#include "zar/records/media/showrequest.h"
#include "zar/xmpp/jingle/jingle.xsd.h"
#include "zar/xmpp/xmpp.xsd.h"

/// A content action and what it adds, modifies or removes.
struct ZarJingleChange {
  ZarJingleAction action;
  ZarSessionCapabilities part;
};

/// The first step from what the peer knows to what there is now; nothing when that is the same.
std::optional<ZarJingleChange> ZarJingleChangeFind(const ZarSessionCapabilities& known,
                                                   const ZarSessionCapabilities& present);
void ZarJingleChangeApply(const ZarJingleChange& change, ZarSessionCapabilities& capabilities);

/// Without wishes it has no parameters either.
ZarJingleViewSource ZarJingleViewSourceConstruct(std::string sourceId, const std::optional<ZarShowRequest>& request);
std::optional<ZarShowRequest> ZarJingleViewSourceGetRequest(const ZarJingleViewSource& source);

/// The reason to send to the peer, and the one that is read from it.
ZarJingleReason ZarJingleReasonConstruct(ZarSessionEndReason reason);
ZarSessionEndReason ZarJingleReasonGetEnd(const std::optional<ZarJingleReason>& reason);
/// Why a session ends whose offer or answer was refused like this.
ZarSessionEndReason ZarJingleRefusalGetEnd(const ZarXmppStanzaError& error);
/// Whether the peer has no such session any more, or isn't there itself.
bool ZarJingleRefusalIsEnd(const ZarXmppStanzaError& error);
/// Whether the message was lost because the peer's server can't be reached for now. The session may go on.
bool ZarJingleRefusalIsPassing(const ZarXmppStanzaError& error);

/// What the peer has said of its contents so far. Candidates may come one by one behind their content, and some even
/// before the answer to which they belong.
class ZarJingleContents {
 public:
  /// Adds the names of our own offer's contents, so that the peer's answers to them are accepted.
  void expect(const std::vector<ZarJingleContent>& offer);
  /// Completes each content that is only a part, and remembers the whole. What belongs to no known name is left out.
  std::vector<ZarJingleContent> complete(std::vector<ZarJingleContent> received);
  void remove(const std::vector<ZarJingleContent>& contents);

 private:
  std::vector<ZarJingleContent> known_;
};
