// The plain beginning of a stream that goes on under TLS: the transport below a TLS transport.
#pragma once

#include <memory>

#include "base/timer/clock.h"
#include "base/zarnet/transport.h"

/// Besides these, the statuses of the transport below come through.
enum ZarXmppStartTlsStatus : int {
  kZarXmppStartTlsRefused = 0x6000001,  ///< the server has no TLS, or something is in its way
  kZarXmppStartTlsSendFailed = 0x6000002,
};

/// `domain` is the server's XMPP name. Without a clock it takes the process's.
std::shared_ptr<ZarTransport> ZarXmppStartTlsTransportConstruct(std::shared_ptr<ZarTransport> lower, std::string domain,
                                                                std::shared_ptr<ovra5::Clock> clock = nullptr);
