// The small texts in which portal and endpoint manager say things, and those that the session makes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/network/networkinterface.h"
#include "zar/portal/status.h"
#include "zar/records/credentials.h"

/// What a portal of some version can do.
struct ZarPortalAbilities {
  bool isSupported = false;
  bool tenantCapabilities = false, endpointBehavior = false, htmlInviteContent = false, authToken = false;
  bool featureAdditionalInfo = false, extData = false;

  bool operator==(const ZarPortalAbilities&) const = default;
};

/// The version reads "product-3.4.13(7)". A number that is missing counts as 0.
ZarPortalAbilities ZarPortalVersionRead(std::string_view version, ZarPortalLogInKind kind);

struct ZarPortalManagerAddress {
  std::optional<std::string> identity{};
  std::string address{};  ///< "host:port"
  std::optional<bool> isSecure{}, relayUsesTls{};

  bool operator==(const ZarPortalManagerAddress&) const = default;
};

/// "[identity@]host:port[;transport=TLS[&relayTLS=true]]"; the parameters go by their places, not their names. Nothing
/// without an address.
std::optional<ZarPortalManagerAddress> ZarPortalManagerAddressRead(std::string_view text);
/// The gateway service says "[identity@host:port;…]", with any character for the brackets. Nothing unless it has both.
std::optional<ZarPortalManagerAddress> ZarPortalGatewayConnectRead(std::string_view text);
/// The gateway service's answer to a join: a letter and a number.
ZarPortalStatus ZarPortalGatewayCodeRead(std::string_view code);

struct ZarPortalRelayAddress {
  std::string host{};  ///< empty: there is no relay
  std::uint16_t port = 443;

  bool operator==(const ZarPortalRelayAddress&) const = default;
};

/// "host:port[;…]"
ZarPortalRelayAddress ZarPortalRelayAddressRead(std::string_view text);

/// What the endpoint manager attaches to a join or a ring.
struct ZarPortalRouterInfo {
  std::uint32_t minMediaPort = 50000, maxMediaPort = 65535;
  bool alwaysUsesRelay = false;
  std::uint32_t conferenceId = 0, recurring = 0, inviterEntityId = 0;

  bool operator==(const ZarPortalRouterInfo&) const = default;
};

/// It looks like XML, but needn't be any. A text of 512 bytes or more isn't read.
ZarPortalRouterInfo ZarPortalRouterInfoRead(std::string_view text);

/// Who this endpoint is. Only a gateway has more than an id.
struct ZarPortalEndpoint {
  std::string id{}, displayName{}, sourceIp{}, model{};

  bool operator==(const ZarPortalEndpoint&) const = default;
};

ZarPortalEndpoint ZarPortalGatewayEndpointRead(std::string_view text);
/// From the first hardware address and the time, in nanoseconds since 1970.
std::string ZarPortalEndpointIdMake(const std::vector<ZarNetworkInterface>& interfaces, std::int64_t now);

/// The number with which the text begins; 0 when there is none, or it doesn't fit.
std::int32_t ZarPortalNumberRead(std::string_view text);
