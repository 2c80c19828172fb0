// Any one device, local or remote, for code that handles devices of mixed kinds.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <variant>

#include "zar/deriduzuviz/localdevices.h"

struct DarodLocalRenderer;
struct DarodRemoteCamera;
struct DarodRemoteMicrophone;
struct DarodRemoteWindowShare;
struct DarodRemoteSpeaker;
struct DarodRemoteRenderer;
struct DarodVirtualVideoSource;
struct DarodVirtualAudioSource;
struct DarodVirtualWindowShare;
struct DarodVideoSource;
struct DarodAudioSource;
struct DarodRemoteVideo;

enum class DarodDeviceType : int {
  LocalCamera,
  LocalMicrophone,
  LocalMonitor,
  LocalWindowShare,
  LocalSpeaker,
  LocalRenderer,
  RemoteCamera,
  RemoteMicrophone,
  RemoteWindowShare,
  RemoteSpeaker,
  RemoteRenderer,
  VirtualVideoSource,
  VirtualAudioSource,
  VirtualWindowShare,  ///< of which applications never hear, so it has no name
};

/// In the order of the types. Two are equal when they hold the same object; a null handle is "none of this kind".
using DarodDevice = std::variant<
    std::shared_ptr<DarodLocalCamera>, std::shared_ptr<DarodLocalMicrophone>, std::shared_ptr<DarodLocalMonitor>,
    std::shared_ptr<DarodLocalWindowShare>, std::shared_ptr<DarodLocalSpeaker>, std::shared_ptr<DarodLocalRenderer>,
    std::shared_ptr<DarodRemoteCamera>, std::shared_ptr<DarodRemoteMicrophone>, std::shared_ptr<DarodRemoteWindowShare>,
    std::shared_ptr<DarodRemoteSpeaker>, std::shared_ptr<DarodRemoteRenderer>, std::shared_ptr<DarodVirtualVideoSource>,
    std::shared_ptr<DarodVirtualAudioSource>, std::shared_ptr<DarodVirtualWindowShare>>;

inline DarodDeviceType DarodDeviceGetType(const DarodDevice& device) {
  return static_cast<DarodDeviceType>(device.index());
}

inline bool DarodDeviceIsNone(const DarodDevice& device) {
  return std::visit([](const auto& handle) { return handle == nullptr; }, device);
}

/// From a variant of fewer kinds.
template <class... Handles>
DarodDevice DarodDeviceOf(const std::variant<Handles...>& device) {
  return std::visit([](const auto& handle) { return DarodDevice(handle); }, device);
}

/// Null when it is of another kind.
template <class Device>
std::shared_ptr<Device> DarodDeviceAs(const DarodDevice& device) {
  const auto* handle = std::get_if<std::shared_ptr<Device>>(&device);
  return handle ? *handle : nullptr;
}

/// "DAROD_DEVICETYPE_LocalCamera"; "Unknown" for a value that is none.
std::string DarodDeviceTypeToString(DarodDeviceType type);

// All three are empty for a null handle.
std::string DarodDeviceGetId(const DarodDevice& device);
std::string DarodDeviceGetName(const DarodDevice& device);
/// "Participant (Camera)" for a participant's device, else the name.
std::string DarodDeviceGetLabel(const DarodDevice& device);

/// What log lines call it: a window goes by its number, since its title is private. "NONE" for a null handle.
std::string DarodDeviceLogName(const DarodDevice& device);

// What its kind has in common with others; null when it is none of these.
DarodVideoSource* DarodDeviceGetVideoSource(const DarodDevice& device);
DarodAudioSource* DarodDeviceGetAudioSource(const DarodDevice& device);
DarodRemoteVideo* DarodDeviceGetRemoteVideo(const DarodDevice& device);

// These are false for a kind that has no pictures, or no sound.

/// Only a remote camera can be shown dynamically, in the place that the meeting gives it.
bool DarodDeviceAddToLocalRenderer(const DarodDevice& device, const std::shared_ptr<DarodLocalRenderer>& renderer,
                                   bool isStatic);
bool DarodDeviceRemoveFromLocalRenderer(const DarodDevice& device, const std::shared_ptr<DarodLocalRenderer>& renderer);
bool DarodDeviceSetPositionInLocalRenderer(const DarodDevice& device,
                                           const std::shared_ptr<DarodLocalRenderer>& renderer, std::uint32_t width,
                                           std::uint32_t height, std::chrono::nanoseconds frameInterval);
/// Only a remote voice can be left to the meeting's choice of the loudest; unprocessed sound is always asked for.
bool DarodDeviceAddToLocalSpeaker(const DarodDevice& device, const std::shared_ptr<DarodLocalSpeaker>& speaker,
                                  bool isStatic);
bool DarodDeviceRemoveFromLocalSpeaker(const DarodDevice& device, const std::shared_ptr<DarodLocalSpeaker>& speaker);
