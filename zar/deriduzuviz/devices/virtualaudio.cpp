/*
 * Passes sound from a producer to the remote streams and local speakers of a source, and runs the
 * loopback recording as such a producer. Recorded frames reach DarodVirtualAudioSourceSendFrame
 * through a weak pointer, and the source refuses them until a reconfiguration has found a stream.
 * The loopback keeps source, recording and echo pairing together in one Run under its lock; start
 * puts a new Run in and stop swaps it for an empty one. A new Run has no pairing, so echo
 * cancellation has to be asked for again after each start. Whatever a swap takes out is dropped
 * after the lock is released.
 */
#include "zar/deriduzuviz/devices/virtualaudio.h"

#include <utility>

#include "zar/deriduzuviz/devices/audiosource_impl.h"
#include "zar/deriduzuviz/log.h"

struct DarodVirtualAudioSource final : DarodAudioSource {
  DarodVirtualAudioSource(std::weak_ptr<DarodDeviceHost> host, std::string id, std::string name,
                          const ZarAudioFormat& format)
      : DarodAudioSource("DarodVirtualAudioSource", std::move(host), std::move(id), std::move(name), format, true) {}

  // Atomic because DarodVirtualAudioSourceSendFrame reads it without the lock, while reconfigure
  // sets it. Nothing here clears it, so losing the last speaker doesn't make sending fail again.
  std::atomic<bool> isStarted = false;

 private:
  // Either kind of stream, remote or local, is enough to start.
  void reconfigure() override {
    if (!streams().empty()) isStarted = true;
  }

  void onChanged(Change change, const std::string& speaker) override {
    const bool isRemote = change == Change::RemoteAdded || change == Change::RemoteRemoved;
    // Worked out anew from the list instead of counted: with two remote speakers, removing one
    // leaves it true and removing the other clears it. Local speakers don't touch it.
    if (isRemote) selected = !streams().remote.empty();
    if (change == Change::RemoteAdded) {
      ZAR_LOG(DeridUzuvizLog, Info, "Add %s virtual audio source to %s remote speaker", name().c_str(),
              speaker.c_str());
    } else if (change == Change::LocalAdded) {
      ZAR_LOG(DeridUzuvizLog, Info, "Add virtual audio source %s to %s local speaker", name().c_str(), speaker.c_str());
    } else {
      // Removals of both kinds end up here, so the word for the kind comes from isRemote.
      ZAR_LOG(DeridUzuvizLog, Info, "Remove virtual audio source %s from %s %s speaker", name().c_str(),
              speaker.c_str(), isRemote ? "remote" : "local");
    }
  }
};

// Takes the name before the id, whereas the constructor takes the id first; both are strings, so
// the compiler won't notice a mix-up.
std::shared_ptr<DarodVirtualAudioSource> DarodVirtualAudioSourceConstruct(const std::shared_ptr<DarodDeviceHost>& host,
                                                                          const std::string& name,
                                                                          const std::string& id,
                                                                          const ZarAudioFormat& format) {
  // An invalid format gives null, which DarodVirtualLoopbackStart checks for.
  return format.isValid() ? std::make_shared<DarodVirtualAudioSource>(host, id, name, format) : nullptr;
}

DarodAudioSource& DarodAudioSourceOf(DarodVirtualAudioSource& source) { return source; }
std::string DarodVirtualAudioSourceGetName(const DarodVirtualAudioSource& source) { return source.name(); }
std::string DarodVirtualAudioSourceGetId(const DarodVirtualAudioSource& source) { return source.id; }
void DarodVirtualAudioSourceSetSelected(DarodVirtualAudioSource& source, bool selected) { source.selected = selected; }
bool DarodVirtualAudioSourceIsSelected(const DarodVirtualAudioSource& source) { return source.selected; }

void DarodVirtualAudioSourceSetPaused(DarodVirtualAudioSource& source, bool paused) { source.paused = paused; }

void DarodVirtualAudioSourceSetAudioContentShare(DarodVirtualAudioSource& source, bool isContent) {
  const std::lock_guard guard(source.lock);
  source.isContent = isContent;
}

bool DarodVirtualAudioSourceSendFrame(DarodVirtualAudioSource& source, const ZarAudioFrame& frame) {
  if (!source.isStarted) return false;
  // A copy of the links, which also keeps a speaker that is being removed out of the way of the
  // loops below.
  const auto streams = source.streams();
  // The pause is looked up for each link, so one that is set midway already holds for the
  // remaining remote streams.
  for (const auto& link : streams.remote)
    if (!source.paused) link.stream->sendFrame(frame);
  for (const auto& link : streams.local) DarodLocalSpeakerStreamPlayFrame(*link.stream, frame);
  // True means that the source has started, not that somebody heard the frame: a paused source
  // without local speakers also gets here.
  return true;
}

// Has to be owned by a shared_ptr, since pair hands out a weak pointer to it.
struct DarodVirtualLoopback : std::enable_shared_from_this<DarodVirtualLoopback> {
  // What exists between a start and a stop. Members are destroyed in reverse order, so the
  // recording goes first, then the pairing whose device it may use as its echo reference, and the
  // source last.
  struct Run {
    std::shared_ptr<DarodVirtualAudioSource> source;
    std::shared_ptr<DarodEchoPairing> pairing;
    std::unique_ptr<ZarAudioRecording> recording;
  };

  explicit DarodVirtualLoopback(std::weak_ptr<DarodDeviceHost> host) : host(std::move(host)) {}

  /// Gives the old one, which stops when the caller drops it.
  Run replace(Run next) {
    const std::lock_guard guard(lock);
    // The old Run moves into the return value, so its recording is stopped in the caller, after
    // the guard has let go of the lock.
    return std::exchange(run, std::move(next));
  }

  /// With `only`, just that pairing.
  void unpair(const DarodEchoPairing* only = nullptr) {
    std::unique_lock guard(lock);
    // The speaker's callback passes the pairing that is gone. If another has taken its place
    // since, the pointers differ and the newer one stays.
    if (!run.pairing || (only && run.pairing.get() != only)) return;
    const auto ended = std::exchange(run.pairing, nullptr);
    // A pairing implies a recording, because pair stores one only beside a recording and replace
    // exchanges both at once; hence no null check.
    run.recording->setProcessing({});
    // The pairing now belongs to the local variable, so logging and dropping it happen without the
    // lock.
    guard.unlock();
    ZAR_LOG(DeridUzuvizLog, Info, "Virtual loopback unpairing the speaker %s", ended->speakerName.c_str());
    ZAR_LOG(DeridUzuvizLog, Info, "Speaker %s unpaired from the virtual loopback", ended->speakerName.c_str());
    ZAR_LOG(DeridUzuvizLog, Info, "Disabled the echo cancellation for the virtual loopback");
  }

  bool pair(DarodLocalSpeaker& speaker) {
    // The callback holds the loopback weakly: the loopback owns the pairing, and a strong pointer
    // could keep both alive for good.
    auto made = DarodLocalSpeakerPair(speaker, [weak = weak_from_this()](const DarodEchoPairing* gone) {
      if (const auto self = weak.lock()) self->unpair(gone);
    });
    if (!made) return false;
    ZAR_LOG(DeridUzuvizLog, Info, "Virtual loopback pairing the speaker %s", made->speakerName.c_str());
    ZAR_LOG(DeridUzuvizLog, Info, "Speaker %s paired with the virtual loopback", made->speakerName.c_str());
    const std::lock_guard guard(lock);
    // The lock wasn't held while the pairing was made, so a stop may have come in between. The new
    // pairing is then dropped on return.
    if (!run.recording) return false;
    // Has to come before the swap, after which this variable holds the former pairing.
    run.recording->setProcessing({.echoReference = made->device});
    // A pairing that was still there moves into the local variable. That was declared before the
    // guard, so it is destroyed after the unlock.
    run.pairing.swap(made);
    return true;
  }

  const std::weak_ptr<DarodDeviceHost> host;
  mutable std::mutex lock;
  Run run;
};

std::shared_ptr<DarodVirtualLoopback> DarodVirtualLoopbackConstruct(const std::shared_ptr<DarodDeviceHost>& host) {
  return std::make_shared<DarodVirtualLoopback>(host);
}

bool DarodVirtualLoopbackStart(DarodVirtualLoopback& loopback, const ZarDeviceManagers& managers) {
  // Ends the old recording before another begins. If a later step fails, the loopback therefore
  // stays stopped and doesn't fall back to the earlier run.
  DarodVirtualLoopbackStop(loopback);
  const auto capturer = managers.loopback();
  if (!capturer) return false;
  const auto source =
      DarodVirtualAudioSourceConstruct(loopback.host.lock(), capturer->name(), capturer->id(), capturer->format());
  if (!source) return false;
  // Doesn't keep the source alive; a frame that arrives after the source is gone is ignored.
  const auto onFrame = [weak = std::weak_ptr(source)](const ZarAudioFrame& frame) {
    if (const auto alive = weak.lock()) DarodVirtualAudioSourceSendFrame(*alive, frame);
  };
  // Has its own copy of the name, so it doesn't depend on how long the capturer lives.
  const auto onFailure = [name = capturer->name()](const std::string& error) {
    ZAR_LOG(DeridUzuvizLog, Error, "Virtual loopback %s broke off: %s", name.c_str(), error.c_str());
  };
  // Records in the format of the source, so frames need no conversion on their way to it.
  auto recording = capturer->start(source->format, {}, onFrame, onFailure);
  if (!recording) {
    ZAR_LOG(DeridUzuvizLog, Error, "Fail to start virtual loopback: %s (%s): %s", capturer->name().c_str(),
            capturer->id().c_str(), recording.error.c_str());
    return false;
  }
  loopback.replace({source, nullptr, std::move(recording.activity)});
  return true;
}

bool DarodVirtualLoopbackStop(DarodVirtualLoopback& loopback) {
  // The returned Run is a temporary that dies at the end of this statement, and that is what stops
  // the recording. Without a run this does nothing and still succeeds.
  loopback.replace({});
  return true;
}

std::shared_ptr<DarodVirtualAudioSource> DarodVirtualLoopbackGetVirtualAudioSource(
    const DarodVirtualLoopback& loopback) {
  const std::lock_guard guard(loopback.lock);
  return loopback.run.source;
}

bool DarodVirtualLoopbackIsStarted(const DarodVirtualLoopback& loopback) {
  // A run is stored only once its recording has begun, so having a source means being started.
  return DarodVirtualLoopbackGetVirtualAudioSource(loopback) != nullptr;
}

bool DarodVirtualLoopbackSetEchoCancellation(DarodVirtualLoopback& loopback,
                                             const std::shared_ptr<DarodLocalSpeaker>& speaker, bool enable) {
  // Comes before the checks, so switching off, passing no speaker and changing the speaker all end
  // the present pairing first.
  loopback.unpair();
  if (!speaker || !enable || !DarodVirtualLoopbackIsStarted(loopback)) return false;
  // Looks for the recording again under the lock, since the check above may be outdated by now.
  const bool isPaired = loopback.pair(*speaker);
  ZAR_LOG(DeridUzuvizLog, Info, "For virtual loopback the echo cancellation %s with the speaker %s",
          isPaired ? "enabled" : "cannot be enabled", DarodLocalSpeakerGetName(*speaker).c_str());
  return isPaired;
}
