// The streams of an audio source, for the two kinds that derive from it.
#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "zar/deriduzuviz/devices/audiosource.h"
#include "zar/deriduzuviz/devices/device_impl.h"
#include "zar/deriduzuviz/devices/links.h"
#include "zar/deriduzuviz/devices/speaker_impl.h"

struct DarodAudioSource : DarodDeviceObject {
  struct Streams {
    DarodLinks<DarodRemoteAudioSink, DarodRemoteAudioStream> remote;
    DarodLinks<DarodLocalSpeaker, DarodLocalSpeakerStream> local;

    bool empty() const { return remote.empty() && local.empty(); }
  };

  DarodAudioSource(const char* type, std::weak_ptr<DarodDeviceHost> host, std::string id, std::string name,
                   const ZarAudioFormat& format, bool acceptsRepeats)
      : DarodDeviceObject(type, std::move(host), std::move(id), std::move(name)),
        format(format),
        acceptsRepeats_(acceptsRepeats) {}
  ~DarodAudioSource() override;

  bool addRemote(const std::shared_ptr<DarodRemoteAudioSink>& speaker);
  bool removeRemote(const DarodRemoteAudioSink& speaker);
  bool addLocal(const std::shared_ptr<DarodLocalSpeaker>& speaker);
  bool removeLocal(const DarodLocalSpeaker& speaker);
  virtual std::optional<DarodLocalMicrophoneStats> stats();
  Streams streams() const;

  const ZarAudioFormat format;
  std::atomic<bool> selected = false;
  std::atomic<bool> paused = false, isContent = false;  ///< changed under the lock

 protected:
  enum class Change { RemoteAdded, RemoteRemoved, LocalAdded, LocalRemoved };
  /// Without the lock, once the list has changed.
  virtual void onChanged(Change change, const std::string& speakerName) = 0;

  Streams streams_;

 private:
  bool streamsChanged(Change change, const std::string& speakerName);

  const bool acceptsRepeats_;
};
