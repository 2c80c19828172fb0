// What microphones and virtual audio sources have in common: they give their sound to the speakers, far and near, that
// they have been added to. Any thread may call; what videosource.h says about the host's worker holds here too.
#pragma once

#include <memory>
#include <optional>

#include "zar/deriduzuviz/devices/sinks.h"

struct DarodAudioSource;

DarodAudioSource& DarodAudioSourceOf(DarodLocalMicrophone& microphone);
DarodAudioSource& DarodAudioSourceOf(DarodVirtualAudioSource& source);

/// Adding a speaker twice leaves one stream, and removing one that isn't there changes nothing. A microphone answers
/// both with false, a virtual source with true.
bool DarodAudioSourceAddToRemoteSpeaker(DarodAudioSource& source, const std::shared_ptr<DarodRemoteAudioSink>& speaker);
bool DarodAudioSourceRemoveFromRemoteSpeaker(DarodAudioSource& source, const DarodRemoteAudioSink& speaker);
bool DarodAudioSourceAddToLocalSpeaker(DarodAudioSource& source, const std::shared_ptr<DarodLocalSpeaker>& speaker);
bool DarodAudioSourceRemoveFromLocalSpeaker(DarodAudioSource& source, const DarodLocalSpeaker& speaker);

/// Nothing for a microphone that doesn't capture.
std::optional<DarodLocalMicrophoneStats> DarodAudioSourceGetStats(DarodAudioSource& source);
