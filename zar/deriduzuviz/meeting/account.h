// The side of a sign-in that has nothing to do with its meeting: contacts, invitations to other rooms, and answers
// about the account. Any thread may call.
#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "zar/deriduzuviz/endpoint/endpoint.h"
#include "zar/deriduzuviz/meeting/accountevents.h"
#include "zar/service/signalingservice.h"

class VorizUzavAccount : public ZarSignalingListener {
 public:
  VorizUzavAccount(std::shared_ptr<DarodEndpoint> endpoint, DarodAccountEvents events)
      : endpoint(std::move(endpoint)), events_(std::move(events)) {}

  void contactUpdated(const ZarContact& contact) override;
  void contactRemoved(const std::string& id) override;
  void invited(const std::shared_ptr<ZarRoomMembership>& room, const ZarContact& inviter,
               const std::string& message) override;
  void invitationCancelled(const std::shared_ptr<ZarRoomMembership>& room, const ZarRoomProperties& properties,
                           const std::string& message) override;
  void responseReceived(const ZarProperties& response) override;

  /// Ordered by their ids.
  std::vector<DarodContact> contacts() const;
  bool tellsOfContacts() const;

  /// False when nobody listens.
  template <class Callback, class... Arguments>
  bool report(Callback DarodAccountEvents::*event, const Arguments&... arguments) {
    const std::lock_guard guard(lock_);
    return post(event, arguments...);
  }
  /// What has been reported by then is still told.
  void endReports();

  const std::shared_ptr<DarodEndpoint> endpoint;

 private:
  /// The contact that is the user.
  virtual std::string ownId() = 0;

  /// Under the lock.
  template <class Callback, class... Arguments>
  bool post(Callback DarodAccountEvents::*event, const Arguments&... arguments) {
    const Callback& callback = events_.*event;
    if (callback) DarodEndpointGetReportQueue(*endpoint).post([=] { callback(arguments...); });
    return callback != nullptr;
  }

  mutable std::mutex lock_;
  DarodAccountEvents events_;
  std::map<std::string, DarodContact> contacts_;
};
