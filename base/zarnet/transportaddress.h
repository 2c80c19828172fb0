// Where a transport listens or connects to.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

class ZarTransport;

/// What one kind of transport needs to know beyond host and port, such as certificates. It never changes once it is
/// attached, so that addresses are copied freely.
class ZarTransportSettings {
 public:
  virtual ~ZarTransportSettings() = default;
};

struct ZarTransportAddress {
  std::shared_ptr<ZarTransport> transport;
  std::string host;  ///< a name or a numeric address, without brackets; empty stands for every local address
  std::uint16_t port = 0;
  std::shared_ptr<const ZarTransportSettings> settings;
};

/// Reads "host", "host:port", "[IPv6]:port" or a bare IPv6 address. Nothing when the port isn't a number up to 65535 or
/// a bracket stays open.
std::optional<ZarTransportAddress> ZarTransportAddressParse(std::shared_ptr<ZarTransport> transport,
                                                            std::string_view text);
std::string ZarTransportAddressFormat(const ZarTransportAddress& address);

/// The network of an IPv6 host, its first 64 bits, within which one computer may take any number of addresses. Any
/// other host as it is.
std::string ZarTransportAddressGetNetwork(const std::string& host);
