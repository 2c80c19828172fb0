#include <algorithm>
#include <exception>

#include "zar/deriduzuviz/devices/videosource_impl.h"
#include "zar/deriduzuviz/log.h"

DarodVideoSource::~DarodVideoSource() {
  halt();
  for (const auto& link : streams_.local) link.stream->stop();
  for (const auto& link : streams_.remote) link.stream->disable();
}

DarodVideoSource::Streams DarodVideoSource::streams() const {
  const std::lock_guard guard(lock);
  return streams_;
}

bool DarodVideoSource::addRemote(const std::shared_ptr<DarodRemoteVideoSink>& renderer) {
  if (streams().remote.streamIn(*renderer)) return requestReconfigure();
  ZAR_LOG(DeridUzuvizLog, Info, "%sAddToRemoteRenderer %s > %s", type, subject().c_str(), renderer->name().c_str());

  const auto missed = std::make_shared<StreamCalls>();
  {
    const std::lock_guard guard(lock);
    std::erase_if(missed_, [](const auto& calls) { return calls.expired(); });
    missed_.push_back(missed);
  }
  const Offer first = offer();
  const auto stream = renderer->createStream(first.name, first.type, first.constraints,
                                             whileAlive(this, &DarodVideoSource::requestReconfigure));
  if (!stream) return false;
  // Set before the stream is shared, so that its first announcement to the far end is complete.
  if (first.lowLatency) stream->setLowLatencyProfile(true);
  if (first.targetBitRate) stream->setTargetBitRate(*first.targetBitRate);
  if (first.control) stream->setCameraControlCapabilities(first.control->first, first.control->second);
  {
    const ZarNotifier::Lock guard(notifier, lock);
    std::erase_if(missed_, [&](const auto& calls) { return calls.lock() == missed; });
    if (!streams_.remote.add({renderer, stream})) return true;
    for (const auto& tell : *missed) notifier.post([stream, tell] { tell(*stream); });
  }

  const bool waits = first.waitsWhilePaused && renderer->isPaused();
  if (!waits && !stream->enable()) {
    std::unique_lock guard(lock);
    const auto failed = streams_.remote.remove(*renderer);
    guard.unlock();
    return false;
  }
  if (streams().remote.streamIn(*renderer) != stream) stream->disable();  // removed before it was enabled
  return requestReconfigure();
}

bool DarodVideoSource::removeRemote(const DarodRemoteVideoSink& renderer) {
  std::unique_lock guard(lock);
  const auto removed = streams_.remote.remove(renderer);
  guard.unlock();
  if (removed.stream) {
    ZAR_LOG(DeridUzuvizLog, Info, "%sRemoveFromRemoteRenderer %s < %s", type, subject().c_str(),
            renderer.name().c_str());
    removed.stream->disable();
  }
  return requestReconfigure();
}

bool DarodVideoSource::addLocal(const std::shared_ptr<DarodLocalVideoSink>& renderer) {
  const auto device = handle();
  if (!device) return false;
  if (!streams().local.streamIn(*renderer)) {
    ZAR_LOG(DeridUzuvizLog, Info, "%sAddToLocalRenderer %s > %s", type, subject().c_str(), renderer->name().c_str());
    const auto stream = renderer->addStream(*device, whileAlive(this, &DarodVideoSource::requestReconfigure));
    if (!stream) return false;
    std::unique_lock guard(lock);
    const bool isKept = enabled && streams_.local.add({renderer, stream});
    guard.unlock();
    if (!isKept) {
      stream->stop();
      return enabled;
    }
    onLocalStreamAdded(stream);
  }
  requestReconfigure();
  return true;
}

bool DarodVideoSource::removeLocal(const DarodLocalVideoSink& renderer) {
  const auto self = shared_from_this();  // the stream may have the last reference
  std::unique_lock guard(lock);
  const auto removed = streams_.local.remove(renderer);
  guard.unlock();
  if (removed.stream) {
    ZAR_LOG(DeridUzuvizLog, Info, "%sRemoveFromLocalRenderer %s < %s", type, subject().c_str(),
            renderer.name().c_str());
    removed.stream->stop();
  }
  return requestReconfigure();
}

void DarodVideoSource::tellRemoteStreams(std::function<void(DarodRemoteVideoStream&)> tell) {
  for (const auto& weak : missed_)
    if (const auto calls = weak.lock()) calls->push_back(tell);
  if (streams_.remote.empty()) return;
  notifier.post([links = streams_.remote, tell = std::move(tell)] {
    for (const auto& link : links) tell(*link.stream);
  });
}

void DarodVideoSource::labelPreviews(const std::string& label, bool isStreamLabel) {
  for (const auto& link : streams_.local) labelPreview(link.stream, label, isStreamLabel);
}

void DarodVideoSource::labelPreview(const std::shared_ptr<DarodLocalVideoStream>& stream, const std::string& label,
                                    bool isStreamLabel) {
  notifier.post([stream, label, isStreamLabel] { stream->setLabel(label, isStreamLabel); });
}

std::string DarodVideoSource::previewLabel() const {
  const std::lock_guard guard(lock);
  return previewLabel_;
}

void DarodVideoSource::setPreviewLabel(const std::string& label) {
  const ZarNotifier::Lock guard(notifier, lock);
  previewLabel_ = label;
  labelPreviews(label, false);
}

void DarodVideoSource::applyConstraints(const ZarVideoSourceConstraints& constraints) {
  tellRemoteStreams([constraints](DarodRemoteVideoStream& stream) { stream.setConstraints(constraints); });
  if (streams_.remote.empty() && !streams_.local.empty())
    notifier.post(whileAlive(this, &DarodVideoSource::requestReconfigure));
}

void DarodVideoSource::send(const ZarVideoFrame& frame) {
  if (!enabled) return;
  const Streams now = streams();
  try {
    for (const auto& link : now.remote)
      if (!withheld) link.stream->sendFrame(frame);
    for (const auto& link : now.local) link.stream->onFrame(frame);
  } catch (const std::exception& failure) {
    ZAR_LOG(DeridUzuvizLog, Error, "%s %s could not hand a frame on: %s", type, subject().c_str(), failure.what());
  }
}

void DarodVideoSource::disable() {
  const auto self = shared_from_this();
  if (!retire()) return;
  ZAR_LOG(DeridUzuvizLog, Info, "%sDisable %s", type, subject().c_str());
  std::unique_lock guard(lock);
  const auto previews = std::exchange(streams_.local, {});
  guard.unlock();
  for (const auto& link : previews) link.stream->stop();
}

std::optional<DarodLocalVideoSourceStats> DarodVideoSource::stats() {
  std::unique_lock guard(lock);
  DarodLocalVideoSourceStats stats{.name = name_, .id = id};
  if (!enabled || !describe(stats)) return std::nullopt;
  const Streams now = streams_;
  guard.unlock();
  for (const auto& link : now.local) stats.localRendererStreams.push_back(link.stream->stats());
  for (const auto& link : now.remote) stats.remoteRendererStreams.push_back(link.stream->stats());
  return stats;
}

bool DarodVideoSourceAddToRemoteRenderer(DarodVideoSource& source,
                                         const std::shared_ptr<DarodRemoteVideoSink>& renderer) {
  return renderer && source.addRemote(renderer);
}

bool DarodVideoSourceRemoveFromRemoteRenderer(DarodVideoSource& source, const DarodRemoteVideoSink& renderer) {
  return source.removeRemote(renderer);
}

bool DarodVideoSourceAddToLocalRenderer(DarodVideoSource& source,
                                        const std::shared_ptr<DarodLocalVideoSink>& renderer) {
  return renderer && source.addLocal(renderer);
}

bool DarodVideoSourceRemoveFromLocalRenderer(DarodVideoSource& source, const DarodLocalVideoSink& renderer) {
  return source.removeLocal(renderer);
}

bool DarodVideoSourceSetPositionInLocalRenderer(DarodVideoSource& source, const DarodLocalVideoSink& renderer,
                                                std::int32_t x, std::int32_t y, std::uint32_t width,
                                                std::uint32_t height, std::chrono::nanoseconds frameInterval) {
  const auto stream = source.streams().local.streamIn(renderer);
  if (!stream) {
    ZAR_LOG(DeridUzuvizLog, Warning, "%sSetPositionInLocalRenderer Unable to find stream for %s > %s", source.type,
            source.subject().c_str(), renderer.name().c_str());
    return false;
  }
  ZAR_LOG(DeridUzuvizLog, Info, "%sSetPositionInLocalRenderer %s > %s", source.type, source.subject().c_str(),
          renderer.name().c_str());
  return stream->setPosition(x, y, width, height, frameInterval);
}

void DarodVideoSourceSetWithheld(DarodVideoSource& source, bool withheld) { source.withheld = withheld; }

void DarodVideoSourceSetLowLatencyProfile(DarodVideoSource& source, bool on) {
  const ZarNotifier::Lock guard(source.notifier, source.lock);
  source.tellRemoteStreams([on](DarodRemoteVideoStream& stream) { stream.setLowLatencyProfile(on); });
}

bool DarodVideoSourceReconfigure(DarodVideoSource& source) { return source.requestReconfigure(); }

void DarodVideoSourceDisable(DarodVideoSource& source) { source.disable(); }

std::optional<DarodLocalVideoSourceStats> DarodVideoSourceGetStats(DarodVideoSource& source) { return source.stats(); }
