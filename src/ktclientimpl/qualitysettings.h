// How much the meeting may send and receive: the application's wishes and what the meeting's administrator imposes. The
// adjuster makes the best of them.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

#include "ktlite/signallingrecords.h"
#include "src/ktclientimpl/update.h"
#include "src/types/videoquality.h"

namespace ovra5 {

struct ClientCore;

/// What the administrator's record means: kilobits per second and a video preference code. Nothing when it is void.
struct ImposedBandwidth {
  std::uint32_t send, receive;
  int videoPreference;
  bool operator==(const ImposedBandwidth&) const = default;
  static std::optional<ImposedBandwidth> of(const KtSpecifiedBandwidth_tag& record);
};

class QualitySettings {
 public:
  enum Direction { Send, Receive };

  explicit QualitySettings(ClientCore& core) : core_(core) {}

  /// False while the administrator decides, and for sending while this client must not.
  bool setMaxBitRate(Direction direction, std::uint32_t kbps);
  std::uint32_t maxBitRate(Direction direction) const;  ///< in a meeting the one in force
  bool setSendBandwidth(int layers, unsigned code);
  void setVideoPreference(int code);
  int videoPreference() const;
  void setMaxParticipants(int count);
  int maxParticipants() const;
  void setLimitterEnabled(bool isEnabled);

  // ---- the meeting's way
  void onLogicStarted();
  void onMediaConnected();
  /// False when the record is void.
  bool onBandwidthImposed(const KtSpecifiedBandwidth_tag& record);
  void onJoined();
  void onMeetingOver();

 private:
  /// A limit that nobody has set leaves the decision to the adjuster.
  struct Limit {
    std::optional<std::uint32_t> wish;
    std::optional<std::optional<std::uint32_t>> saved;  // the wish before something else was imposed
    bool isPending = false;                             // until the next media connection

    void impose(std::uint32_t kbps) {
      if (!saved) saved = wish;
      wish = kbps;
    }
  };

  void updateBitRate(Direction direction);
  void updateVideoQuality();
  void updateMaxParticipants();
  void updateLimitter();

  ClientCore& core_;
  mutable std::mutex mutex_;
  Limit limits_[2];
  int videoPreference_ = 0;
  std::optional<int> imposedPreference_;  // while the administrator decides
  int maxParticipants_ = 16;
  bool isLimitterEnabled_ = true;
  Update bitRateUpdates_[2], qualityUpdate_, participantsUpdate_, limitterUpdate_;
};

}  // namespace ovra5
