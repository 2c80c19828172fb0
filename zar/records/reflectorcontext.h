// How media finds its way to the router of one conference, which rooms call their reflector.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes/secret.h"

/// A relay or a web proxy.
struct ZarReflectorProxy {
  std::string address{};
  std::uint16_t port = 0;
  bool onTls = false, onTls12 = false;
  ZarSecretText auth{};  ///< "user:password" for a web proxy; empty: none
  /// Who vouches for its certificate: a PEM file, else PEM text, else the system.
  std::string authorityFile{}, authorityText{};
};

struct ZarReflectorPorts {
  std::uint32_t low = 0, high = 0;
};

struct ZarReflectorContext {
  std::string address{};  ///< the relay's; empty: there is none
  std::string conferenceId{};
  std::optional<ZarReflectorProxy> webProxy{};
  std::optional<ZarReflectorProxy> relay{};       ///< also given on a direct route, as a way to fall back on
  std::optional<ZarReflectorPorts> mediaPorts{};  ///< the local ports that media may use
  std::vector<ZarSecretText> turn{};              ///< "turn:" and "turns:" addresses, with their credentials
};
