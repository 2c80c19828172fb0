// A SCIP session as the signalling of a call. Whoever made the session still initiates, accepts and terminates it:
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
  /// Leads the session's events to the call that has been made with this signalling. A session that came in tells
  /// nobody of its own accept: call `accepted` of this listener after sending that.
  virtual ZarScipSessionListener sessionListener() const = 0;
};

std::shared_ptr<ZarScipCallSignalling> ZarScipCallSignallingConstruct(std::shared_ptr<ZarScipSession> session);
