// Meetings of somebody who sits at a Wayland desktop.
#include <fstream>

#include "tests/kit/waylanddesktop.h"
#include "tests/meeting/attendees.h"

namespace {

using namespace std::chrono_literals;
using test::eventually;
using MeetingFromAWaylandDesktop = test::MeetingTest;

TEST_F(MeetingFromAWaylandDesktop, TheOthersSeeTheScreenAlsoInAnotherSizeUntilItEndsThere) {
  test::WaylandDesktop desktop;
  auto &ada = join("Ada"), &ben = join("Ben");
  const test::ScratchFolder folder;
  const auto sees = [&](int wantedWidth, int wantedHeight) {
    std::string seen;
    const bool isSo = eventually([&] {
      ben.tell("save " + (folder / "share").string());
      std::ifstream file(folder / "share");
      int width = 0, height = 0;
      (file >> width >> height).ignore();
      const std::string green(std::istreambuf_iterator<char>(file), {});
      seen = std::to_string(width) + 'x' + std::to_string(height);
      if (width != wantedWidth || height != wantedHeight) return false;
      const auto at = [&](int x, int y) { return static_cast<std::uint8_t>(green.at(y * width + x)); };
      const int corner = at(5, 5), middle = at(width / 2, height * 5 / 8);
      seen += ", " + std::to_string(corner) + " and " + std::to_string(middle);
      return std::abs(corner - desktop.kBackground) < 12 && std::abs(middle - desktop.kWindow) < 12;
    });
    return testing::AssertionResult(isSo) << seen;
  };
  ada.tell("share screen");
  EXPECT_TRUE(sees(1280, 720));
  desktop.resize({800, 600});
  EXPECT_TRUE(sees(800, 600));
  EXPECT_TRUE(eventually([&] {
    return std::ranges::any_of(signalling.received(), [](const std::string& message) {
      return message.find("StartDesktopSharing") != message.npos && message.find(R"("width":800)") != message.npos;
    });
  }));
  EXPECT_EQ(desktop.questions(), 1u);

  desktop.stop("portal-backend");
  EXPECT_TRUE(eventually([&] { return !ben.look().views.contains("Ada's share"); }));
  attendees.clear();  // before their desktop
}

}  // namespace
