#include "zar/deriduzuviz/participants/remotespeaker.h"

#include <utility>

#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/participants/farend_impl.h"

namespace {

constexpr char kUnprocessed[] = "unprocessed";

class DarodRemoteSpeakerStream final : public DarodRemoteAudioStream {
 public:
  DarodRemoteSpeakerStream(std::shared_ptr<DarodFarEnd> speaker, std::shared_ptr<ZarLocalSource> source,
                           std::string name)
      : offered_(std::move(speaker), std::move(source)), name_(std::move(name)) {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteSpeakerStreamConstruct %s", name_.c_str());
  }

  ~DarodRemoteSpeakerStream() override {
    ZAR_LOG(DeridUzuvizLog, Info, "DarodRemoteSpeakerStreamDestruct %s", name_.c_str());
  }

  bool share() override { return offered_.share(); }
  void unshare() override { offered_.unshare(); }

  void sendFrame(const ZarAudioFrame& frame) override {
    if (!paused_ && !offered_.farEnd().paused) offered_.send(frame);
  }

  void setCapability(const ZarAudioFormat& format, std::chrono::nanoseconds) override {
    const std::lock_guard guard(lock_);
    format_ = format;
  }

  /// From here on the statistics tell what is sent, not what the microphone gives.
  void setCodec(const ZarCodec& codec) {
    const std::lock_guard guard(lock_);
    format_.sampleRate = codec.clockRate;
    format_.channels = codec.channels;
  }

  void setPaused(bool paused) override {
    paused_ = paused;
    // A moderator's mute counts too, so that the others don't see this user as speaking.
    ZarLocalSourceSetAttribute(offered_.source(), "paused", paused || offered_.farEnd().paused ? "true" : "false");
    ZarLocalSourceNotifyUpdated(offered_.source());
  }

  void setSignalType(bool unprocessed) override {
    ZarLocalSourceSetProcessed(offered_.source(), !unprocessed);
    ZarLocalSourceSetProcessing(offered_.source(), unprocessed ? kUnprocessed : "");
    ZarLocalSourceNotifyUpdated(offered_.source());
  }

  DarodRemoteSpeakerStreamStats stats() const override {
    std::unique_lock guard(lock_);
    DarodRemoteSpeakerStreamStats stats{name_, format_.sampleRate, format_.bitsPerSample(), format_.channels};
    guard.unlock();
    stats.codecName = offered_.codecName();
    if (const auto sent = ZarLocalSourceGetSenderStatistics(offered_.source())) {
      stats.sendNetworkBitRate = sent->sendBitRate;
      stats.sendNetworkRtt = sent->roundTripTime.value_or(std::chrono::nanoseconds()).count();
    }
    return stats;
  }

  std::shared_ptr<DarodRoomOrCall> owner() const { return offered_.farEnd().owner.lock(); }

 private:
  DarodOfferedSource offered_;
  const std::string name_;
  std::atomic<bool> paused_ = false;
  mutable std::mutex lock_;
  ZarAudioFormat format_{kZarFloat32, 32000, 1};
};

constexpr DarodFarEndKind kRemoteSpeaker{.type = "DarodRemoteSpeaker",
                                         .added = "DarodEndpointRemoteSpeakerAdded",
                                         .removed = "DarodEndpointRemoteSpeakerRemoved",
                                         .paused = "DarodEndpointOnRemoteSpeakerPaused",
                                         .resumed = "DarodEndpointRemoteSpeakerResumed"};

}  // namespace

struct DarodRemoteSpeaker final : DarodFarEnd, DarodRemoteAudioSink, std::enable_shared_from_this<DarodRemoteSpeaker> {
  using DarodFarEnd::DarodFarEnd;

  std::string name() const override { return id; }
  bool isPaused() const override { return paused; }
  bool isClientCanResume() const override { return DarodFarEndIsClientCanResume(*this); }

  std::shared_ptr<DarodRemoteAudioStream> createStream(const std::string& name) override {
    const auto room = owner.lock();
    const auto source = room ? room->createLocalSource({ZAR_SOURCETYPE_InteractiveAudio, name}) : nullptr;
    if (!source) return nullptr;
    const auto stream = std::make_shared<DarodRemoteSpeakerStream>(shared_from_this(), source, name);
    ZarLocalSourceSetUserData(*source, stream);
    return stream;
  }
};

std::shared_ptr<DarodRemoteSpeaker> DarodRemoteSpeakerConstruct(std::string name,
                                                                std::weak_ptr<DarodRoomOrCall> owner) {
  return std::make_shared<DarodRemoteSpeaker>(kRemoteSpeaker, std::move(name), std::move(owner));
}

DarodFarEnd& DarodFarEndOf(DarodRemoteSpeaker& speaker) { return speaker; }

std::shared_ptr<DarodRemoteAudioSink> DarodRemoteSpeakerGetSink(const std::shared_ptr<DarodRemoteSpeaker>& speaker) {
  return speaker;
}

void DarodRemoteSpeakerStreamOnEncoderCreated_(ZarLocalSource& source, const ZarCodec& codec) {
  const auto stream = std::static_pointer_cast<DarodRemoteSpeakerStream>(ZarLocalSourceGetUserData(source));
  if (!stream) return;
  stream->setCodec(codec);
  const auto owner = stream->owner();
  if (owner && ZarLocalSourceGetDescription(source).processing == kUnprocessed)
    owner->unprocessedAudioCodecChosen(DarodCodecIsOpus(codec));
}

bool DarodCodecIsOpus(const ZarCodec& codec) {
  const auto name = ZarCodecGetShownName(codec);
  return name == "OPUS" || name == "OPUS RED";
}
