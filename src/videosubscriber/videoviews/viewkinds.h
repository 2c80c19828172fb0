// The five kinds of views. Each is made by the watcher of its devices, started at once and stopped when it is dropped.
#pragma once

#include <atomic>
#include <string>
#include <utility>

#include <boost/shared_ptr.hpp>

#include "src/videosubscriber/videoviews/videoview.h"

namespace ovra5::core::conference {

class IRxDeridUzuviz;
class Participant;
struct LocalViewKind;
struct RemoteViewKind;

/// Shows the selected device of this computer. The two ids are those of the local participant.
class LocalVideoView : public VideoView {
 protected:
  LocalVideoView(const LocalViewKind& kind, boost::shared_ptr<IRxDeridUzuviz> adapter,
                 boost::shared_ptr<ImageProcessingManager> imageProcessingManager, const std::string& participantId,
                 const std::string& participantFullId, const std::string& displayName,
                 const rxcpp::observe_on_one_worker& coordination);
};

template <const LocalViewKind& kind>
class LocalVideoViewOf final : public LocalVideoView {
 public:
  template <class... Arguments>
  explicit LocalVideoViewOf(Arguments&&... arguments) : LocalVideoView(kind, std::forward<Arguments>(arguments)...) {}
};
extern const LocalViewKind localCameraKind, localMonitorKind, localWindowShareKind;
using LocalCameraView = LocalVideoViewOf<localCameraKind>;
using LocalMonitorView = LocalVideoViewOf<localMonitorKind>;
using LocalWindowShareView = LocalVideoViewOf<localWindowShareKind>;

/// Shows a device of another participant.
class RemoteVideoView : public VideoView {
 public:
  const boost::shared_ptr<Participant>& getParticipant() const { return participant_; }

 protected:
  RemoteVideoView(const RemoteViewKind& kind, boost::shared_ptr<SharedSetting> sharedSetting,
                  boost::shared_ptr<IRxDeridUzuviz> adapter,
                  boost::shared_ptr<ImageProcessingManager> imageProcessingManager, const std::string& displayName,
                  boost::shared_ptr<Participant> participant, const rxcpp::observe_on_one_worker& coordination);

 private:
  const boost::shared_ptr<Participant> participant_;
};

class RemoteCameraView final : public RemoteVideoView {
 public:
  RemoteCameraView(boost::shared_ptr<SharedSetting> sharedSetting, boost::shared_ptr<IRxDeridUzuviz> adapter,
                   boost::shared_ptr<ImageProcessingManager> imageProcessingManager, const std::string& displayName,
                   boost::shared_ptr<Participant> participant, bool isMarked,
                   const rxcpp::observe_on_one_worker& coordination);

  bool postRequest(bool isSelected) override;
  /// Each time the application selects this participant (true) or takes that back (false), also repeatedly.
  rxcpp::observable<bool> observeRequest() const { return rxRequest_.get_observable(); }

 private:
  const rxcpp::subjects::subject<bool> rxRequest_;
};

class RemoteWindowShareView final : public RemoteVideoView {
 public:
  RemoteWindowShareView(boost::shared_ptr<IRxDeridUzuviz> adapter,
                        boost::shared_ptr<ImageProcessingManager> imageProcessingManager,
                        const std::string& displayName, boost::shared_ptr<Participant> participant,
                        const rxcpp::observe_on_one_worker& coordination);

  /// Whether the application may point at this share; only at the one that is shown.
  bool isPointable() const { return pointable_; }
  bool setPointable(bool isPointable) { return pointable_.exchange(isPointable); }  ///< what it was before

 private:
  std::atomic<bool> pointable_{false};
};

}  // namespace ovra5::core::conference
