// Recording from a PulseAudio source and playing to a sink. Only this module includes it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "platform/audio/audiocapturer.h"
#include "platform/audio/mixer.h"
#include "platform/audio/pulseconnection.h"

// Both fail when their device goes, where the server would silently move them to another.
ZarStarted<> ZarPulseRecord(std::shared_ptr<ZarPulseConnection> connection, const std::string& source,
                            std::uint32_t sampleRate, std::uint32_t channels, std::shared_ptr<ZarAudioIntake> intake);
ZarStarted<> ZarPulsePlay(std::shared_ptr<ZarPulseConnection> connection, const std::string& sink,
                          std::shared_ptr<ZarAudioMixer> mixer, ZarFailureCallback onFailure,
                          ZarInterruptionCallback onInterruption);
