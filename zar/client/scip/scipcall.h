// A SCIP session as the signalling of a call. Its functions are called by tests alone. Whoever made the session
// still initiates, accepts and terminates it:
//
//   auto signalling = ZarScipCallSignallingConstruct(session);
//   auto call = ZarCallConstruct(endpoint, signalling, callbacks);
//   ZarCallPrepareMedia(*call);
//   ZarScipSessionSendInitiate(*session, signalling->sessionListener());
#pragma once

#include <memory>

#include "zar/client/call.h"
#include "zar/scip/scipsession.h"

class ZarScipCallSignalling : public ZarCallSignalling {
 public:
  /// Passes the session's events on to the call that was made with this signalling. An incoming session doesn't report
  /// our own accept, so call this listener's `accepted` after sending that.
  virtual ZarScipSessionListener sessionListener() const = 0;
};

std::shared_ptr<ZarScipCallSignalling> ZarScipCallSignallingConstruct(std::shared_ptr<ZarScipSession> session);
