// Where the pictures of this computer go in one room or call. Each source that is added to it gets a stream, which
// keeps its frames within what the encoder has been configured for. farend.h has the renderer's other operations.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "zar/client/resourcemanager/resourceupdate.h"
#include "zar/deriduzuviz/devices/sinks.h"
#include "zar/deriduzuviz/participants/farend.h"

std::shared_ptr<DarodRemoteRenderer> DarodRemoteRendererConstruct(std::string name,
                                                                  std::weak_ptr<DarodRoomOrCall> owner);

/// What sources are added to.
std::shared_ptr<DarodRemoteVideoSink> DarodRemoteRendererGetSink(const std::shared_ptr<DarodRemoteRenderer>& renderer);

// For the stream of that source, if it still exists. A stream drops every frame until its first configuration, which it
// keeps for an encoder that comes later. Both may be called from inside the stream's own calls.
void DarodRemoteRendererStreamUpdateEncoderConfiguration(const ZarEncoderChange& change);
void DarodRemoteRendererStreamOnEncoderCreated(ZarLocalSource& source, std::shared_ptr<ZarEncoder> encoder);

// ---- the rule

struct DarodFrameLimits {
  ZarVideoSize maxSize{};
  std::optional<std::chrono::nanoseconds> minInterval{};
};

enum class DarodFrameVerdict { Send, Resize, DropForInterval, DropForSize };

/// `sinceLast` is the time since the last frame that kept the interval.
DarodFrameVerdict DarodFrameVerdictOf(const DarodFrameLimits& limits, ZarVideoSize size,
                                      std::optional<std::chrono::nanoseconds> sinceLast);
