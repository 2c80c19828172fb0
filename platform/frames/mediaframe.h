// What an encoder takes and a decoder gives.
#pragma once

#include <variant>

#include "platform/frames/audioframe.h"
#include "platform/frames/videoframe.h"

using ZarMediaFrame = std::variant<ZarVideoFrame, ZarAudioFrame>;
