#include "platform/audio/audioplayback.h"

#include "platform/audio/mixer.h"

ZarAudioPlaybackDevice::ZarAudioPlaybackDevice(const ZarAudioFormat& format)
    : mixer_(std::make_shared<ZarAudioMixer>(format)) {}

ZarAudioFormat ZarAudioPlaybackDevice::format() const { return mixer_->format(); }

ZarStarted<> ZarAudioPlaybackDevice::start(ZarFailureCallback onFailure, ZarInterruptionCallback onInterruption) {
  clear();
  return open(mixer_, std::move(onFailure), std::move(onInterruption));
}

void ZarAudioPlaybackDevice::clear() { mixer_->clear(); }

void ZarAudioPlaybackDevice::setMuted(bool muted) { mixer_->setMuted(muted); }

std::shared_ptr<ZarAudioPlaybackStream> ZarAudioPlaybackDevice::addStream() { return mixer_->addStream(); }
