// Meetings with a real display server and a real sound server.
#include <cairo/cairo.h>
#include <xcb/xcb.h>

#include <cmath>
#include <fstream>
#include <thread>

#include "loopback/speech/speech.h"
#include "platform/frames/audioframe.h"
#include "tests/kit/xserver.h"
#include "tests/meeting/attendees.h"
#include "tests/meeting/speakerrecorder.h"
#include "tests/platform/audio/speech.h"

/// The font library keeps its configuration where the leak checker can't see it.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() { return "leak:libfontconfig"; }

namespace {

using namespace std::chrono_literals;
using test::eventually;

struct MeetingWithRealDevices : test::MeetingTest {
  test::Attendee& joinAt(const char* name, const test::SoundServer& server) {
    environment = {"PULSE_SERVER=" + server.address()};
    return join(name, std::nullopt);
  }
};

/// A window of small print in the display's top left corner.
class Page {
 public:
  static constexpr int kWidth = 640, kHeight = 360;

  explicit Page(const std::string& title) {
    const std::shared_ptr<cairo_t> to(cairo_create(print_.get()), cairo_destroy);
    cairo_set_source_rgb(to.get(), 1, 1, 1);
    cairo_paint(to.get());
    cairo_set_source_rgb(to.get(), 0, 0, 0);
    cairo_set_font_size(to.get(), 12);
    for (int y = 20; y < kHeight; y += 18) {
      cairo_move_to(to.get(), 10, y);
      cairo_show_text(to.get(),
                      (std::to_string(y * 7919) + " The quick brown fox jumps over the lazy dog, Il1 O0 rn m").c_str());
    }
    cairo_surface_flush(print_.get());

    // The print is the window's background, so that the server itself repaints it.
    auto* const x = connection_.get();
    const auto& screen = *xcb_setup_roots_iterator(xcb_get_setup(x)).data;
    const auto pixmap = xcb_generate_id(x), context = xcb_generate_id(x), window = xcb_generate_id(x);
    xcb_create_pixmap(x, screen.root_depth, pixmap, screen.root, kWidth, kHeight);
    xcb_create_gc(x, context, pixmap, 0, nullptr);
    xcb_put_image(x, XCB_IMAGE_FORMAT_Z_PIXMAP, pixmap, context, kWidth, kHeight, 0, 0, 0, screen.root_depth,
                  kWidth * kHeight * 4, pixels());
    xcb_create_window(x, screen.root_depth, window, screen.root, 0, 0, kWidth, kHeight, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, screen.root_visual, XCB_CW_BACK_PIXMAP, &pixmap);
    xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING, 8, title.size(),
                        title.data());
    free(xcb_request_check(x, xcb_map_window_checked(x, window)));
  }

  /// The PSNR of a saved picture's top left corner; 0 unless the picture has this width.
  double psnrOf(const std::filesystem::path& saved, int wantedWidth) const {
    std::ifstream file(saved);
    int width = 0, height = 0;
    (file >> width >> height).ignore();
    if (width != wantedWidth || height < kHeight) return 0;
    const std::string green(std::istreambuf_iterator<char>(file), {});
    double squares = 1;
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x)
        squares += std::pow(static_cast<std::uint8_t>(green.at(y * width + x)) - pixels()[4 * (y * kWidth + x) + 1], 2);
    }
    return 10 * std::log10(255.0 * 255 * kWidth * kHeight / squares);
  }

 private:
  const std::uint8_t* pixels() const { return cairo_image_surface_get_data(print_.get()); }

  const std::shared_ptr<xcb_connection_t> connection_{xcb_connect(nullptr, nullptr), xcb_disconnect};
  const std::shared_ptr<cairo_surface_t> print_{cairo_image_surface_create(CAIRO_FORMAT_RGB24, kWidth, kHeight),
                                                cairo_surface_destroy};
};

TEST_F(MeetingWithRealDevices, SmallPrintOnAScreenAndInAWindowCanBeReadAtTheOtherEnd) {
  constexpr int kScreenWidth = 1280;
  const test::XServer display(kScreenWidth, 720);
  const Page page("Minutes");
  auto &ada = join("Ada"), &ben = join("Ben");
  const test::ScratchFolder folder;
  // Each takes the place of the one before, without a stop in between.
  for (const auto& [what, width] :
       {std::pair("screen", kScreenWidth), std::pair("Minutes", Page::kWidth), std::pair("screen", kScreenWidth)}) {
    ada.tell(std::string("share ") + what);
    double psnr = 0;
    EXPECT_TRUE(eventually([&] {
      ben.tell("save " + (folder / "share").string());
      return (psnr = page.psnrOf(folder / "share", width)) >= 30;
    })) << what
        << ": " << psnr << " dB";
  }
  ada.tell("share nothing");
  EXPECT_TRUE(eventually([&] { return !ben.look().views.contains("Ada's share"); }));
  attendees.clear();  // before their display
}

TEST_F(MeetingWithRealDevices, AToneInOnesRoomComesOutOfTheOthersSpeaker) {
  constexpr double kTone = 700;
  const test::SoundServer adas, bens;
  joinAt("Ada", adas);
  joinAt("Ben", bens);

  const test::SpeakerRecorder speaker(bens);
  ASSERT_TRUE(eventually([&] { return speaker.heard().duration() == 500ms; }));
  EXPECT_LT(speaker.heard().toneLevel(kTone), -60);

  adas.control({"load-module", "module-sine", "sink=room", "frequency=" + std::to_string(int(kTone))});
  EXPECT_TRUE(eventually([&] { return speaker.heard().toneLevel(kTone) > -40; })) << speaker.heard().toneLevel(kTone);
  attendees.clear();  // before their sound servers
}

/// Ada sits at a television, whose sound is 200 ms later than her sound server knows.
TEST_F(MeetingWithRealDevices, AnEchoIsNeitherHeardByWhoeverSpeaksNorTakenForTheWordsOfWhoeverListens) {
  if (!test::kHasFigures) GTEST_SKIP() << "an echo can't be found in broken sound";
  constexpr int kInaudible = -45;
  const loopback::Speech recognition(service.meetings(), service.tls());
  const test::ScratchFolder folder;
  auto speech = test::speech("en", test::kLongSentence, 60);
  for (int pause = 9; pause < 60; pause += 10) std::fill_n(&speech[pause * 48000], 48000, 0.f);
  ZarWavWriter(folder / "speech.wav", 48000).append(speech);
  const test::SoundServer adas, bens;
  const auto speakAt = [&](const test::SoundServer& server) {
    return test::Process({"paplay", "--server", server.address(), "--device=room", folder / "speech.wav"});
  };
  adas.control(
      {"load-module", "module-loopback", "source=speaker.monitor", "sink=room", "latency_msec=200", "adjust_time=0"});
  auto &ada = joinAt("Ada", adas), &ben = joinAt("Ben", bens);
  ada.tell("translate");
  const test::SpeakerRecorder speaker(bens);
  const auto level = [&] { return ZarAudioEnergy(speaker.heard().samples); };
  {
    const auto voice = speakAt(bens);
    std::this_thread::sleep_for(15s);
    EXPECT_THAT(ben.look().captions, testing::IsEmpty());
    int quiet = 0;
    EXPECT_TRUE(eventually([&] { return (quiet = level() < kInaudible ? quiet + 1 : 0) == 30; })) << level();
  }

  const auto voice = speakAt(adas);
  EXPECT_TRUE(eventually([&] { return level() > kInaudible; }));
  EXPECT_TRUE(eventually([&] { return !ben.look().captions.empty(); }));
  attendees.clear();  // before their sound servers
}

}  // namespace
