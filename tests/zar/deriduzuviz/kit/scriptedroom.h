// As much of a room as the endpoint and the participants need. Its local sources and its resource manager are those of
// a real media session; its participants come and send when the test says so.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "tests/zar/deriduzuviz/kit/scriptedcall.h"
#include "zar/deriduzuviz/participants/participant.h"

namespace test {

class ScriptedRoom final : public DarodConference,
                           public DarodRoomOrCall,
                           public ZarRemoteSourceListener,
                           public std::enable_shared_from_this<ScriptedRoom> {
 public:
  struct Member {
    /// Ids begin at 1001.
    std::shared_ptr<ZarRemoteSource> add(ZarSourceDescription description) const;
    std::shared_ptr<ZarRemoteSource> add(ZarSourceType type, const std::string& name) const;
    void remove(const ZarRemoteSource& source) const { DarodParticipantRemoveRemoteSource(*participant, source); }
    void send(const ZarRemoteSource& source, const ZarMediaFrame& frame) const {
      DarodParticipantAddFrame_(*participant, source, frame);
    }

    ScriptedRoom& room;
    std::shared_ptr<ZarRemoteParticipant> remote;
    std::shared_ptr<DarodParticipant> participant;
  };

  /// It is one of the endpoint's conferences, and sending, until the last reference goes.
  static std::shared_ptr<ScriptedRoom> join(Desk& desk);

  Member admit(const std::string& name, bool local = false);
  Lines offered() const { return farEnd->offered(); }
  DarodConferenceSettings settings() const;

  std::shared_ptr<ScriptedCall> farEnd;
  const std::shared_ptr<DarodAttachments> attachments = DarodAttachmentsConstruct(true);
  std::shared_ptr<DarodRemoteRenderer> renderer;
  std::shared_ptr<DarodRemoteSpeaker> speaker;

  /// Of remote sources: "on", "on 640x360@30" from the resource manager, "auto", "off", "steer <id>"; of slots
  /// "slot 1 on", "slot 1 off".
  Journal requests;
  Journal microphoneEvents;  ///< "Paused" …
  std::atomic<int> staticSources = 0, countedSources = -1;

 private:
  void selectionChanged(const DarodSelectedDevices& selection) override;
  void settingsChanged(const DarodConferenceSettings& settings) override;
  bool requestToSpeak() override;
  bool requestToResumeVideo() override;
  void remoteVideoSourcesCounted(std::size_t count) override { countedSources = static_cast<int>(count); }

  std::shared_ptr<ZarLocalSource> createLocalSource(ZarLocalSourceSetUp setUp) override;
  std::shared_ptr<ZarResourceManager> resourceManager() override;
  void remoteDeviceEvent(const DarodDevice& device, const std::shared_ptr<DarodParticipant>& participant,
                         DarodDeviceState state) override;
  void remoteAudioLevel(const std::shared_ptr<DarodParticipant>& participant,
                        const std::shared_ptr<DarodRemoteMicrophone>& microphone, std::int32_t energy) override;
  void updateStaticSourceCount(bool increment) override { staticSources += increment ? 1 : -1; }
  void showSlotWithoutParameters(std::uint32_t slot) override { note("slot " + std::to_string(slot) + " on"); }
  void hideSlot(std::uint32_t slot) override { note("slot " + std::to_string(slot) + " off"); }

  bool showSource(const ZarRemoteSource&, const std::optional<ZarShowRequest>&) override { return note("on"); }
  bool stopSource(const ZarRemoteSource&) override { return note("auto"); }
  bool hideSource(const ZarRemoteSource&) override { return note("off"); }
  bool controlCamera(const ZarRemoteSource&, const ZarXmppFeccCommands& commands) override;

  bool note(std::string request);
  void leave();

  std::weak_ptr<DarodEndpoint> endpoint_;
  std::shared_ptr<ovra5::Clock> clock_;
  std::shared_ptr<ZarCall> media_;
  std::atomic<std::uint32_t> lastId_ = 1000;
  mutable std::mutex lock_;
  std::vector<std::shared_ptr<DarodParticipant>> participants_;
  DarodConferenceSettings settings_;
};

}  // namespace test
