// Why a stream couldn't be opened, or has ended, in the words of the service above it.
#pragma once

#include "zar/service/signalingservice.h"
#include "zar/xmpp/stream/stream.xsd.h"

struct ZarXmppEnding {
  ZarLogInResult result;   ///< while it was being opened
  ZarLogOutReason reason;  ///< later
};

/// From the status of a connection and what was wrong with its certificate.
ZarXmppEnding ZarXmppEndingOfConnection(int status, long verifyResult);
/// From the server's words.
ZarXmppEnding ZarXmppEndingOfError(const ZarXmppStreamError& error);
ZarXmppEnding ZarXmppEndingOfLogin(const ZarXmppStreamError& failure);
