// A subscription to a server's events, beside those that a conference's member has by itself.
#pragma once

#include <functional>
#include <string>

#include "zar/cmcp/cmcpresult.h"

/// Lasts until it is dropped. A call of its listener that has begun may outlast that.
class ZarCmcpClientSubscriber;

/// The numbers are those of the log.
enum class ZarCmcpSubscribeFailure {
  NoResponse = 1,  ///< after this and a ServerError it is asked for again by itself; after any other it is over
  NoDialog,        ///< the server has taken it, but named no dialog for it
  PermissionDenied,
  UnknownPackage,
  UnknownResource,
  ClientError = 7,
  ServerError
};

/// Called without a lock.
struct ZarCmcpNotificationListener {
  /// With a document of the subscribed package. The server gets the result.
  std::function<ZarCmcpResult(const std::string& resource, const std::string& event)> notified;
  std::function<void(ZarCmcpSubscribeFailure)> failed{};  ///< may be empty
};
