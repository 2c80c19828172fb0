/*
 * These tests check that the statistics of an endpoint survive being written as JSON. A filled
 * tree is serialised and read back twice, once by the engine's own parser and once by Python,
 * while Filler keeps a list of the values it handed out for comparison with what Python prints.
 * The engine's records are compared recursively, with the comparison code generated from the field
 * lists in KT_STATISTICS_RECORDS. The remaining tests cover locale, nameless and non-numeric
 * values, a live meeting held through a Desk and a ScriptedRoom, connect timings and log counts.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <sstream>

#include "base/bytes/hex.h"
#include "src/darod/statisticsparser.h"
#include "tests/kit/commalocale.h"
#include "tests/kit/files.h"
#include "tests/kit/process.h"
#include "tests/kit/wait.h"
#include "tests/zar/deriduzuviz/kit/scriptedroom.h"
#include "zar/deriduzuviz/log.h"
#include "zar/deriduzuviz/mediaformat/mediaformat.h"

using namespace std::chrono_literals;
using namespace ovra5::core::conference;
using namespace test;
using testing::HasSubstr;
using Type = DarodDeviceType;

namespace {

// Hex holds no whitespace, so a text with blanks or line breaks stays one token when the Python
// output is split.
std::string hexOf(const std::string& text) { return ZarHexEncode(ZarAsBytes(text)); }

/// Converts to whatever member it initialises: an awkward value of its own each time, and one record in every list.
struct Filler {
  // Finds the number of members by trial: it adds one filler at a time while the record still
  // accepts another. A record of three members accepts one, two and three fillers, refuses a
  // fourth, and is then built from three. Braces evaluate from left to right, so values are noted
  // in the order of declaration.
  template <class Record, class... Fillers>
  Record record(Fillers... fillers) const {
    if constexpr (requires { Record{fillers..., *this}; }) {
      return record<Record>(fillers..., *this);
    } else {
      return Record{fillers...};
    }
  }

  template <class T>
  operator T() const {
    // Read before the new value is noted, so the first value gets 0 and each later one the count
    // of those before it. Records and lists note nothing themselves; only their leaves do.
    const int number = static_cast<int>(values.size());
    const auto noted = [&](T value, std::string asPythonSeesIt) {
      values.push_back(std::move(asPythonSeesIt));
      return value;
    };
    if constexpr (std::is_same_v<T, std::string>) {
      const auto text = "\"\\/\b\t\n\f\r\x01\x1f\x7f Zo\xc3\xab \xe6\x97\xa5 " + std::to_string(number);
      return noted(text, hexOf(text));
    } else if constexpr (std::is_same_v<T, DarodMediaFormat>) {
      // The remainder keeps the format within 0 to 30; the test for nameless values uses 31, the
      // first one beyond.
      const auto format = static_cast<DarodMediaFormat>(number % 31);
      return noted(format, hexOf(DarodMediaFormatToString(format)));
    } else if constexpr (std::is_same_v<T, bool>) {
      return noted(number % 2, number % 2 ? "True" : "False");
    } else if constexpr (std::is_same_v<T, double>) {
      // A quarter is exact in binary, so value number 7 is -7.25 and Python prints it without
      // rounding digits.
      return noted(-number - 0.25, "-" + std::to_string(number) + ".25");
    } else if constexpr (std::is_integral_v<T>) {
      // Stays close to the limit of the type, where a narrowing or a wrong sign shows. With number
      // 5, a 32-bit signed member gets -2147483643 and an unsigned one 4294967290.
      const T value =
          std::is_signed_v<T> ? std::numeric_limits<T>::min() + number : std::numeric_limits<T>::max() - number;
      return noted(value, std::to_string(value));
    } else if constexpr (requires { typename T::value_type; }) {
      return T{record<typename T::value_type>()};
    } else {
      return record<T>();
    }
  }

  // A reference, so all copies of a filler append to one list, even from the const conversion.
  Lines& values;
};

// ---- the engine's records against ours, member by member

template <class Theirs>
struct Members;

// The order of the branches matters: a string also has size(), so it must be taken as a plain
// value before the list branch. What matches no branch is a record and goes to Members, which has
// no general definition, so a record absent from the field lists fails to compile.
template <class Theirs, class Ours>
void expectSameValue(const Theirs& theirs, const Ours& ours, const char* name) {
  if constexpr (std::is_same_v<Ours, DarodMediaFormat>) {
    EXPECT_EQ("DAROD_MEDIAFORMAT_" + theirs, DarodMediaFormatToString(ours));
  } else if constexpr (std::is_same_v<Ours, std::uint64_t>) {
    // The engine reads through a double, into types that may be smaller.
    EXPECT_EQ(static_cast<double>(theirs), std::min<double>(ours, std::numeric_limits<Theirs>::max())) << name;
  } else if constexpr (std::is_arithmetic_v<Ours> || std::is_same_v<Ours, std::string>) {
    EXPECT_EQ(theirs, ours) << name;
  } else if constexpr (requires { ours.size(); }) {
    ASSERT_EQ(theirs.size(), ours.size()) << name;
    for (std::size_t i = 0; i < ours.size(); ++i) expectSameValue(theirs[i], ours[i], name);
  } else {
    Members<Theirs>::expectSame(theirs, ours);
  }
}

// Fields of the kind Resolved are skipped. As the type of ours is deduced, the skipped branch is
// not instantiated and our record need not have such a member.
#define MEMBER(kind, name) \
  if constexpr (std::string_view(#kind) != "Resolved") expectSameValue(theirs.name, ours.name, #name);
#define RECORD(type, FIELDS)                                                        \
  template <>                                                                       \
  struct Members<type> {                                                            \
    static void expectSame(const type& theirs, const auto& ours) { FIELDS(MEMBER) } \
  };
KT_STATISTICS_RECORDS(RECORD)
#undef RECORD
#undef MEMBER

void expectTheEngineReads(const DarodEndpointStats& stats) {
  // A failed parse ends only this helper; the calling test runs on with the failure recorded.
  KtDarodStatisticsInfo read;
  ASSERT_TRUE(DarodStatisticsInfoParser::parse(read, DarodEndpointStatsToJson(stats)));
  expectSameValue(read, stats, "root");
}

TEST(StatisticsJson, EveryValueOfAFullTreeReachesBothReaders) {
  Lines written;
  const auto stats = Filler{written}.record<DarodEndpointStats>();
  expectTheEngineReads(stats);

  const ScratchFolder folder;
  writeFile(folder.path() / "stats.json", DarodEndpointStatsToJson(stats));
  // Prints each leaf on its own line, strings as hex and the rest as Python shows them. Sorting
  // later drops the position of a value, so the two asserts check placement separately: errors
  // against warnings, and the nesting of the latency data. They run before anything is printed, so
  // a failing one leaves the output empty and the comparison fails.
  std::istringstream output(run({PYTHON, "-c", R"(
import json, sys
def leaves(value):
    if isinstance(value, (dict, list)):
        for item in value.values() if isinstance(value, dict) else value:
            leaves(item)
    else:
        print(value.encode().hex() if isinstance(value, str) else value)
tree = json.load(open(sys.argv[1], encoding="utf-8"))
assert tree["logStats"]["logErrorDataStats"][0]["occurances"] > tree["logStats"]["logWarningDataStats"][0]["occurances"]
assert "latitude" in tree["userStats"][0]["latencyTestStats"]["latencyTestDataStats"][0]
leaves(tree)
)",
                                 folder.path() / "stats.json"}));
  Lines read{std::istream_iterator<std::string>(output), {}};
  // Keys in the text need not follow the order in which members were filled, so both sides are
  // sorted.
  std::ranges::sort(read);
  std::ranges::sort(written);
  // Guards against a filler that stops early, which would leave two short lists that still agree.
  EXPECT_GT(written.size(), 400u);
  EXPECT_EQ(read, written);
}

TEST(StatisticsJson, IsTheSameUnderADecimalComma) {
  Lines written;
  const auto stats = Filler{written}.record<DarodEndpointStats>();
  const auto plain = DarodEndpointStatsToJson(stats);

  std::string half, underComma;
  {
    const CommaLocale locale;
    half = std::to_string(0.5), underComma = DarodEndpointStatsToJson(stats);
  }

  // Proves that the comma locale was really in force; without it the next comparison would hold
  // trivially.
  ASSERT_EQ(half, "0,500000");
  EXPECT_EQ(underComma, plain);
}

TEST(StatisticsJson, WhatHasNoNameOrNumberLeavesTheTextValid) {
  DarodEndpointStats stats;
  // A format without a name is left out: the text goes straight from bitsPerSample to id. A
  // latitude that is not a number is written as 0.000000, since JSON has no NaN.
  stats.localSpeakerStats.push_back({.format = static_cast<DarodMediaFormat>(31)});
  stats.userStats.emplace_back().latencyTestDataStats.push_back({.latitude = std::nan("")});
  const auto text = DarodEndpointStatsToJson(stats);
  EXPECT_THAT(text, HasSubstr(R"("localSpeakerStats":[{"bitsPerSample":0,"id":"",)"));
  EXPECT_THAT(text, HasSubstr(R"("latencyMs":999999999,"latitude":0.000000,)"));
  EXPECT_THAT(text, HasSubstr(R"("logStats":{"logErrorDataStats":[],"logWarningDataStats":[]})"));
}

TEST(Statistics, TheEngineReadsThemBeforeAndDuringAMeeting) {
  // Declared before the desk, so it outlives the endpoint whose callback refers to it. While it is
  // null the callback adds nothing, which gives the reading before the meeting.
  std::shared_ptr<DarodParticipant> participant;
  Desk desk({.owner = {.onCollectStats = [&](DarodEndpointStats& stats) {
               if (participant)
                 stats.userStats.emplace_back().roomStats.emplace_back().participantStats = {
                     DarodParticipantGetStats(*participant)};
             }}});
  auto stats = DarodEndpointCollectStats_(*desk.endpoint);
  expectTheEngineReads(stats);
  EXPECT_EQ(stats.connectTime, "1970-01-01 00:00:00.000");
  EXPECT_EQ(stats.maxBitRate, 4294967295u);
  EXPECT_GT(stats.maxEncodePixelRateInitial, 0u);
  EXPECT_GE(stats.processorLogicalCores, stats.processorPhysicalCores);
  EXPECT_GT(stats.processorPhysicalCores, 0u);

  // Listening must come before desk.add, which waits for the report that the device was added.
  desk.listen();
  for (const Type type : {Type::LocalCamera, Type::LocalMicrophone, Type::LocalSpeaker, Type::LocalMonitor})
    desk.select(desk.add(type, DarodDeviceTypeToString(type)));
  const auto room = ScriptedRoom::join(desk);
  // The control character in the name has to be escaped for the engine to read the text during the
  // meeting.
  const auto bob = room->admit("B\x01ob");
  participant = bob.participant;
  bob.send(*bob.add(ZAR_SOURCETYPE_InteractiveVideo, "camera"), pictureOf({64, 36}));
  // 960 samples at 48000 a second make 20 ms of mono sound.
  bob.send(*bob.add(ZAR_SOURCETYPE_InteractiveAudio, "microphone"), ZarAudioFrameOf(std::vector<float>(960), 48000, 1));
  ASSERT_TRUE(waitFor([&] {
    // Each attempt replaces the snapshot, so the checks below see the one that met the condition.
    // The sizes are tested first, so the camera is indexed only once it exists.
    stats = DarodEndpointCollectStats_(*desk.endpoint);
    return stats.localCameraStats.size() == 1 && stats.localMicrophoneStats.size() == 1 &&
           stats.localSpeakerStats.size() == 1 && stats.localMonitorStats.size() == 1 &&
           stats.localCameraStats[0].remoteRendererStreams.at(0).lastWidth == 320;
  }));
  expectTheEngineReads(stats);
  EXPECT_EQ(stats.localCameraStats[0].remoteRendererStreams[0].codecName, "VP8");
  const auto& spoken = stats.localMicrophoneStats[0].remoteSpeakerStreams.at(0);
  EXPECT_EQ(spoken.codecName, "OPUS");
  EXPECT_EQ(std::pair(spoken.sampleRate, spoken.numberOfChannels), std::pair(48000u, 2u)) << "the codec's";
  const auto& heard = stats.userStats.at(0).roomStats[0].participantStats[0];
  EXPECT_EQ(heard.remoteCameraStats.size(), 1u);
  EXPECT_EQ(heard.remoteMicrophoneStats.at(0).localSpeakerStreams.size(), 1u);
}

TEST(Statistics, TimeTheStepsOfAConnectAndCountWhatIsLogged) {
  Desk desk;
  using enum DarodConnectMark;
  const std::chrono::system_clock::time_point start(1'715'938'200'123ms);
  // Sets one mark at a time relative to start and returns the four durations as they stand after
  // it.
  const auto durationsAfter = [&](DarodConnectMark mark, std::chrono::milliseconds since) {
    DarodEndpointMark(*desk.endpoint, mark, start + since);
    const auto stats = DarodEndpointCollectStats_(*desk.endpoint);
    return std::vector{stats.loginTimeConsumedMs, stats.roomEnterTimeConsumedMs, stats.mediaRouteAcquireTimeConsumedMs,
                       stats.mediaEnableTimeConsumedMs};
  };
  using testing::ElementsAre;
  durationsAfter(ConnectStart, 0ms);
  durationsAfter(LoginDone, 10ms);
  // The route is marked before the room, so its duration stays 0 until the room's mark is known.
  // In the end each step counts from the one before: 10, 30 - 10 = 20, 60 - 30 = 30 and 100 - 60 =
  // 40.
  EXPECT_THAT(durationsAfter(MediaRouteAcquired, 60ms), ElementsAre(10, 0, 0, 0));
  durationsAfter(RoomEntered, 30ms);
  EXPECT_THAT(durationsAfter(MediaEnabled, 100ms), ElementsAre(10, 20, 30, 40));
  // A new start clears the durations of the previous connect.
  EXPECT_THAT(durationsAfter(ConnectStart, 0ms), ElementsAre(0, 0, 0, 0));

  // Two warnings count as 2 in one entry, the fatal line counts as an error and the info line
  // appears in neither list. The name drops folders after either kind of slash and only the last
  // extension, giving some.file.
  for (const auto level : {ZarLogLevel::Warning, ZarLogLevel::Warning, ZarLogLevel::Fatal, ZarLogLevel::Info})
    ZarLogWrite(DeridUzuvizLog, level, "a/b\\some.file.cpp", 12, "work", "text");
  // The delimiter x is needed because the expected text itself contains a parenthesis followed by
  // a quote, which would end a plain raw string.
  EXPECT_THAT(DarodEndpointGetStatsJson(*desk.endpoint),
              testing::AllOf(HasSubstr(R"("connectTime":"2024-05-17 09:30:00.123")"),
                             HasSubstr(R"x("logErrorDataStats":[{"name":"some.file:12(work)","occurances":1}])x"),
                             HasSubstr(R"x("logWarningDataStats":[{"name":"some.file:12(work)","occurances":2}])x")));
}

}  // namespace
