// Proves to a server who we are, in one of the ways that it offers.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes/secret.h"

class ZarXmppSasl {
 public:
  /// By the best of the mechanisms; null when there is none. One that shows the password to the server is taken on a
  /// secure connection only. `user` is without its domain, and empty for anybody.
  static std::unique_ptr<ZarXmppSasl> choose(const std::vector<std::string>& offered, bool isSecure,
                                             const std::string& user, const ZarSecretText& password);

  virtual ~ZarXmppSasl() = default;

  virtual std::string mechanism() const = 0;
  /// Texts in Base64. The first call takes none, and its text goes out with the mechanism's name. False for a challenge
  /// that the mechanism doesn't allow.
  virtual bool answer(std::string_view challenge, ZarSecretText& response) = 0;
  /// Whether the server, too, has proved that it knows the password, where the mechanism asks that of it. `last` came
  /// with its consent.
  virtual bool verifyServer(std::string_view last) = 0;
};
