// A participant's microphone. It plays on the speakers that it has been added to, and asks the sender accordingly.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zar/deriduzuviz/participants/remotevideo.h"

std::shared_ptr<DarodRemoteMicrophone> DarodRemoteMicrophoneConstruct(DarodRemoteDeviceSetup setup);

std::string DarodRemoteMicrophoneGetId(const DarodRemoteMicrophone& microphone);
std::string DarodRemoteMicrophoneGetName(const DarodRemoteMicrophone& microphone);
std::string DarodRemoteMicrophoneGetLabel(const DarodRemoteMicrophone& microphone);
/// Content, such as music, and no voice.
bool DarodRemoteMicrophoneIsUnprocessed(const DarodRemoteMicrophone& microphone);

/// On a speaker that has it already, only the mode changes. False when the speaker has gone.
bool DarodRemoteMicrophoneAddToLocalSpeaker(DarodRemoteMicrophone& microphone,
                                            const std::shared_ptr<DarodLocalSpeaker>& speaker, bool isStatic);
void DarodRemoteMicrophoneRemoveFromLocalSpeaker(DarodRemoteMicrophone& microphone, const DarodLocalSpeaker& speaker);

void DarodRemoteMicrophoneAddFrame(DarodRemoteMicrophone& microphone, const ZarAudioFrame& frame);

/// For good: it is asked for no more and lets go of its source. What still comes is played. True the first time.
bool DarodRemoteMicrophoneDisable(DarodRemoteMicrophone& microphone);

std::vector<DarodLocalSpeakerStreamStats> DarodRemoteMicrophoneGetLocalSpeakerStreamStats(
    const DarodRemoteMicrophone& microphone);
std::optional<DarodFrameArrival> DarodRemoteMicrophoneGetLastFrame(const DarodRemoteMicrophone& microphone);

/// Nothing when it is disabled, or has had no frame in the last 100 seconds.
std::optional<DarodRemoteMicrophoneStats> DarodRemoteMicrophoneGetStats(const DarodRemoteMicrophone& microphone);
