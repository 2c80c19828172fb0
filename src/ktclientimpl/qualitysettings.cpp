#include "src/ktclientimpl/qualitysettings.h"

#include <algorithm>
#include <utility>

#include "src/adjust/ktclientadjuster.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/limitter/ktclientlimitter.h"

namespace ovra5 {

using core::conference::adjust::AdjusterInputs;
using core::conference::types::videoQualityOfPreference;

namespace {

constexpr const char* kNames[] = {"Send", "Recv"};

/// By the application's codes; one of them says 786 for 768, which services and applications have got used to.
constexpr std::pair<unsigned, std::uint32_t> kSendBandwidths[] = {{1, 1024}, {2, 2048}, {3, 3072},
                                                                  {4, 4096}, {6, 6144}, {7, 786}};

int preferenceFor(std::uint32_t kbps) {
  constexpr std::pair<std::uint32_t, int> kSteps[] = {{3072, 20}, {1024, 12}, {768, 10}, {512, 21}, {0, 3}};
  return std::find_if(std::begin(kSteps), std::end(kSteps), [=](const auto& step) { return kbps >= step.first; })
      ->second;
}

int preferenceOfQuality(std::int32_t quality) {
  constexpr std::pair<std::int32_t, int> kQualities[] = {{256, 3}, {512, 21}, {768, 10}, {10000, 20}};
  const auto found = std::find_if(std::begin(kQualities), std::end(kQualities),
                                  [=](const auto& each) { return each.first == quality; });
  return found == std::end(kQualities) ? 12 : found->second;
}

}  // namespace

std::optional<ImposedBandwidth> ImposedBandwidth::of(const KtSpecifiedBandwidth_tag& record) {
  const auto positive = [](std::int32_t kbps) { return static_cast<std::uint32_t>(std::max(kbps, 0)); };
  if (record.videoQuality != 0) {
    const auto kbps = positive(record.videoQuality);
    return ImposedBandwidth{kbps, kbps, preferenceOfQuality(record.videoQuality)};
  }
  const auto send = positive(record.upStreamBandwidth), receive = positive(record.downStreamBandwidth);
  if (send == 0 && receive == 0) return std::nullopt;
  return ImposedBandwidth{send, receive, preferenceFor(std::min(send, receive))};
}

// ---- bit rates

void QualitySettings::updateBitRate(Direction direction) {
  bitRateUpdates_[direction]([=, this] {
    std::unique_lock lock(mutex_);
    limits_[direction].isPending = false;
    const auto wish = limits_[direction].wish;
    lock.unlock();
    const AdjusterInputs unlimited;
    if (direction == Send) {
      core_.adjuster->changeSendMaxBitRateKbps(wish.value_or(unlimited.manualMaxSendBitRateKbps));
    } else {
      core_.adjuster->changeReceiveMaxBitRateKbps(wish.value_or(unlimited.manualMaxReceiveBitRateKbps));
    }
  });
}

bool QualitySettings::setMaxBitRate(Direction direction, std::uint32_t kbps) {
  {
    const std::lock_guard lock(mutex_);
    const char* const decider = direction == Send && core_.values.isSourceControlled ? "Send Source Control ON."
                                : imposedPreference_                                 ? "Specified BandWidth By Admin."
                                                                                     : nullptr;
    if (decider) {
      KT_LOG(logLevel::Info, "set%sMaxKBPS Failed. %s", kNames[direction], decider);
      return false;
    }
    limits_[direction].wish = kbps;
    limits_[direction].isPending = true;
  }
  const bool isConnected = isMediaConnected(core_.session.state());
  KT_LOG(logLevel::Info, "%s %sMaxKBPS : %u", isConnected ? "Success to set" : "Reserved", kNames[direction], kbps);
  if (isConnected) updateBitRate(direction);
  return true;
}

std::uint32_t QualitySettings::maxBitRate(Direction direction) const {
  if (isMediaConnected(core_.session.state())) {
    std::uint32_t kbps = 0;
    if (const auto adapter = core_.logic.adapter()) {
      direction == Send ? adapter->getMaxSendBitRateKbps(kbps) : adapter->getMaxReceiveBitRateKbps(kbps);
    }
    return kbps;
  }
  const std::lock_guard lock(mutex_);
  return limits_[direction].wish.value_or(0);
}

bool QualitySettings::setSendBandwidth(int layers, unsigned code) {
  const auto found = std::find_if(std::begin(kSendBandwidths), std::end(kSendBandwidths),
                                  [=](const auto& each) { return each.first == code; });
  if (found == std::end(kSendBandwidths)) return false;
  core_.adjuster->changeSendMaxBitRateKbps(found->second);
  KT_LOG(logLevel::Info, "Success to setSendBandWidth : sLayers = %d, bandwidth = %u", layers, code);
  return true;
}

// ---- picture quality

/// Every media connection begins with the present choice, so there is nothing to do before.
void QualitySettings::updateVideoQuality() {
  qualityUpdate_([this] {
    if (!isMediaConnected(core_.session.state())) return;
    const auto quality = videoQualityOfPreference(static_cast<std::uint32_t>(videoPreference()));
    KT_LOG(logLevel::Info, "manual video quality changed. width = %u, height = %u, fps = %u",
           quality.getResolution().getWidth(), quality.getResolution().getHeight(), quality.getFrameRate());
    core_.adjuster->changeManualLocalCameraVideoQuality(quality);
  });
}

void QualitySettings::setVideoPreference(int code) {
  {
    const std::lock_guard lock(mutex_);
    if (imposedPreference_) {
      KT_LOG(logLevel::Info, "VideoPreferences Set Failed. Specified BandWidth By Admin.");
      return;
    }
    videoPreference_ = code;
  }
  updateVideoQuality();
}

int QualitySettings::videoPreference() const {
  const std::lock_guard lock(mutex_);
  return imposedPreference_.value_or(videoPreference_);
}

// ---- number of participants, processor load

void QualitySettings::updateMaxParticipants() {
  participantsUpdate_([this] {
    if (core_.session.state() == SessionState::Joined)
      core_.adjuster->changeMaxCameraViewCount(static_cast<std::uint32_t>(maxParticipants()));
  });
}

void QualitySettings::setMaxParticipants(int count) {
  KT_LOG(logLevel::Info, "setMaxParticipants Count = %d", count);
  {
    const std::lock_guard lock(mutex_);
    maxParticipants_ = std::max(count, 0);
  }
  updateMaxParticipants();
}

int QualitySettings::maxParticipants() const {
  const std::lock_guard lock(mutex_);
  return maxParticipants_;
}

void QualitySettings::setLimitterEnabled(bool isEnabled) {
  KT_LOG(logLevel::Info, "local camera quality automatic limitter : %s", isEnabled ? "enabled" : "disabled");
  {
    const std::lock_guard lock(mutex_);
    isLimitterEnabled_ = isEnabled;
  }
  updateLimitter();
}

void QualitySettings::updateLimitter() {
  limitterUpdate_([this] {
    std::unique_lock lock(mutex_);
    const bool isEnabled = isLimitterEnabled_;
    lock.unlock();
    if (const auto limitter = core_.logic.limitter()) limitter->setLimitEnabled(isEnabled);
  });
}

// ---- the meeting's way

void QualitySettings::onLogicStarted() {
  {
    const std::lock_guard lock(mutex_);
    for (auto& limit : limits_) limit.isPending |= limit.wish.has_value();  // the adjuster has forgotten them
  }
  updateLimitter();
}

void QualitySettings::onMediaConnected() {
  const bool isSending = !core_.values.isSourceControlled;
  for (const auto direction : {Send, Receive}) {
    std::unique_lock lock(mutex_);
    auto& limit = limits_[direction];
    if (direction == Send && !isSending) limit.impose(0);
    const bool isPending = limit.isPending || limit.saved;
    lock.unlock();
    if (isPending) updateBitRate(direction);
  }
  updateVideoQuality();
}

bool QualitySettings::onBandwidthImposed(const KtSpecifiedBandwidth_tag& record) {
  if (!record.specifiedByAdmin) {
    const std::lock_guard lock(mutex_);
    imposedPreference_.reset();
    return true;
  }
  const auto imposed = ImposedBandwidth::of(record);
  if (!imposed) {
    KT_LOG(logLevel::Error, "specifiedBandwidth Parameter Error.");
    return false;
  }
  KT_LOG(logLevel::Info, "Bandwidth specified by the administrator : send = %u, receive = %u, video preference = %d",
         imposed->send, imposed->receive, imposed->videoPreference);
  const bool isSending = !core_.values.isSourceControlled;
  {
    const std::lock_guard lock(mutex_);
    imposedPreference_ = imposed->videoPreference;
    if (isSending) limits_[Send].impose(imposed->send);
    limits_[Receive].impose(imposed->receive);
  }
  if (isSending) updateBitRate(Send);
  updateBitRate(Receive);
  updateVideoQuality();
  return true;
}

void QualitySettings::onJoined() {
  updateMaxParticipants();
  std::unique_lock lock(mutex_);
  const bool isWished = limits_[Send].wish.has_value();
  lock.unlock();
  if (isWished) updateBitRate(Send);
}

void QualitySettings::onMeetingOver() {
  const std::lock_guard lock(mutex_);
  imposedPreference_.reset();
  for (auto& limit : limits_) {
    if (!limit.saved) continue;
    limit.wish = *std::exchange(limit.saved, std::nullopt);
    limit.isPending = true;
  }
}

}  // namespace ovra5
