// Devices that end, or are told something, at the worst moment. The sanitizers judge too.
#include <random>
#include <thread>

#include "platform/synthetic/audio.h"
#include "platform/synthetic/picture.h"
#include "platform/synthetic/video.h"
#include "tests/zar/deriduzuviz/devices/fakes.h"
#include "zar/deriduzuviz/devices/camera.h"
#include "zar/deriduzuviz/devices/microphone.h"
#include "zar/deriduzuviz/devices/shares.h"
#include "zar/deriduzuviz/devices/speaker.h"

namespace {

using namespace test;

struct Races : DeviceTest {
  // Keeps the synthetic device beside the source, so a test can still ask whether it runs after
  // the source is gone.
  struct Plugged {
    std::shared_ptr<DarodVideoSource> source;
    std::shared_ptr<ZarSyntheticDevice> device;
  };

  template <class Object>
  static Plugged plugged(const std::shared_ptr<Object>& object, std::shared_ptr<ZarSyntheticDevice> device) {
    device->setRealRate(500);
    // The aliasing constructor makes `source` point at the video source while sharing ownership of
    // the whole object. Resetting the handle therefore gives up the object itself, which the tests
    // use as one way of ending.
    return {{object, &DarodVideoSourceOf(*object)}, device};
  }

  /// Its frames are small whatever it is asked for; the height decides which threads they take.
  std::shared_ptr<ZarSyntheticCamera> quickCamera(std::vector<ZarVideoCapturerCapability> capabilities) {
    // The lambda holds its own copy of `still` and ignores its arguments, so every picture is
    // 64x36 even for a 1080 capability.
    return std::make_shared<ZarSyntheticCamera>(
        ZarSyntheticCameraSettings{.capabilities = capabilities, .draw = [frame = still](auto&&...) { return frame; }});
  }

  // Kinds 0 and 1 are cameras with the last capability listed for 360 and for 1080; 2 is a screen
  // and 3 is a window.
  Plugged plugIn(int kind) {
    const ZarSyntheticSurface small{.rect = {0, 0, 64, 36}};
    if (kind < 2) {
      const auto camera = quickCamera({ZarSyntheticCameraCapabilities(kind == 0 ? 360 : 1080).back()});
      return plugged(DarodLocalCameraConstruct(host, camera), camera);
    }
    if (kind == 2) {
      const auto screen = std::make_shared<ZarSyntheticScreen>("screen", small);
      return plugged(DarodLocalMonitorConstruct(host, screen), screen);
    }
    const auto window = std::make_shared<ZarSyntheticWindow>(ZarWindowCapturer::Description{}, small);
    return plugged(DarodLocalWindowShareConstruct(host, window), window);
  }

  // Declared before `still`, which is drawn from it, so the pool is built first and destroyed
  // last.
  ZarBufferPool pool;
  const std::optional<ZarVideoFrame> still = ZarPictureDraw({}, {64, 36}, pool);
};

TEST_F(Races, AVideoSourceEndsFromInsideAFrameOrBesideIt) {
  using Handle = std::shared_ptr<DarodVideoSource>;
  // Three ways to end: the viewer leaves, the source is disabled, or its handle is dropped. Each
  // is tried for all four kinds, from inside a frame and from the test's thread, which makes 24
  // rounds.
  const std::function<void(Handle&, Viewer&)> endings[] = {
      [](Handle& source, Viewer& from) { DarodVideoSourceRemoveFromLocalRenderer(*source, from); },
      [](Handle& source, Viewer&) { DarodVideoSourceDisable(*source); },
      [](Handle& source, Viewer&) { source = nullptr; }};
  for (int kind = 0; kind < 4; ++kind) {
    for (const auto& end : endings) {
      for (const bool inside : {true, false}) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", ending " << &end - endings << ", inside " << inside);
        Plugged it = plugIn(kind);
        const auto view = std::make_shared<Viewer>();
        DarodVideoSourceAddToLocalRenderer(*it.source, view);
        // Waits until frames flow, so that the ending meets a running device and not one that is
        // still starting.
        ASSERT_TRUE(waitFor([&] { return view->count > 2; }));
        std::atomic<bool> begun = false, ended = false;
        const auto endOnce = [&](auto&&...) {
          // More frames may enter the hook before it is removed; only the first may end the
          // source.
          if (begun.exchange(true)) return;
          end(it.source, *view);
          // Removes the hook, which refers to locals of this round. The call in progress runs on a
          // copy, so it survives this. `ended` is set after it, so the wait below can't pass while
          // the hook is still installed.
          view->hook.take();
          ended = true;
        };
        inside ? view->hook.set(endOnce) : endOnce();
        // Looks at the device and the viewer but not at `it.source`, which the ending may be
        // resetting on another thread.
        ASSERT_TRUE(waitFor([&] { return ended && !it.device->isRunning() && view->streams == 0; }));
        // Lets pending host tasks finish before this round's locals go.
        host->settle();
      }
    }
  }
}

TEST_F(Races, AMicrophoneEndsFromInsideAFrame) {
  using Handle = std::shared_ptr<DarodLocalMicrophone>;
  const std::function<void(Handle&)> endings[] = {
      [&](Handle& it) { DarodAudioSourceRemoveFromRemoteSpeaker(DarodAudioSourceOf(*it), *listener); },
      [](Handle& it) { DarodLocalMicrophoneDisable(*it); }, [](Handle& it) { it = nullptr; }};
  for (const auto& end : endings) {
    const auto device = std::make_shared<ZarSyntheticMicrophone>();
    auto microphone = DarodLocalMicrophoneConstruct(host, device);
    DarodAudioSourceAddToRemoteSpeaker(DarodAudioSourceOf(*microphone), listener);
    host->settle();
    std::atomic<bool> ended = false;
    // Set only after the stream has been added and the host has settled, so frames may already
    // have passed. The next one triggers the ending.
    listener->hook.set([&] {
      // The listener is shared by all rounds, so the hook is removed before the ending; otherwise
      // a later frame would end the microphone again.
      listener->hook.take();
      end(microphone);
      ended = true;
    });
    ASSERT_TRUE(waitFor([&] { return ended && !device->isRunning(); }));
  }
}

TEST_F(Races, AListenerThatHangsDoesNotHangTheStop) {
  const Plugged it = plugIn(1);
  std::promise<void> release;
  // The hook stays in the fixture's viewer after this function returns, so it owns the counter and
  // a shared future instead of referring to locals.
  const auto inside = std::make_shared<std::atomic<int>>(0);
  viewer->hook.set([inside, released = release.get_future().share()](auto&) {
    ++*inside;
    released.wait();
  });
  DarodVideoSourceAddToLocalRenderer(*it.source, viewer);
  ASSERT_TRUE(waitFor([&] { return *inside == 1; }));
  // Must return although the viewer is still stuck in its frame. The release comes only after this
  // line, so a disable that waited for the frame would block the test for good.
  DarodVideoSourceDisable(*it.source);
  release.set_value();
  // A count of 1 means that only the test still holds the source, so whatever else kept it during
  // delivery has let go. The counter is then final: no second frame reached the viewer.
  ASSERT_TRUE(waitFor([&] { return it.source.use_count() == 1; }));
  EXPECT_EQ(*inside, 1);
}

TEST_F(Races, EverythingAtOnce) {
  const auto cameraDevice = quickCamera(ZarSyntheticCameraCapabilities());
  cameraDevice->setRealRate(500);
  const auto microphoneDevice =
      std::make_shared<ZarSyntheticMicrophone>(ZarSyntheticMicrophoneSettings{.isProcessed = true});
  const auto speakerDevice = std::make_shared<ZarSyntheticSpeaker>();
  const auto screenDevice = std::make_shared<ZarSyntheticScreen>("screen", ZarSyntheticSurface{.rect = {0, 0, 64, 36}});
  const auto camera = DarodLocalCameraConstruct(host, cameraDevice);
  const auto monitor = DarodLocalMonitorConstruct(host, screenDevice);
  const auto microphone = DarodLocalMicrophoneConstruct(host, microphoneDevice);
  const auto speaker = DarodLocalSpeakerConstruct(host, speakerDevice);
  auto& sound = DarodAudioSourceOf(*microphone);
  // The `auto&` return type is needed, as plain auto would try to copy the source.
  const auto video = [&](bool which) -> auto& {
    return which ? DarodVideoSourceOf(*camera) : DarodVideoSourceOf(*monitor);
  };

  // Each move takes one random bool, which picks the camera or the monitor, a larger or a smaller
  // setting, or doing or undoing.
  const std::function<void(bool)> moves[] = {
      [&](bool b) { DarodVideoSourceAddToRemoteRenderer(video(b), sender); },
      [&](bool b) { DarodVideoSourceRemoveFromRemoteRenderer(video(b), *sender); },
      [&](bool b) { DarodVideoSourceAddToLocalRenderer(video(b), viewer); },
      [&](bool b) { DarodVideoSourceRemoveFromLocalRenderer(video(b), *viewer); },
      [&](bool b) { DarodVideoSourceGetStats(video(b)); },
      [&](bool b) { DarodLocalCameraSetMaxConstraint(*camera, b ? 1920 : 640, b ? 1080 : 360, 33ms); },
      [&](bool b) { DarodLocalMonitorSetFrameInterval(*monitor, b ? 2ms : 5ms); },
      [&](bool b) { b ? (void)DarodLocalMonitorUpdateIfScreen(*monitor, screenDevice) : cameraDevice->breakDown(); },
      [&](bool b) {
        b ? DarodAudioSourceAddToRemoteSpeaker(sound, listener)
          : DarodAudioSourceRemoveFromRemoteSpeaker(sound, *listener);
      },
      [&](bool b) {
        b ? DarodAudioSourceAddToLocalSpeaker(sound, speaker) : DarodAudioSourceRemoveFromLocalSpeaker(sound, *speaker);
      },
      [&](bool b) { b ? DarodLocalMicrophonePause(*microphone) : DarodLocalMicrophoneResume(*microphone); },
      [&](bool b) { b ? DarodLocalSpeakerPause(*speaker) : DarodLocalSpeakerResume(*speaker); },
      [&](bool b) { DarodLocalMicrophoneSetEchoCancellation(*microphone, speaker, b); },
      [&](bool b) { b ? DarodLocalMicrophoneSetAutoGain(*microphone, b) : bool(DarodAudioSourceGetStats(sound)); },
  };
  std::vector<std::jthread> threads;
  for (unsigned seed = 0; seed < 3; ++seed) {
    threads.emplace_back([&, seed] {
      // Each thread has its own generator, because std::mt19937 can't be shared without a lock.
      // The fixed seeds repeat each thread's moves from run to run, though not how the threads
      // interleave.
      std::mt19937 random(seed);
      // With at least 500us after each of the 1000 moves, a thread is busy for half a second or
      // more.
      for (int i = 0; i < 1000; ++i, std::this_thread::sleep_for(500us))
        moves[random() % std::size(moves)](random() % 2);
      // The first thread to finish disables all devices while the others still use them.
      for (const bool which : {true, false}) DarodVideoSourceDisable(video(which));
      // All three threads come through here, so each device is disabled three times, and slower
      // threads go on adding sinks after the first time. Neither may fail or start a device again.
      DarodLocalMicrophoneDisable(*microphone);
      DarodLocalSpeakerDisable(*speaker);
    });
  }
  // Destroying a jthread joins it, so no move runs after this line. Only then can settle() reach a
  // final state.
  threads.clear();
  host->settle();
  EXPECT_GT(viewer->count + sender->count, 0u);
  // Every local stream that was added must have been stopped exactly once, whichever thread added
  // it and whenever the source was disabled.
  EXPECT_EQ(viewer->streams, 0);
  EXPECT_FALSE(cameraDevice->isRunning() || screenDevice->isRunning() || microphoneDevice->isRunning() ||
               speakerDevice->isRunning());
}

}  // namespace
