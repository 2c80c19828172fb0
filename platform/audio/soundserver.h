// The microphones and speakers of the desktop's PulseAudio server.
#pragma once

#include <memory>
#include <string>

#include "platform/audio/audiocapturer.h"
#include "platform/audio/audioplayback.h"

/// One connection, made when it is first needed and made anew after it was lost. It never starts a server.
struct ZarSoundServer;

std::shared_ptr<ZarSoundServer> ZarSoundServerConstruct();

// Watchers for the two managers. The lists are empty while the server is away. A speaker's monitor is no microphone.
std::unique_ptr<ZarActivity> ZarSoundServerWatchMicrophones(std::shared_ptr<ZarSoundServer> server,
                                                            std::shared_ptr<ZarAudioCapturerManager::List> list);
std::unique_ptr<ZarActivity> ZarSoundServerWatchSpeakers(std::shared_ptr<ZarSoundServer> server,
                                                         std::shared_ptr<ZarAudioPlaybackManager::List> list);

// Null when there is none.
std::shared_ptr<ZarAudioCapturer> ZarSoundServerFindMicrophone(ZarSoundServer& server, const std::string& id);
/// The only one of this name, or else the default one.
std::shared_ptr<ZarAudioCapturer> ZarSoundServerFindMicrophoneByName(ZarSoundServer& server, const std::string& name);
/// The monitor of the default speaker.
std::shared_ptr<ZarAudioCapturer> ZarSoundServerFindLoopback(ZarSoundServer& server);
