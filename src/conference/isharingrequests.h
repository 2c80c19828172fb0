#pragma once

#include <string>
#include <vector>

#include <boost/shared_ptr.hpp>

#include "ktlite/asyncrequest.h"
#include "ktlite/signallingrecords.h"
#include "ktlite/videosubscriber.h"

namespace ovra5 {

/// The part of a meeting's signalling that the views of shares use. Results are those of ConferenceClient. The request
/// object may be empty. A remote desktop is named by its sharing URI.
class ISharingRequests {
 public:
  virtual ~ISharingRequests() = default;

  virtual int requestRemotePointing(const boost::shared_ptr<IAsyncRequest>& request, const std::string& sharingURI) = 0;
  virtual int remotePointing(const boost::shared_ptr<IAsyncRequest>& request, const std::string& sharingURI,
                             const KtRemotePointing_tag& position) = 0;
  virtual int releaseRemotePointing(const boost::shared_ptr<IAsyncRequest>& request, const std::string& sharingURI) = 0;

  virtual int showOverlayCursorRequest(const boost::shared_ptr<IAsyncRequest>& request,
                                       const KtCursorPosition_tag& position) = 0;
  virtual int moveOverlayCursorRequest(const boost::shared_ptr<IAsyncRequest>& request,
                                       const KtCursorPosition_tag& position) = 0;
  virtual int hideOverlayCursorRequest(const boost::shared_ptr<IAsyncRequest>& request) = 0;

  /// Tells the service what this participant shares; the answer comes as a publish list event.
  virtual int getPublishListRequest(const boost::shared_ptr<IAsyncRequest>& request,
                                    const std::vector<DovanPublishSharingState_tag>& shares) = 0;
};

}  // namespace ovra5
