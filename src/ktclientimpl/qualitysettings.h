// How much the meeting may send and receive: the application's wishes and what the meeting's administrator imposes. The
// adjuster makes the best of them.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

#include "ktlite/signallingrecords.h"
#include "src/ktclientimpl/update.h"

namespace ovra5 {

struct ClientCore;

/// What the administrator's record means: kilobits per second, 0 for a direction that it doesn't limit, and a video
/// preference code. Nothing when it is void.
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
  /// Goes to the adjuster at once, whoever decides, and isn't kept. False for an unknown code.
  bool setSendBandwidth(int layers, unsigned code);
  void setVideoPreference(int code);
  int videoPreference() const;
  void setMaxParticipants(int count);
  int maxParticipants() const { return choices().maxParticipants; }
  void setLimitterEnabled(bool isEnabled);

  // ---- steps of a meeting
  void onLogicStarted() { limitterUpdate_.run(); }
  void onMediaConnected();
  /// False when the record is void.
  bool onBandwidthImposed(const KtSpecifiedBandwidth_tag& record);
  void onJoined();
  void onMeetingOver();

 private:
  /// Kilobits per second. Where there is neither value, the adjuster's own holds.
  struct Limit {
    std::optional<std::uint32_t> inForce() const { return imposed ? imposed : wish; }

    std::optional<std::uint32_t> wish;
    std::optional<std::uint32_t> imposed;  // for one meeting, by its administrator or on a supervisor
  };
  struct Choices {
    Limit limits[2];  // by direction
    int videoPreference = 0;
    std::optional<int> imposedPreference;  // while the administrator decides
    int maxParticipants = 16;
    bool isLimitterEnabled = true;
  };

  Choices choices() const {
    const std::lock_guard lock(mutex_);
    return choices_;
  }
  void impose(Direction direction, std::uint32_t kbps);
  void handToAdjuster(Direction direction, std::uint32_t kbps);

  // What the updates below do.
  void applyBitRate(Direction direction);
  void applyVideoQuality();
  void applyMaxParticipants();
  void applyLimitterEnabled();

  ClientCore& core_;
  mutable std::mutex mutex_;
  Choices choices_;
  Update bitRateUpdates_[2]{Update([this] { applyBitRate(Send); }), Update([this] { applyBitRate(Receive); })};
  Update qualityUpdate_{[this] { applyVideoQuality(); }};
  Update participantsUpdate_{[this] { applyMaxParticipants(); }};
  Update limitterUpdate_{[this] { applyLimitterEnabled(); }};
};

}  // namespace ovra5
