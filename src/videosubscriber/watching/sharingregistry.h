// Who shares what, as the two sources tell it: the conferencing stack, which delivers the pictures, and the meeting's
// signalling, which announces the shares. They arrive over different connections and may disagree for a while.
#pragma once

#include <functional>
#include <list>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "ktlite/signallingrecords.h"

namespace ovra5::core::conference {

/// One participant whose share has pictures.
struct SharingVideo {
  enum class Kind { RemoteWindowShare, LocalWindowShare, LocalMonitor, VirtualWindowShare };
  Kind kind = Kind::RemoteWindowShare;
  std::string participantId;       ///< as the signalling names the participant
  std::string mediaParticipantId;  ///< the conferencing stack's full identifier
  bool isLocal() const { return kind != Kind::RemoteWindowShare; }
};

/// What the owner has to publish after a change, in this order.
struct SharingEvent {
  enum class Type {
    OwnShare,  ///< `share.isSelf`: whether the newest announced share is the own one
    Started,
    Stopped,
    Recheck,  ///< a video came or went: the two sources may no longer agree
    Changed,  ///< another share may have to be shown
  } type;
  DovanPublishSharingState_tag share = {};
};

/// The rules alone: no lock, no timer, no log. Every change returns what has to be told of it.
class SharingRegistry {
 public:
  using Share = DovanPublishSharingState_tag;
  using Events = std::vector<SharingEvent>;

  // ---- the conferencing stack
  Events addSharingVideo(const SharingVideo& video);
  Events removeSharingVideo(const std::string& participantId);
  Events removeLocalSharingVideo();

  // ---- the signalling
  Events onSharingStarted(const Share& share);
  Events onSharingStopped(const std::string& participantId);
  /// Not every service says that the share of somebody who leaves has ended. It ends with its pictures: while they go
  /// on, perhaps only the sharer's signalling was cut for a moment.
  Events onSharerLeft(const std::string& participantId);
  void onSharerBack(const std::string& participantId);
  /// Replaces everything announced so far. The first list of a meeting also puts the videos in order.
  Events applyCurrentPublishList(const std::vector<Share>& shares);
  bool hasPublishList() const { return hasPublishList_; }
  void forgetAnnouncements();  ///< the meeting is over

  /// The share to show; null when nobody shares.
  const SharingVideo* front() const { return sharingVideos_.empty() ? nullptr : &sharingVideos_.front(); }
  /// The signalling has announced this participant's share as one that may be shown.
  bool isConfirmed(const std::string& participantId) const;

  /// How the newest video and the newest announcement go together. The log shows the numbers.
  enum class Pattern { NeitherExists = 1, DifferentSharers = 2, SameSharer = 3, OnlyOneExists = 4 };
  Pattern pattern() const;
  bool isConsistent() const { return pattern() == Pattern::NeitherExists || pattern() == Pattern::SameSharer; }
  /// For when both sides agree again: reports shares whose video had gone meanwhile as started once more.
  Events reannounce();
  /// What this participant sees, to tell the meeting. `nameOf` is asked about shares that haven't been announced and
  /// gives nothing for somebody unknown.
  std::vector<Share> buildPublishList(
      const std::function<std::optional<std::string>(const std::string& id)>& nameOf) const;

 private:
  struct SharingState {
    Share share;
    bool isSharingVideoRemoved = false;  // its pictures have gone since it was announced
    bool isFromFirstPublishList = false;
    bool hasSharerLeft = false;
  };
  using Videos = std::list<SharingVideo>;
  using States = std::list<SharingState>;

  Videos::iterator findSharingVideo(const std::string& participantId);
  States::iterator findSharingState(const std::string& participantId);
  Videos::iterator placeFor(const std::string& participantId);
  void reorderSharingVideosByFirstPublishList();
  SharingEvent ownShareEvent() const;

  Videos sharingVideos_;                   // the first one is shown
  States sharingStates_;                   // the newest first; a publish list brings its own order
  std::map<std::string, bool> confirmed_;  // by participant: whether the share may be shown
  bool hasPublishList_ = false;
};

}  // namespace ovra5::core::conference
