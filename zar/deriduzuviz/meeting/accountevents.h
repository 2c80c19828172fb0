// What an account hears beside its meeting: of its contacts, of invitations to other rooms, and how it may sign in.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "zar/deriduzuviz/contact/contact.h"
#include "zar/records/properties.h"

enum class DarodUserGetAuthTypesResult {
  OK,
  ConnectionFailed,
  ConnectionLost,
  ConnectionTimeout,
  NoResponse,
  TlsFailed,
  ServiceUnavailable,
  WebProxyAuthenticationFailed,
  MiscLocalError,
  MiscRemoteError,
  UnSupportedTenantVersion,
  NoValidNetworkInterface,
};

/// 6 has no name.
enum class DarodUserAuthType : int {
  Guest,
  Password,
  AccessToken,
  RefreshToken,
  ProvisionToken,
  Facebook,
  Saml = 7,
  Cac,
};

struct DarodAuthType {
  DarodUserAuthType type{};
  ZarProperties properties{};  ///< "LoginUrl"
};

struct DarodRoomInvitation {
  std::string roomKey{};
  DarodContact inviter{};  ///< without an id when the room doesn't say who it is
  std::string message{};
  std::function<bool()> reject{};  ///< false once the invitation, or the sign-in, is over
};

/// Any may be empty. They come on the endpoint's report queue, until the sign-in ends.
struct DarodAccountEvents {
  std::function<void(const DarodContact&)> onSelfUpdated{}, onContactUpdated{};
  std::function<void(const std::string& id)> onContactRemoved{};

  /// Without it every invitation is rejected.
  std::function<void(const DarodRoomInvitation&)> onInvited{};
  std::function<void(const std::string& roomKey, const std::string& reason)> onInvitationCancelled{};

  /// The service tells this unasked, and the sign-in ends with it.
  std::function<void(DarodUserGetAuthTypesResult, const std::vector<DarodAuthType>&)> onAuthTypes{};
  std::function<void(const std::string& url)> onPasswordResetUrl{};
  std::function<void(const std::string& proxy)> onWebProxyCredentialsRequest{};
};
