// An SRTP master key as Jingle's `crypto` element, whose texts are those of RFC 4568, and back.
#pragma once

#include <optional>

#include "zar/records/media/connectiondescription.h"
#include "zar/xmpp/jingle/description.xsd.h"

/// Nothing when no suite has the component's cipher and authentication.
std::optional<ZarJingleRtpCryptoElementType> ZarJingleRtpCryptoElementTypeConstructFromGeneric(const ZarMasterKey& key,
                                                                                               const ZarComponent& rtp);

/// Also gives the components the cipher and authentication of its suite, as far as its parameters don't turn them off.
/// Nothing, with the components as they were, when the element can't be used.
std::optional<ZarMasterKey> ZarMasterKeyConstructFromJingle(const ZarJingleRtpCryptoElementType& crypto,
                                                            ZarComponent& rtp, ZarComponent& rtcp);
