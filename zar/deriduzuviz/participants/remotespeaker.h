// Where the sound of this computer goes in one room or call. Each source that is added to it gets a stream. farend.h
// has the speaker's other operations.
#pragma once

#include <memory>
#include <string>

#include "zar/deriduzuviz/devices/sinks.h"
#include "zar/deriduzuviz/participants/farend.h"

std::shared_ptr<DarodRemoteSpeaker> DarodRemoteSpeakerConstruct(std::string name, std::weak_ptr<DarodRoomOrCall> owner);

/// What sources are added to.
std::shared_ptr<DarodRemoteAudioSink> DarodRemoteSpeakerGetSink(const std::shared_ptr<DarodRemoteSpeaker>& speaker);

/// For the stream that has this source, if any. The owner hears which codec unprocessed sound has got.
void DarodRemoteSpeakerStreamOnEncoderCreated_(ZarLocalSource& source, const ZarCodec& codec);

/// Plain, or with redundancy.
bool DarodCodecIsOpus(const ZarCodec& codec);
