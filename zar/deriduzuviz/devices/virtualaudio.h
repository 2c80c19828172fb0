// Sound that doesn't come from a microphone, and its one producer: the loopback, which records what this computer plays
// while a share has sound. audiosource.h has the source's other operations.
#pragma once

#include <memory>
#include <string>

#include "platform/devices/devices.h"
#include "zar/deriduzuviz/devices/audiosource.h"

std::shared_ptr<DarodVirtualAudioSource> DarodVirtualAudioSourceConstruct(
    const std::shared_ptr<DarodDeviceHost>& host, const std::string& name, const std::string& id,
    const ZarAudioFormat& format = {kZarFloat32, 32000, 1});

std::string DarodVirtualAudioSourceGetName(const DarodVirtualAudioSource& source);
std::string DarodVirtualAudioSourceGetId(const DarodVirtualAudioSource& source);

/// While it is paused its sound reaches only local speakers. This takes no lock and calls nobody.
void DarodVirtualAudioSourceSetPaused(DarodVirtualAudioSource& source, bool paused);

/// False until it has started, which it does for good, on the host's worker, once it has had a speaker.
bool DarodVirtualAudioSourceSendFrame(DarodVirtualAudioSource& source, const ZarAudioFrame& frame);

/// Dropping it stops it.
struct DarodVirtualLoopback;

std::shared_ptr<DarodVirtualLoopback> DarodVirtualLoopbackConstruct(const std::shared_ptr<DarodDeviceHost>& host);

/// Every start makes a new source; one that runs is stopped first. It waits for the sound server.
bool DarodVirtualLoopbackStart(DarodVirtualLoopback& loopback, const ZarDeviceManagers& managers);
/// Also ends its pairing.
bool DarodVirtualLoopbackStop(DarodVirtualLoopback& loopback);
bool DarodVirtualLoopbackIsStarted(const DarodVirtualLoopback& loopback);
/// Null while it is stopped.
std::shared_ptr<DarodVirtualAudioSource> DarodVirtualLoopbackGetVirtualAudioSource(
    const DarodVirtualLoopback& loopback);

/// Keeps the meeting's own sound out of the share. Ends the pairing that it has, and makes a new one if `enable` and it
/// is started. True only when it made one.
bool DarodVirtualLoopbackSetEchoCancellation(DarodVirtualLoopback& loopback,
                                             const std::shared_ptr<DarodLocalSpeaker>& speaker, bool enable);

// ---- Called by tests alone ----

/// Streams that it makes from now on are marked as unprocessed.
void DarodVirtualAudioSourceSetAudioContentShare(DarodVirtualAudioSource& source, bool isContent);
/// Its first remote speaker also sets this, and its last clears it.
void DarodVirtualAudioSourceSetSelected(DarodVirtualAudioSource& source, bool selected);
bool DarodVirtualAudioSourceIsSelected(const DarodVirtualAudioSource& source);
