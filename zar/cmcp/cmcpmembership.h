// What every membership of a room does alike, by whatever road it reaches the conference: the room's wishes about what
// it receives go straight to the conference's member.
#pragma once

#include <atomic>
#include <memory>

#include "zar/cmcp/clientmember.h"
#include "zar/service/membership.h"

/// What the room hears of a join that failed, and of an end that the conference has brought about.
ZarRoomMediaFailReason ZarCmcpJoinResultGetFailReason(ZarCmcpJoinResult result);
ZarRoomMediaDisableReason ZarCmcpRemovalCauseGetDisableReason(ZarCmcpRemovalCause cause);

class ZarCmcpMembership : public ZarRoomMembership {
 public:
  bool showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) final;
  bool showSourceAutomatically(const std::string& sourceId) final;
  bool hideSource(const std::string& sourceId) final;
  bool setMaxAudioSources(std::uint32_t count) final;
  bool showSelected(const std::vector<ZarGenerationRequest>& generations, bool switchOthersOff) final;
  bool setSelfViewPolicy(ZarSelfViewPolicy policy) final;
  bool setDynamicViewPolicy(bool evenIfStaticallyViewed) final;
  void setGhostMode(std::uint32_t mode) final;
  bool setDisplayText(const std::string& text) final;

 protected:
  struct ConferenceAccess {
    std::shared_ptr<ZarCmcpClientMember> member{};  ///< null before it joins
    bool hasMedia = false;
    bool isDead = false;
  };
  /// Called without a lock.
  virtual ConferenceAccess conferenceAccess() const = 0;

  /// Applies the settings that a join carries.
  void prepare(ZarCmcpClientMember& member) const;
  /// Sends the first requests of a member that has joined. Called before the join is reported, so that the room's own
  /// requests come later and replace them.
  void begin(ZarCmcpClientMember& member) const;

 private:
  bool ask(const std::function<bool(ZarCmcpClientMember&)>& request) const;

  std::atomic<std::optional<std::uint32_t>> audioSources_{};
  std::atomic<ZarCmcpGhostMode> ghostMode_{ZarCmcpGhostMode::gen};
};
