#include "tests/meeting/attendees.h"

#include <picojson.h>

#include <span>
#include <stdexcept>
#include <thread>

namespace test {
namespace {

using namespace std::chrono_literals;

constexpr double kHeardLevel = kHasFigures ? -30 : -50;  // a tone is played at -20 dBFS

AttendeeStatus readStatus(const std::string& text) {
  picojson::value json;
  picojson::parse(json, text);
  const auto whole = [](const picojson::value& number) { return static_cast<int>(number.get<double>()); };
  AttendeeStatus status;
  status.state = json.get("state").to_str();
  status.waiting = whole(json.get("waiting"));
  status.heap = json.get("heap").get<double>();
  status.stall = whole(json.get("stall")) * 1ms;
  for (const auto& ending : json.get("endings").get<picojson::array>()) status.endings.push_back(ending.to_str());
  for (const auto& kind : json.get("devices").get<picojson::array>()) status.devices.insert(kind.to_str());
  for (const auto& name : json.get("people").get<picojson::array>()) status.people.insert(name.to_str());
  for (const auto& caption : json.get("captions").get<picojson::array>()) status.captions.push_back(caption.to_str());
  for (const auto& view : json.get("views").get<picojson::array>()) {
    if (view.get("isLocal").get<bool>()) continue;
    status.views[view.get("name").to_str() + (view.get("isShare").get<bool>() ? "'s share" : "")] = {
        view.get("area").get<double>(),
        whole(view.get("frames")),
        whole(view.get("picture")),
        view.get("psnr").get<double>(),
        whole(view.get("longestStill")) * 1ms,
        whole(view.get("delay")) * 1ms};
  }
  for (const auto& [name, stream] : json.get("streams").get<picojson::object>())
    status.streams[name] = {stream.get("codec").to_str(), stream.get("bitRate").get<double>(),
                            whole(stream.get("height"))};
  return status;
}

/// No tone is a multiple of another.
double toneOf(int number) { return 400 + 130 * number; }

}  // namespace

bool eventually(const std::function<bool()>& condition, std::chrono::seconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(kHasFigures ? 100ms : 400ms);
  }
  return true;
}

std::chrono::milliseconds longestGap(const ZarSound& sound) {
  constexpr auto kPiece = 5ms;
  constexpr double kAudibleEnergy = 1e-4;  // 20 dB below a tone
  const std::size_t length = sound.sampleRate * kPiece / 1s;
  std::chrono::milliseconds gap{}, longest{};
  for (std::size_t at = 0; at + length <= sound.samples.size(); at += length) {
    double energy = 0;
    for (const float sample : std::span(sound.samples).subspan(at, length)) energy += sample * sample / length;
    gap = energy < kAudibleEnergy ? gap + kPiece : 0ms;
    longest = std::max(longest, gap);
  }
  return longest;
}

Attendee::Attendee(std::string name, int number, std::vector<std::string> environment,
                   const std::optional<std::string>& devices)
    : name(std::move(name)),
      number(number),
      tone(toneOf(number)),
      process_({ATTENDEE_PROGRAM, folder.path()}, withDevices(std::move(environment), devices)) {}

std::vector<std::string> Attendee::withDevices(std::vector<std::string> entries,
                                               const std::optional<std::string>& devices) const {
  if (devices) {
    // Of two environment entries with one name the first holds, so those in `entries` come before this.
    entries.push_back("KTLITE_SYNTHETIC_DEVICES=" + *devices + ",picture=" + std::to_string(number) +
                      ",tone=" + std::to_string(int(tone)) + ",wav=" + (folder / "heard.wav").string() + ',' +
                      (kHasFigures ? "lines=360" : kModestDevices));
  }
  return entries;
}

AttendeeStatus Attendee::tell(const std::string& command) {
  process_.write(command + '\n');
  const auto line = process_.readLine(kPatience);
  if (!line || !line->starts_with("= "))
    throw std::runtime_error(name + " answers \"" + command + "\" with: " + line.value_or("nothing\n") +
                             process_.errors());
  return readStatus(line->substr(2));
}

testing::AssertionResult Attendee::sees(const Attendee& other) {
  const int before = look().views[other.name].frames;
  AttendeeStatus::View view;
  const bool isSeen = eventually([&] {
    view = look().views[other.name];
    return view.frames > before + 2 && view.picture == other.number && view.psnr >= goodPsnr;
  });
  return testing::AssertionResult(isSeen) << name << " has " << view.frames << " frames of " << other.name
                                          << ", picture " << view.picture << " at " << view.psnr << " dB";
}

ZarSound Attendee::heard() const { return ZarWavRead(folder / "heard.wav").value_or(ZarSound()); }

double Attendee::levelOf(const Attendee& other) const {
  return ZarWavRead(folder / "heard.wav", 500ms).value_or(ZarSound()).toneLevel(other.tone);
}

testing::AssertionResult Attendee::hears(const Attendee& other) const {
  return testing::AssertionResult(eventually([&] { return levelOf(other) > kHeardLevel; }))
         << name << " hears " << other.name << " at " << levelOf(other) << " dBFS";
}

void Attendee::kill() {
  hasEnded_ = true;
  process_.signal(SIGKILL);
  process_.wait();
}

void Attendee::end() {
  if (std::exchange(hasEnded_, true)) return;
  process_.closeInput();
  EXPECT_EQ(process_.wait(kPatience), 0) << name;
  EXPECT_EQ(process_.readLine(0ms), std::nullopt) << name;
  EXPECT_EQ(process_.errors(), "") << name;
  // For whoever looks into a failure.
  if (const char* const keep = std::getenv("KEEP_LOGS"))
    writeFile(std::filesystem::path(keep) / (name + ".log"), logs());
}

std::string Attendee::logs() const {
  std::string all;
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder.path())) {
    if (file.is_regular_file() && file.path().extension() != ".wav") all += readFile(file);
  }
  return all;
}

MeetingSetup::MeetingSetup(std::shared_ptr<ZarTransport> mediaUdp)
    : conferencing(service.certificate(), std::move(mediaUdp)) {
  service.meetings().with([&](loopback::State& state) { state.conferenceAddress = signalling.secureAddress(); });
  conferencing.serve(service.meetings());
}

Attendee& MeetingSetup::start(const std::string& name, const std::optional<std::string>& devices) {
  auto entries = environment;
  entries.push_back("SSL_CERT_FILE=" + service.authorityFile());
  auto& who = attendees.emplace_back(name, attendees.size() + 1, entries,
                                     devices && isModest ? *devices + ',' + kModestDevices : devices);
  if (isModest) {
    who.goodPsnr = 0;
    who.tell("area 640 360");
  }
  return who;
}

void MeetingSetup::startJoin(Attendee& who, const std::string& room, const std::string& role) {
  const auto invitation = service.invite(room);
  service.meetings().with([&](loopback::State& state) { state.visitors.back().role = role; });
  who.tell("join " + service.meetingUrl() + ' ' + invitation + ' ' + who.name);
}

void MeetingSetup::awaitState(Attendee& who, const std::string& state) {
  std::string now;
  eventually([&] { return (now = who.look().state) == state || now.starts_with("failed"); });
  if (now != state) throw std::runtime_error(who.name + " is not " + state + " but " + now);
}

Attendee& MeetingSetup::join(const std::string& name, const std::optional<std::string>& devices) {
  auto& who = start(name, devices);
  who.tell("udp");
  startJoin(who);
  awaitState(who, "joined");
  return who;
}

loopback::MediaCounts MeetingSetup::counts(const Attendee& who, const std::string& room) {
  for (const auto& seat : conferencing.seats(room)) {
    if (seat.displayName == who.name) return conferencing.counts(seat);
  }
  throw std::runtime_error(who.name + " has no seat");
}

}  // namespace test
