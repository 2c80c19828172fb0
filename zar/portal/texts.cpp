#include "zar/portal/texts.h"

#include <algorithm>
#include <charconv>
#include <cinttypes>
#include <cstdio>
#include <tuple>

#include "base/bytes/anycase.h"
#include "base/tables/lookup.h"

namespace {

/// Takes the text up to the next `mark` off `rest`, and the mark too; all of it when there is no mark.
std::string_view takeUntil(std::string_view& rest, char mark) {
  const auto taken = rest.substr(0, rest.find(mark));
  rest.remove_prefix(std::min(rest.size(), taken.size() + 1));
  return taken;
}

bool has(std::string_view text, char mark) { return text.find(mark) != text.npos; }

template <class Number>
Number numberOf(std::string_view text) {
  Number number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

std::string hexOf(std::uint64_t number) {
  char text[17];
  std::snprintf(text, sizeof text, "%" PRIX64, number);
  return text;
}

}  // namespace

std::int32_t ZarPortalNumberRead(std::string_view text) { return numberOf<std::int32_t>(text); }

ZarPortalAbilities ZarPortalVersionRead(std::string_view version, ZarPortalLogInKind kind) {
  if (!has(version, ')')) return {};
  takeUntil(version, '-');
  const auto major = numberOf<unsigned>(takeUntil(version, '.'));
  const auto minor = numberOf<unsigned>(takeUntil(version, '.'));
  const auto release = numberOf<unsigned>(takeUntil(version, '('));
  const auto since = [&](unsigned first) { return std::tuple(major, minor, release) >= std::tuple(3u, 4u, first); };
  const bool isSaml = kind == ZarPortalLogInKind::Saml;
  return {.isSupported = since(isSaml ? 5 : 4),
          .tenantCapabilities = since(5),
          .endpointBehavior = since(7),
          .htmlInviteContent = since(7),
          .authToken = since(8) && !isSaml,
          .featureAdditionalInfo = major >= 3 && minor >= 4 && release >= 10,  // each by itself: 4.0.0 lacks it
          .extData = since(13)};
}

std::optional<ZarPortalManagerAddress> ZarPortalManagerAddressRead(std::string_view text) {
  ZarPortalManagerAddress manager;
  if (has(text, '@')) {
    if (const auto identity = takeUntil(text, '@'); !identity.empty()) manager.identity = identity;
  }
  manager.address = takeUntil(text, ';');
  if (manager.address.empty()) return std::nullopt;
  auto parameters = takeUntil(text, ';');
  if (parameters.empty()) return manager;
  if (auto first = takeUntil(parameters, '&'); has(first, '=')) {
    takeUntil(first, '=');
    manager.isSecure = ZarEqualInAnyCase(first, "TLS");
  }
  auto second = takeUntil(parameters, '&');
  takeUntil(second, '=');
  manager.relayUsesTls = second == "true";
  return manager;
}

std::optional<ZarPortalManagerAddress> ZarPortalGatewayConnectRead(std::string_view text) {
  if (text.size() < 2) return std::nullopt;
  const auto manager = ZarPortalManagerAddressRead(text.substr(1, text.size() - 2));
  if (!manager || !manager->identity) return std::nullopt;
  return ZarPortalManagerAddress{.identity = manager->identity, .address = manager->address};
}

ZarPortalStatus ZarPortalGatewayCodeRead(std::string_view code) {
  using enum ZarPortalStatus;
  const int number = ZarPortalNumberRead(code.substr(!code.empty()));
  return ZarLookUp(number, GeneralFault,
                   {{200, Ok},
                    {401, WrongPin},
                    {403, WrongPin},
                    {404, EntityNotFound},
                    {427, EntityNotFound},
                    {423, ConferenceLocked},
                    {425, RoomFull}});
}

ZarPortalRelayAddress ZarPortalRelayAddressRead(std::string_view text) {
  ZarPortalRelayAddress relay;
  if (!has(text, ':')) return relay;
  relay.host = takeUntil(text, ':');
  if (const auto port = numberOf<std::uint16_t>(text); port != 0) relay.port = port;
  return relay;
}

ZarPortalRouterInfo ZarPortalRouterInfoRead(std::string_view text) {
  constexpr std::size_t kTooLong = 512;
  ZarPortalRouterInfo info;
  if (text.size() >= kTooLong) return info;
  const auto after = [&](std::string_view tag) {
    const auto at = text.find(tag);
    auto rest = at == text.npos ? std::string_view() : text.substr(at + tag.size());
    return takeUntil(rest, '<');
  };
  const std::pair<std::string_view, std::uint32_t&> numbers[] = {{"<minMediaPort>", info.minMediaPort},
                                                                 {"<maxMediaPort>", info.maxMediaPort},
                                                                 {"<conferenceId>", info.conferenceId},
                                                                 {"<recurring>", info.recurring},
                                                                 {"<inviterEntityID>", info.inviterEntityId}};
  for (const auto& [tag, number] : numbers) {
    if (const auto value = after(tag); !value.empty()) number = numberOf<std::uint32_t>(value);
  }
  const auto relay = after("<vrProxyConfig>");
  info.alwaysUsesRelay = !relay.empty() && relay != "AUTO";
  return info;
}

ZarPortalEndpoint ZarPortalGatewayEndpointRead(std::string_view text) {
  ZarPortalEndpoint endpoint;
  const std::pair<std::string_view, std::string&> fields[] = {{"endpointId:", endpoint.id},
                                                              {"displayName:", endpoint.displayName},
                                                              {"sourceIp:", endpoint.sourceIp},
                                                              {"endpointModel:", endpoint.model}};
  while (!text.empty()) {
    const auto token = takeUntil(text, '~');
    for (const auto& [name, field] : fields) {
      if (token.starts_with(name)) field = token.substr(name.size());
    }
  }
  return endpoint;
}

std::string ZarPortalEndpointIdMake(const std::vector<ZarNetworkInterface>& interfaces, std::int64_t now) {
  constexpr std::uint64_t kTick = 100;
  const auto hardware = std::ranges::find_if(interfaces, [](const ZarNetworkInterface& one) {
    return one.type != ZarNetworkInterfaceType::Loopback && !one.hardwareAddress.empty();
  });
  std::string id;
  if (hardware != interfaces.end()) {
    for (const std::uint8_t byte : hardware->hardwareAddress) id += hexOf(byte);
  }
  return id + '-' + hexOf(static_cast<std::uint64_t>(now) / kTick * kTick);
}
