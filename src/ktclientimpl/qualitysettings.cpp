#include "src/ktclientimpl/qualitysettings.h"

#include <algorithm>
#include <utility>

#include "src/adjust/ktclientadjuster.h"
#include "src/darod/rxderiduzuviz.h"
#include "src/ktclientimpl/clientcore.h"
#include "src/limitter/ktclientlimitter.h"
#include "src/types/videoquality.h"

namespace ovra5 {

using core::conference::RxDeridUzuviz;
using core::conference::adjust::AdjusterInputs;
using core::conference::adjust::KtClientAdjuster;
using core::conference::types::videoQualityOfPreference;

namespace {

/// How sending and receiving differ, in the order of QualitySettings::Direction.
constexpr struct {
  const char* name;        // as in "setSendMaxKBPS"
  const char* word;        // as in "set send bit rate"
  const char* valueLabel;  // of a value that waits for the media connection
  const char* stream;      // as the administrator's record calls it
  std::uint32_t AdjusterInputs::*input;
  void (KtClientAdjuster::*change)(std::uint32_t);
  bool (RxDeridUzuviz::*read)(std::uint32_t&);
} kDirections[] = {
    {"Send", "send", "SendMaxKBPS", "upStreamBandwidth", &AdjusterInputs::manualMaxSendBitRateKbps,
     &KtClientAdjuster::changeSendMaxBitRateKbps, &RxDeridUzuviz::getMaxSendBitRateKbps},
    {"Recv", "receive", "recvMaxKBPS", "downStreamBandwidth", &AdjusterInputs::manualMaxReceiveBitRateKbps,
     &KtClientAdjuster::changeReceiveMaxBitRateKbps, &RxDeridUzuviz::getMaxReceiveBitRateKbps},
};

/// By the application's codes. Code 7 really means 786, not 768.
constexpr struct {
  unsigned code;
  std::uint32_t kbps;
} kSendBandwidths[] = {{1, 1024}, {2, 2048}, {3, 3072}, {4, 4096}, {6, 6144}, {7, 786}};

// The video preferences that an administrator's limit can lead to.
constexpr int k352x288 = 3, k640x360 = 21, k800x450 = 10, k1280x720 = 12, k1920x1080 = 20;

int preferenceOfBitRate(std::uint32_t kbps) {
  if (kbps >= 3072) return k1920x1080;
  if (kbps >= 1024) return k1280x720;
  if (kbps >= 768) return k800x450;
  if (kbps >= 512) return k640x360;
  return k352x288;
}

/// The service names a quality by its bit rate.
int preferenceOfQuality(std::int32_t quality) {
  switch (quality) {
    case 256:
      return k352x288;
    case 512:
      return k640x360;
    case 768:
      return k800x450;
    case 10000:
      return k1920x1080;
    default:
      return k1280x720;
  }
}

void logImposed(const KtSpecifiedBandwidth_tag& record, const ImposedBandwidth& imposed) {
  const auto quality = videoQualityOfPreference(static_cast<std::uint32_t>(imposed.videoPreference));
  KT_LOG(logLevel::Info, "specifiedByAdmin    : %d", record.specifiedByAdmin);
  KT_LOG(logLevel::Info, "videoQuality        : %d", record.videoQuality);
  KT_LOG(logLevel::Info, "upStreamBandwidth   : %d", record.upStreamBandwidth);
  KT_LOG(logLevel::Info, "downStreamBandwidth : %d", record.downStreamBandwidth);
  KT_LOG(logLevel::Info, "videoPreferences    : %u, %u, %u,", quality.getResolution().getWidth(),
         quality.getResolution().getHeight(), quality.getFrameRate());
  KT_LOG(logLevel::Info, "sendMaxKbps         : %d", imposed.send);
  KT_LOG(logLevel::Info, "recvMaxKbps         : %d", imposed.receive);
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
  const auto lower = send != 0 && receive != 0 ? std::min(send, receive) : std::max(send, receive);
  return ImposedBandwidth{send, receive, preferenceOfBitRate(lower)};
}

// ---- bit rates

void QualitySettings::handToAdjuster(Direction direction, std::uint32_t kbps) {
  const auto& row = kDirections[direction];
  KT_LOG(logLevel::Info, "set %s bit rate : %u kbps", row.word, kbps);
  (*core_.adjuster.*row.change)(kbps);
}

void QualitySettings::applyBitRate(Direction direction) {
  const auto& row = kDirections[direction];
  const std::uint32_t builtIn = AdjusterInputs().*row.input;
  handToAdjuster(direction, choices().limits[direction].inForce().value_or(builtIn));
}

void QualitySettings::impose(Direction direction, std::uint32_t kbps) {
  {
    const std::lock_guard lock(mutex_);
    choices_.limits[direction].imposed = kbps;
  }
  bitRateUpdates_[direction].run();
}

bool QualitySettings::setMaxBitRate(Direction direction, std::uint32_t kbps) {
  const auto& row = kDirections[direction];
  if (direction == Send && core_.values.isSourceControlled) {
    KT_LOG(logLevel::Info, "Set Send Max KBPS Failed.");
    KT_LOG(logLevel::Info, "Send Source Conrtol ON.");
    return false;
  }
  {
    const std::lock_guard lock(mutex_);
    if (choices_.imposedPreference) {
      KT_LOG(logLevel::Info, "Specified BandWidth By Admin.");
      KT_LOG(logLevel::Info, "set%sMaxKBPS Failed.", row.name);
      return false;
    }
    choices_.limits[direction].wish = kbps;
  }
  if (isMediaConnected(core_.session.state())) {
    bitRateUpdates_[direction].run();
    KT_LOG(logLevel::Info, "Success to set%sMaxKBPS", row.name);
    KT_LOG(logLevel::Info, "kbps : %d", kbps);
  } else {
    KT_LOG(logLevel::Info, "Reserved to %sMaxKBPS", row.name);
    KT_LOG(logLevel::Info, "%s : %d", row.valueLabel, kbps);
  }
  return true;
}

std::uint32_t QualitySettings::maxBitRate(Direction direction) const {
  const auto& row = kDirections[direction];
  std::uint32_t kbps = 0;
  if (!isMediaConnected(core_.session.state())) {
    kbps = choices().limits[direction].inForce().value_or(0);
  } else if (const auto adapter = core_.logic.adapter()) {
    (*adapter.*row.read)(kbps);
  }
  KT_LOG(logLevel::Info, "Success to get%sMaxKBPS", row.name);
  return kbps;
}

bool QualitySettings::setSendBandwidth(int layers, unsigned code) {
  for (const auto& bandwidth : kSendBandwidths) {
    if (bandwidth.code != code) continue;
    handToAdjuster(Send, bandwidth.kbps);
    KT_LOG(logLevel::Info, "Success to setSendBandWidth");
    KT_LOG(logLevel::Info, "sLayers    : %d", layers);
    KT_LOG(logLevel::Info, "bandwidth  : %d", code);
    return true;
  }
  return false;
}

// ---- picture quality

void QualitySettings::applyVideoQuality() {
  const auto quality = videoQualityOfPreference(static_cast<std::uint32_t>(videoPreference()));
  const auto log = [&](const char* progress) {
    KT_LOG(logLevel::Info, "manual video quality %s. width = %u, height = %u, fps = %u", progress,
           quality.getResolution().getWidth(), quality.getResolution().getHeight(), quality.getFrameRate());
  };
  log("changing");
  if (!isMediaConnected(core_.session.state())) {  // every media connection begins with the present choice
    KT_LOG(logLevel::Info, "manual video quality reserved.");
    return;
  }
  log("changed");
  core_.adjuster->changeManualLocalCameraVideoQuality(quality);
}

void QualitySettings::setVideoPreference(int code) {
  {
    const std::lock_guard lock(mutex_);
    if (choices_.imposedPreference) {
      KT_LOG(logLevel::Info, "Specified BandWidth By Admin.");
      KT_LOG(logLevel::Info, "VideoPreferences Set Failed.");
      return;
    }
    choices_.videoPreference = code;
  }
  qualityUpdate_.run();
}

int QualitySettings::videoPreference() const {
  const Choices now = choices();
  return now.imposedPreference.value_or(now.videoPreference);
}

// ---- number of participants, processor load

void QualitySettings::applyMaxParticipants() {
  if (!core_.session.isJoined()) return;
  // A negative count becomes a huge one, which limits nothing.
  core_.adjuster->changeMaxCameraViewCount(static_cast<std::uint32_t>(maxParticipants()));
}

void QualitySettings::setMaxParticipants(int count) {
  {
    const std::lock_guard lock(mutex_);
    choices_.maxParticipants = count;
  }
  KT_LOG(logLevel::Info, "setMaxParticipants Count = %d", count);
  KT_LOG(logLevel::Info, "setMaxParticipants substituteCount = %d", count == 0 ? 1 : count);
  participantsUpdate_.run();
}

void QualitySettings::applyLimitterEnabled() {
  if (const auto limitter = core_.logic.limitter()) limitter->setLimitEnabled(choices().isLimitterEnabled);
}

void QualitySettings::setLimitterEnabled(bool isEnabled) {
  KT_LOG(logLevel::Info, "local camera quality automatic limitter : %s", isEnabled ? "enabled" : "disabled");
  {
    const std::lock_guard lock(mutex_);
    choices_.isLimitterEnabled = isEnabled;
  }
  limitterUpdate_.run();
}

// ---- steps of a meeting

/// The wishes are handed over for every connection, since the adjuster forgets them when the logic stops.
void QualitySettings::onMediaConnected() {
  if (core_.values.isSourceControlled) {
    impose(Send, 0);
    KT_LOG(logLevel::Info, "Send Bandwidth 0 Set in SourceMuteControlTimer Success.");
  }
  for (const auto direction : {Send, Receive}) {
    const Limit limit = choices().limits[direction];
    if (!limit.wish || limit.imposed) continue;
    bitRateUpdates_[direction].run();
    KT_LOG(logLevel::Info, "Success to set%sMaxKBPS in reservedParameterSettings", kDirections[direction].name);
  }
  qualityUpdate_.run();
}

bool QualitySettings::onBandwidthImposed(const KtSpecifiedBandwidth_tag& record) {
  if (!record.specifiedByAdmin) {
    KT_LOG(logLevel::Info, "SpecifiedBandWidthByAdmin No Setting.");
    return true;
  }
  const auto imposed = ImposedBandwidth::of(record);
  if (!imposed) {
    KT_LOG(logLevel::Error, "specifiedBandwidth Parameter Error.");
    return false;
  }
  {
    const std::lock_guard lock(mutex_);
    choices_.imposedPreference = imposed->videoPreference;
  }
  for (const auto direction : {Send, Receive}) {
    if (direction == Send && core_.values.isSourceControlled) {
      KT_LOG(logLevel::Info, "set specifiedBandwidth upStreamBandwidth Cancel.");
      KT_LOG(logLevel::Info, "Send Source Control ON");
      continue;
    }
    const auto kbps = direction == Send ? imposed->send : imposed->receive;
    if (kbps == 0) continue;
    impose(direction, kbps);
    KT_LOG(logLevel::Info, "set specifiedBandwidth %s Success.", kDirections[direction].stream);
  }
  qualityUpdate_.run();
  logImposed(record, *imposed);
  return true;
}

void QualitySettings::onJoined() {
  participantsUpdate_.run();
  if (!choices().limits[Send].inForce()) return;
  bitRateUpdates_[Send].run();
  KT_LOG(logLevel::Error, "Success to setSendMaxKBPS in onJoinedConference");
}

void QualitySettings::onMeetingOver() {
  std::unique_lock lock(mutex_);
  const Choices before = choices_;
  choices_.imposedPreference.reset();
  for (auto& limit : choices_.limits) limit.imposed.reset();
  lock.unlock();

  if (before.imposedPreference && core_.values.isSourceControlled) {  // the administrator's limit never applied
    KT_LOG(logLevel::Info, "setSendMaxKBPS Roll Back Cancel.");
    KT_LOG(logLevel::Info, "Send Source Control ON.");
  }
  for (const auto direction : {Send, Receive}) {
    if (!before.limits[direction].imposed) continue;
    bitRateUpdates_[direction].run();
    KT_LOG(logLevel::Info, "set%sMaxKBPS Roll Back Success.", kDirections[direction].name);
  }
}

}  // namespace ovra5
