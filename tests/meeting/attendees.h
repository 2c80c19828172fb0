// A whole service in this process, and applications in processes of their own that meet there.
#pragma once

#include <gmock/gmock.h>

#include <chrono>
#include <functional>
#include <list>
#include <map>
#include <set>

#include "loopback/conferencing/conferencing.h"
#include "loopback/signalling/signalling.h"
#include "platform/synthetic/sound.h"
#include "tests/kit/files.h"
#include "tests/kit/process.h"

namespace test {

/// Under a sanitizer everything must happen, but at no particular speed or quality.
constexpr bool kHasFigures = !IS_SANITIZED;

constexpr char kModestDevices[] = "lines=180,rate=5";

/// As long as a meeting can need for anything but this: a camera that the bit rate has made small grows only when there
/// has been room for most of a window of 20 s, and then a size at a time.
constexpr std::chrono::seconds kPatience{kHasFigures ? 30 : 120}, kSizePatience{120};

/// Asks a few times in a second.
bool eventually(const std::function<bool()>& condition, std::chrono::seconds limit = kPatience);

/// The longest time in which a speaker played next to nothing.
std::chrono::milliseconds longestGap(const ZarSound& sound);

/// What an attendee's application shows.
struct AttendeeStatus {
  struct View {
    double area = 0;
    int frames = 0;
    int picture = -1;  ///< the number that the latest frame shows
    double psnr = 0;
    /// Since the command "mark". The delay is the mean, and needs a clocked camera.
    std::chrono::milliseconds longestStill{}, delay{};
  };
  struct Stream {
    std::string codec;
    double bitRate = 0;
    int height = 0;
  };

  std::string state;                  ///< "idle", "joining", "lobby", "joined", "left" or "failed with …"
  int waiting = 0;                    ///< in the lobby
  double heap = 0;                    ///< bytes in use; 0 under a sanitizer
  std::chrono::milliseconds stall{};  ///< the longest for which the machine kept it from running since the last command
  std::vector<std::string> endings;   ///< of all its joins and meetings, as "category/number"
  std::set<std::string> devices;      ///< the kinds of which one is selected: "camera", "microphone", "speaker"
  std::multiset<std::string> people;
  std::vector<std::string> captions;      ///< what anybody has said while translated
  std::map<std::string, View> views;      ///< of the others: "Ada", "Ada's share"
  std::map<std::string, Stream> streams;  ///< from the statistics: the own "camera", "Ada's camera", "Ada's microphone"
};

/// See attendee.cpp for its commands.
class Attendee {
 public:
  /// Its camera shows the picture of this number, and its microphone hears a tone that goes with the number.
  Attendee(std::string name, int number, std::vector<std::string> environment,
           const std::optional<std::string>& devices);
  ~Attendee() { end(); }

  AttendeeStatus tell(const std::string& command);
  AttendeeStatus look() { return tell("look"); }

  /// Whether the other's picture is there, moves, and is good.
  testing::AssertionResult sees(const Attendee& other);
  /// All that its speaker has played.
  ZarSound heard() const;
  /// In dBFS, over the last half second that the speaker has played.
  double levelOf(const Attendee& other) const;
  testing::AssertionResult hears(const Attendee& other) const;

  void kill();
  /// Ends the process, which must end well, and to whose output the library must have written nothing.
  void end();
  std::string logs() const;
  pid_t processId() const { return process_.id(); }

  const std::string name;
  const int number;
  const double tone;
  const ScratchFolder folder;
  double goodPsnr = kHasFigures ? 30 : 0;

 private:
  std::vector<std::string> withDevices(std::vector<std::string> environment,
                                       const std::optional<std::string>& devices) const;

  Process process_;
  bool hasEnded_ = false;
};

/// Several may be open at once, each used by one thread.
struct MeetingSetup {
  explicit MeetingSetup(std::shared_ptr<ZarTransport> mediaUdp = nullptr);

  /// Outside any meeting. `devices` is added to the settings of its synthetic ones; without, it has real ones.
  Attendee& start(const std::string& name, const std::optional<std::string>& devices = "");
  void startJoin(Attendee& who, const std::string& room = "room-1", const std::string& role = "User");
  /// Waits for this state. Throws when it doesn't come.
  void awaitState(Attendee& who, const std::string& state);
  /// Starts an attendee who joins with media over UDP.
  Attendee& join(const std::string& name, const std::optional<std::string>& devices = "");

  /// What the router has counted since this attendee joined.
  loopback::MediaCounts counts(const Attendee& who, const std::string& room = "room-1");

  loopback::Service service;
  loopback::Signalling signalling{service.meetings(), service.tls()};
  loopback::Conferencing conferencing;
  std::vector<std::string> environment;  ///< for those who start from now on
  bool isModest = false;                 ///< they send few and small pictures, and take any quality for good
  std::list<Attendee> attendees;
};

class MeetingTest : public testing::Test, public MeetingSetup {};

}  // namespace test
