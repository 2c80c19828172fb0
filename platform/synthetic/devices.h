// The synthetic devices that a program gets in place of its camera, microphone and speaker.
#pragma once

#include <filesystem>
#include <memory>
#include <string_view>

#include "platform/synthetic/audio.h"
#include "platform/synthetic/video.h"

struct ZarSyntheticDevices {
  std::shared_ptr<ZarSyntheticCamera> camera;
  std::shared_ptr<ZarSyntheticMicrophone> microphone;
  std::shared_ptr<ZarSyntheticSpeaker> speaker;
  /// What the computer is to be playing while a share has sound: another tone.
  std::shared_ptr<ZarSyntheticMicrophone> loopback;
  /// Empty when they are there for good.
  std::filesystem::path unplugged;
};

/// From a list such as "picture=3,tone=660,wav=/tmp/heard.wav". Every entry may be left out, and one that is unknown or
/// out of range is ignored, so "1" gives the defaults.
///
///   picture    0 to 63: the colour and label of the camera's picture (0)
///   lines      the greatest height that the camera offers (1080)
///   rate       the frames that it really makes in a second (as many as it is asked for)
///   tone       the microphone's frequency in Hz; 0 for silence (440)
///   level      its level in dBFS (-20)
///   processed  1: the microphone passes through voice processing, as a real one does (0)
///   clocked    1: camera, microphone and speaker keep to the clock; see `setClocked` (0)
///   sharetone  the loopback's frequency (1000)
///   wav        the file to which the speaker writes what it plays (none)
///   unplugged  a folder: a device is gone while a file "camera", "microphone" or "speaker" lies there (none)
ZarSyntheticDevices ZarSyntheticDevicesFrom(std::string_view setting);
