#include "tests/zar/deriduzuviz/kit/scriptedcall.h"

#include <algorithm>
#include <atomic>

namespace test {

class ScriptedCall::Encoder final : public ZarEncoder {
 public:
  Encoder(ZarCodec codec, ZarSourceType type, std::weak_ptr<ScriptedCall> call)
      : codec_(std::move(codec)), type_(type), call_(std::move(call)) {}

  const ZarCodec& codec() const override { return codec_; }
  State state() const override { return {10'000, 100'000, 100'000, 10'000, 5, 1, 1, 0, halved_}; }

  bool encode(const ZarMediaFrame& frame) override {
    const auto call = note([&](Encoded& encoded) {
      ++encoded.frames;
      if (const auto* picture = std::get_if<ZarVideoFrame>(&frame)) {
        encoded.size = picture->size();
        halved_ = {picture->width / 2, picture->height / 2};
      }
    });
    if (call && call->onEncode) call->onEncode();
    return true;
  }

  void configure(const ZarEncoderConfiguration& configuration) override {
    note([&](Encoded& encoded) { encoded.configuration = configuration; });
  }

  void reset() override {}
  void requestIntra() override {}
  void setTargetBitRate(std::uint32_t) override {}
  void setShowRequest(const ZarShowRequest&) override {}
  void setCongested(bool) override {}
  void setLoss(std::uint8_t) override {}
  void setOpus(unsigned, unsigned, unsigned) override {}
  std::uint32_t estimateKbps(unsigned, unsigned, double) const override { return 10; }
  void setUpPace(const ZarPaceSetUp&) override {}

 private:
  std::shared_ptr<ScriptedCall> note(const std::function<void(Encoded&)>& change) {
    const auto call = call_.lock();
    if (!call) return nullptr;
    const std::lock_guard guard(call->lock_);
    change(call->encoded_[type_]);
    return call;
  }

  const ZarCodec codec_;
  const ZarSourceType type_;
  const std::weak_ptr<ScriptedCall> call_;
  std::atomic<ZarVideoSize> halved_{};  // the size to which it claims to have halved the last picture
};

std::shared_ptr<ScriptedCall> ScriptedCall::make(const std::shared_ptr<ovra5::Clock>& clock) {
  using Processor = ovra5::platform::ProcessorDescription;
  const auto call = std::make_shared<ScriptedCall>();
  call->media = ZarUserMediaEndpointConstruct(
      {.environment = {.clock = clock, .transports = call->network->transports()},
       .resources = {.clock = clock,
                     .processor = {Processor::Architecture::X64, Processor::Vendor::Intel, 23, 8, 3000},
                     .readProcessorTimes = [] { return std::nullopt; }},
       .watchInterfaces = [weak = std::weak_ptr(call)](auto changed) {
         if (const auto self = weak.lock()) self->changeInterfaces = std::move(changed);
         return nullptr;
       }});
  for (const char* name : {"VP8", "OPUS"}) {
    ZarUserMediaEndpointGetCodecPlugIns(*call->media)
        .setEncoder(name, [weak = std::weak_ptr(call)](const ZarCodec& codec, bool isShare, auto) {
          const auto type = codec.kind == ZarMediaKind::Audio ? ZAR_SOURCETYPE_InteractiveAudio
                            : isShare                         ? ZAR_SOURCETYPE_NoninteractiveVideo
                                                              : ZAR_SOURCETYPE_InteractiveVideo;
          return std::make_shared<Encoder>(codec, type, weak);
        });
  }
  const auto video = std::make_shared<const ZarCodec>(ZarCodec{ZarMediaKind::Video, "VP8", 90000});
  const auto audio = std::make_shared<const ZarCodec>(ZarCodec{ZarMediaKind::Audio, "OPUS", 48000, 2});
  call->connections = {ZarLocalConnectionConstruct(1, ZarMediaType::Video, {video}, {{}}, false),
                       ZarLocalConnectionConstruct(2, ZarMediaType::Audio, {audio}, {{}}, false),
                       ZarLocalConnectionConstruct(3, ZarMediaType::Application, {video}, {{}}, false)};
  return call;
}

void ScriptedCall::answer() {
  {
    const std::lock_guard guard(lock_);
    answered_ = true;
  }
  listener_.lock()->answered();
}

void ScriptedCall::offer(std::vector<ZarSourceDescription> sources) {
  std::unique_lock guard(lock_);
  mine_ = std::move(sources);
  const bool isAnswered = answered_;
  guard.unlock();
  if (isAnswered) listener_.lock()->updated(false);
}

void ScriptedCall::hangUp() { listener_.lock()->terminated(ZarSessionEndReason::RemoteTerminated); }

std::vector<ZarSourceDescription> ScriptedCall::sources() const {
  const std::lock_guard guard(lock_);
  return theirs_.sources.value_or(std::vector<ZarSourceDescription>{});
}

Lines ScriptedCall::offered() const {
  Lines names;
  for (const auto& source : sources()) {
    names.push_back(source.name + (source.type == ZAR_SOURCETYPE_NoninteractiveVideo ? " share" : "") +
                    (source.processing.empty() ? "" : " " + source.processing) +
                    (ZarSourceDescriptionIsPaused(source) == true ? " paused" : ""));
  }
  std::ranges::sort(names);
  return names;
}

Encoded ScriptedCall::encoded(ZarSourceType type) const {
  const std::lock_guard guard(lock_);
  return encoded_.contains(type) ? encoded_.at(type) : Encoded();
}

// Answers with the offer's own connections, on which nothing is sent.
std::optional<ZarSessionCapabilities> ScriptedCall::remoteCapabilities() const {
  const std::lock_guard guard(lock_);
  return ZarSessionCapabilities{.sources = mine_, .connections = theirs_.connections, .bandwidth = 100'000'000};
}

bool ScriptedCall::setLocalCapabilities(const ZarSessionCapabilities& capabilities) {
  ++offers;
  std::unique_lock guard(lock_);
  theirs_ = capabilities;
  const auto listener = answered_ ? listener_.lock() : nullptr;
  guard.unlock();
  if (listener) listener->updated(false);
  return true;
}

std::string ScriptedCall::iceUfrag() const {
  const std::lock_guard guard(lock_);
  return theirs_.connections.value().front().iceUfrag.value_or("");
}

bool ScriptedCall::showSource(const std::string& sourceId, const std::optional<ZarShowRequest>& request) {
  requests.note("on " + sourceId +
                (request && request->size
                     ? ' ' + std::to_string(request->size->width) + 'x' + std::to_string(request->size->height) + '@' +
                           std::to_string(request->frameRate.value_or(0))
                     : ""));
  return true;
}

bool ScriptedCall::hideSource(const std::string& sourceId) {
  requests.note("off " + sourceId);
  return true;
}

ZarSourceDescription sourceOf(ZarSourceType type, std::uint32_t id, std::string name) {
  const std::uint16_t connection = type == ZAR_SOURCETYPE_InteractiveVideo   ? 1
                                   : type == ZAR_SOURCETYPE_InteractiveAudio ? 2
                                                                             : 3;
  return {.id = std::to_string(id), .name = std::move(name), .type = type, .streams = {{id, std::nullopt, connection}}};
}

}  // namespace test
