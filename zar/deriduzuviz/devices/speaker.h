// A speaker of this computer. It plays while it is selected or has streams, unless it is paused. Any thread may call.
//
// It reports Started, Stopped and ConfigureError, and Error when its playback breaks off.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "platform/audio/audioplayback.h"
#include "zar/deriduzuviz/devices/host.h"
#include "zar/deriduzuviz/statistics/statistics.h"

std::shared_ptr<DarodLocalSpeaker> DarodLocalSpeakerConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                              std::shared_ptr<ZarAudioPlaybackDevice> device);

/// False once it is disabled.
bool DarodLocalSpeakerIsAudioPlaybackDevice(const DarodLocalSpeaker& speaker, const ZarAudioPlaybackDevice& device);
/// For good: it ends its pairings, stops before this returns and reports nothing any more. Its streams fall silent.
void DarodLocalSpeakerDisable(DarodLocalSpeaker& speaker);

bool DarodLocalSpeakerSetSelected(DarodLocalSpeaker& speaker, bool selected);
bool DarodLocalSpeakerPause(DarodLocalSpeaker& speaker);
bool DarodLocalSpeakerResume(DarodLocalSpeaker& speaker);
/// The system has taken it away for a while. Resuming a speaker in that state starts it anew.
bool DarodLocalSpeakerIsInterrupted(const DarodLocalSpeaker& speaker);

/// Forgets what it was given to play and nobody has heard yet.
void DarodLocalSpeakerReset(DarodLocalSpeaker& speaker);

/// Nothing while it doesn't play.
std::optional<DarodLocalSpeakerStats> DarodLocalSpeakerGetStats(const DarodLocalSpeaker& speaker);

/// One source on one speaker. It keeps the speaker alive, and leaves it when it is dropped.
struct DarodLocalSpeakerStream;

/// A participant's sound has come over the network and gets a jitter buffer. `value` is the creator's own. Null when
/// the speaker is disabled.
std::shared_ptr<DarodLocalSpeakerStream> DarodLocalSpeakerAddStream_(const std::shared_ptr<DarodLocalSpeaker>& speaker,
                                                                     const std::optional<std::string>& participantName,
                                                                     const std::string& deviceName,
                                                                     std::uint32_t value);

/// Of any format. It never waits and never calls back; the frame is dropped while the speaker doesn't play.
void DarodLocalSpeakerStreamPlayFrame(DarodLocalSpeakerStream& stream, const ZarAudioFrame& frame);
bool DarodLocalSpeakerStreamBelongsTo(const DarodLocalSpeakerStream& stream, const DarodLocalSpeaker& speaker);
std::uint32_t DarodLocalSpeakerStreamGetValue(const DarodLocalSpeakerStream& stream);
void DarodLocalSpeakerStreamSetValue(DarodLocalSpeakerStream& stream, std::uint32_t value);
/// Its `delay` is how long a frame that is played now takes to be heard.
DarodLocalSpeakerStreamStats DarodLocalSpeakerStreamGetStats(const DarodLocalSpeakerStream& stream);
