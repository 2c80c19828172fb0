// Asks once, within 5 s, whether a genuine endpoint manager of our version answers at an address.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "zar/conferenceserver/connmgr/proxyinfo.h"
#include "zar/conferenceserver/tls/tlssettings.h"

struct ZarCsEmcpConnectionCheck;

struct ZarCsEmcpConnectionCheckResult {
  enum class Code {
    None,  ///< it didn't come as far as asking
    SendFailed,
    Closed,
    TooSlow,
    Unparsable,
    WrongTransaction = 6,
    NoAcknowledgement,
    OtherAcknowledgement,
    Acknowledged,
  };

  bool connectFailed = false;
  bool certificateFailed = false;  ///< `verifyResult` says why
  bool hostNameFailed = false;
  std::string localAddress{}, remoteAddress{};
  long verifyResult = 0;
  Code resultCode = Code::None;
  bool versionIncompatible = false;
  bool remoteIdMismatch = false;

  // Of the reply; the types are the alternatives' numbers in the schema.
  std::string remoteVersion{}, remoteSenderId{};
  std::uint32_t messageId = 0;
  int messageType = 3;
  int acknowledgementType = 2;
};

/// Runs on a thread of the transport or the clock, without a lock; it may stop or drop the check.
using ZarCsEmcpConnectionCheckCallback = std::function<void(bool success, const ZarCsEmcpConnectionCheckResult&)>;

/// Null without `epId` or callback, or when the route is refused. Dropping the last reference stops it.
std::shared_ptr<ZarCsEmcpConnectionCheck> ZarCsEmcpConnectionCheckConstruct(const std::string& epId,
                                                                            const ZarCsNetwork& network,
                                                                            ZarCsEmcpConnectionCheckCallback callback);

/// `destAddress` is "host:port"; an empty `remoteId` fits every manager; without `tls` the connection is plain. After
/// true the callback comes exactly once, unless the check is stopped first. A check starts only once.
bool ZarCsEmcpConnectionCheckStart(ZarCsEmcpConnectionCheck& check, const std::string& remoteId,
                                   const std::string& destAddress, const std::optional<ZarCsTlsSettings>& tls);

/// No callback begins after it, and one that runs on another thread is waited for.
void ZarCsEmcpConnectionCheckStop(ZarCsEmcpConnectionCheck& check);
