// The application's event sinks and request objects.
#pragma once

#include <boost/make_shared.hpp>
#include <boost/shared_ptr.hpp>

#include "ktlite/asyncrequest.h"
#include "ktlite/eventsinks.h"
#include "src/application/calltracker.h"

namespace ovra5 {

class ISharingRequests;

/// Shared with components that report to the application by themselves, so it may outlive the client.
struct Sinks : IChatEventSink {
  const boost::shared_ptr<ApplicationCallTracker> callTracker = boost::make_shared<ApplicationCallTracker>();
  SinkBox<IClientEventSink> client{callTracker};
  SinkBox<IChatEventSink> chat{callTracker};
  SinkBox<IAudioEnergyEventSink> audioEnergy{callTracker};
  SinkBox<ITranslationEventSink> translation{callTracker};

  // Passes the chat on as tracked calls, since the signalling's receiving thread delivers that too.
  void onChatMessageAdded(const KtChatLog_tag* message) override {
    chat.notify(&IChatEventSink::onChatMessageAdded, message);
  }
  void onChatLogUpdated(const KtChatLog_tag* const* first, int count) override {
    chat.notify(&IChatEventSink::onChatLogUpdated, first, count);
  }

  void clear() {
    client.set({});
    chat.set({});
    audioEnergy.set({});
    translation.set({});
  }
};

/// The application's request object, whose calls are tracked. Empty for an empty one.
boost::shared_ptr<IAsyncRequest> trackRequest(const boost::shared_ptr<Sinks>& sinks,
                                              const boost::shared_ptr<IAsyncRequest>& request);
/// The same for all request objects that the application gives to the views.
boost::shared_ptr<ISharingRequests> trackSharingRequests(const boost::shared_ptr<Sinks>& sinks,
                                                         const boost::shared_ptr<ISharingRequests>& signalling);

}  // namespace ovra5
