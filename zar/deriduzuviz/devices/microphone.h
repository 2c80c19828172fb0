// A microphone of this computer. zar/deriduzuviz/localdevices.h and audiosource.h have its other operations.
//
// It reports Started, Paused, Resumed, ConfigureSuccess, Stopped and ConfigureError, and UnableGetDeviceData when a
// recording breaks off; never the same twice in a row.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/audio/audiocapturer.h"
#include "zar/deriduzuviz/devices/audiosource.h"

std::shared_ptr<DarodLocalMicrophone> DarodLocalMicrophoneConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                                    std::shared_ptr<ZarAudioCapturer> capturer);

/// False once it is disabled.
bool DarodLocalMicrophoneIsAudioCapturer(const DarodLocalMicrophone& microphone, const ZarAudioCapturer& capturer);
/// For good: it ends its pairing, stops before this returns and reports nothing any more.
void DarodLocalMicrophoneDisable(DarodLocalMicrophone& microphone);

/// A selected microphone runs without consumers, for its energy, and goes on capturing while it is paused.
bool DarodLocalMicrophoneSetSelected(DarodLocalMicrophone& microphone, bool selected);

/// A paused microphone hands on nothing, from the moment of the call.
bool DarodLocalMicrophonePause(DarodLocalMicrophone& microphone);
bool DarodLocalMicrophoneResume(DarodLocalMicrophone& microphone);
bool DarodLocalMicrophoneIsPaused(const DarodLocalMicrophone& microphone);
/// Its stream in one remote speaker, which has been paused or resumed. That of a paused microphone stays paused.
void DarodLocalMicrophonePauseRemoteSpeaker(DarodLocalMicrophone& microphone, const DarodRemoteAudioSink& speaker);
void DarodLocalMicrophoneResumeRemoteSpeaker(DarodLocalMicrophone& microphone, const DarodRemoteAudioSink& speaker);

/// Content is sent as it was recorded: without voice processing, gain control or pairing.
bool DarodLocalMicrophoneSetSignalType(DarodLocalMicrophone& microphone, bool isContent);

/// `toApp` raises the system's volume to the minimum (50 at first) and remembers what it was; otherwise that is put
/// back, unless somebody has changed the volume since. True when it set the volume. It does nothing once the
/// application has set one.
bool DarodLocalMicrophoneResetVolume(DarodLocalMicrophone& microphone, bool toApp);
bool DarodLocalMicrophoneSetMinMicrophoneVolume(DarodLocalMicrophone& microphone, std::uint32_t percent);

/// The same for the amplification, which `toApp` lowers to the most that is allowed (12 dB at first). On a sound server
/// both are one setting, so they are put back in the other order.
bool DarodLocalMicrophoneResetBoost(DarodLocalMicrophone& microphone, bool toApp);
bool DarodLocalMicrophoneSetMaxBoostLevel(DarodLocalMicrophone& microphone, float decibels);

/// Forgets what it has recorded and not handed on yet.
void DarodLocalMicrophoneReset(DarodLocalMicrophone& microphone);

/// The system has taken it away for a while. Resuming a microphone in that state starts it anew.
bool DarodLocalMicrophoneIsInterrupted(const DarodLocalMicrophone& microphone);
