// What a service of the XMPP road has beyond a portal's. The library has no such service; a program may bring its own.
#pragma once

#include <functional>
#include <string>

#include "zar/records/reflectorcontext.h"
#include "zar/service/signalingservice.h"

struct ZarComponentProperties;  // zar/xmpp/props.xsd.h

class VorizUzavXmppService : public ZarSignalingService {
 public:
  virtual void setComponentProperties(const ZarComponentProperties& properties) = 0;
  /// Its rooms can be had only once it has named their service, which may be after the sign-in.
  virtual void setRoomServiceListener(std::function<void(const std::string& address)> appeared) = 0;
  virtual void sendStatistics(const ZarReflectorContext& reflector, const std::string& name,
                              const std::string& text) = 0;
};
