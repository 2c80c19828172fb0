// Plain TCP and UDP.
#pragma once

#include <memory>

#include "base/zarnet/transport.h"

/// Threads that serve sockets. Each connection is served by one of them at a time.
struct ZarSocketEngine;

std::shared_ptr<ZarSocketEngine> ZarSocketEngineConstruct(unsigned threads = 1);

/// "TCP". Connecting gives up after 20 seconds.
std::shared_ptr<ZarTransport> ZarTcpTransportConstruct(std::shared_ptr<ZarSocketEngine> engine);

/// "UDP". Each source address that sends to a listening socket counts as a connection, and is forgotten when that is
/// dropped; a socket serves at most a thousand of them.
std::shared_ptr<ZarTransport> ZarUdpTransportConstruct(std::shared_ptr<ZarSocketEngine> engine);
