// A membership that takes every request and does nothing. A test overrides what it wants to see, and speaks to the room
// through `room()`.
#pragma once

#include <mutex>

#include "zar/service/membership.h"

namespace test {

class ScriptedMembership : public ZarRoomMembership {
 public:
  /// Null once the room has gone.
  std::shared_ptr<ZarRoomMembershipListener> room() const {
    const std::lock_guard guard(lock_);
    return listener_.lock();
  }

  void setListener(std::weak_ptr<ZarRoomMembershipListener> listener) override {
    const std::lock_guard guard(lock_);
    listener_ = std::move(listener);
  }
  std::string roomKey() const override { return "room"; }
  bool createRoom() override { return true; }
  bool deleteRoom() override { return true; }
  bool join(const std::optional<ZarSecretText>&) override { return true; }
  bool leave() override { return true; }
  void terminate(const ZarRoomMembershipListener*) override {}
  bool getReflector() override { return true; }
  bool startMedia(const ZarSessionCapabilities&) override { return true; }
  bool stopMedia() override { return true; }
  bool setLocalCapabilities(const ZarSessionCapabilities&) override { return true; }
  ZarNameValuePairs remoteIdentity() const override { return {}; }
  bool showSource(const std::string&, const std::optional<ZarShowRequest>&) override { return true; }
  bool showSourceAutomatically(const std::string&) override { return true; }
  bool hideSource(const std::string&) override { return true; }
  bool setMaxAudioSources(std::uint32_t) override { return true; }
  bool showSelected(const std::vector<ZarGenerationRequest>&, bool) override { return true; }
  bool setSelfViewPolicy(ZarSelfViewPolicy) override { return true; }
  bool setDynamicViewPolicy(bool) override { return true; }
  void setGhostMode(std::uint32_t) override {}
  bool setDisplayText(const std::string&) override { return true; }
  bool controlCamera(const std::string&, const std::string&, const ZarXmppFeccCommands&) override { return true; }
  bool getProperties(PropertiesCallback) override { return true; }
  bool setProperties(const ZarRoomProperties&, ChangeCallback) override { return true; }
  bool setClearances(const std::vector<ZarRoomClearanceEntry>&, const ZarRoomCredential&, ChangeCallback) override {
    return true;
  }
  std::string presenter() const override { return {}; }
  bool setFavorite(bool) override { return true; }
  bool setRecorderPrefix(const std::optional<std::string>&) override { return true; }
  bool sendMessage(const std::string&) override { return true; }
  bool sendPrivateMessage(const std::string&, const std::string&) override { return true; }
  bool sendAppMessage(const std::string&, const std::string&) override { return true; }
  bool disconnectParticipants(const std::optional<std::vector<std::string>>&, const std::string&) override {
    return true;
  }
  bool invite(const std::vector<std::string>&) override { return true; }
  bool cancelInvite(const std::string&) override { return true; }
  bool rejectInvitation() override { return true; }

 private:
  mutable std::mutex lock_;
  std::weak_ptr<ZarRoomMembershipListener> listener_;
};

}  // namespace test
