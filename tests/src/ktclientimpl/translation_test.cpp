// Live translation from a microphone to another participant, through every service on the way.
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "loopback/speech/speech.h"
#include "src/translation/microphones.h"
#include "tests/src/ktclientimpl/meetingfixture.h"

namespace {

using namespace std::chrono_literals;
using namespace ovra5::translation;
using loopback::Answer;
using Conduct = loopback::Speech::Conduct;
using std::chrono::steady_clock;
using test::waitFor;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Texts = std::vector<std::string>;

const TranslationLanguage kJapanese{"", "ja", "ja"}, kEnglish{"", "en", "en"}, kArabic{"", "ar", "ar", true}, kNone{};
const TranslationLanguage kSpokenEnglish{"", "en", "en-US"}, kSpokenFrench{"", "fr", "fr-FR"};
constexpr char kSettingsAction[] = "action_GetSpeechApiSetting", kTokenAction[] = "action_GetTranslatorToken";
constexpr char kTextPath[] = "/translate";

/// Any id is a microphone, but for "none", "other than chosen" and "system".
class Microphones : public IMicrophones {
 public:
  std::unique_ptr<ZarActivity> record(const MicDeviceInfo& mic, OnSamples onSamples,
                                      ZarFailureCallback onLost) override {
    if (mic.deviceId == "none" || (mic.deviceId == "other than chosen" && mic.isRequired))
      throw TranslationFailure(KT_REASON_MICROPHONE_NOT_OPENED);
    if (isNextGoing.exchange(false)) throw TranslationFailure(KT_REASON_MICROPHONE_NOT_OPENED);
    if (mic.deviceId == "system")
      return systemMicrophones(rxcpp::sources::from(Speaker()))->record({}, onSamples, onLost);
    auto recording = std::make_unique<Recording>(isSlow);
    *recording->ends = {onSamples, onLost};
    {
      const std::lock_guard lock(mutex_);
      open_[isLost_ ? "another" : mic.deviceId] = recording->ends;
    }
    waitFor([&] { return !isSlow; });
    return recording;
  }

  std::atomic<bool> isSlow = false;  ///< a recording begins at once, but the calls that open and end it return late
  std::atomic<bool> isNextGoing = false;  ///< it is unplugged while it is being opened

  bool isOpen(const std::string& id = "mic") { return find(id) != nullptr; }
  /// In pieces that fit no block evenly. 0 Hz is silence.
  void play(int pitch, std::chrono::milliseconds length, const std::string& id = "mic",
            Time recorded = Time::clock::now()) {
    std::vector<std::int16_t> samples(length.count() * kSamplesPerSecond / 1000);
    for (std::size_t i = 0; i < samples.size(); ++i)
      samples[i] = static_cast<std::int16_t>(8000 * std::sin(2 * std::numbers::pi * pitch * i / kSamplesPerSecond));
    for (std::span<const std::int16_t> rest = samples; !rest.empty();) {
      const auto piece = rest.first(std::min<std::size_t>(rest.size(), 700));
      if (const auto ends = find(id)) ends->onSamples(piece, recorded);
      rest = rest.subspan(piece.size());
    }
  }
  /// A sentence, in ten blocks.
  void say(int pitch, const std::string& id = "mic") {
    play(pitch, 300ms, id);
    play(0, 700ms, id);
  }
  void lose(const std::string& id = "mic") {
    isLost_ = true;
    if (const auto ends = find(id)) ends->onLost("unplugged");
    isLost_ = false;
  }

 private:
  struct Ends {
    OnSamples onSamples;
    ZarFailureCallback onLost;
  };
  struct Recording : ZarActivity {
    explicit Recording(const std::atomic<bool>& isSlow) : isSlow(isSlow) {}
    ~Recording() override {
      waitFor([this] { return !isSlow; });
    }
    const std::atomic<bool>& isSlow;
    const std::shared_ptr<Ends> ends = std::make_shared<Ends>();
  };
  std::shared_ptr<Ends> find(const std::string& id) {
    const std::lock_guard lock(mutex_);
    return open_[id].lock();
  }

  std::atomic<bool> isLost_ = false;
  std::mutex mutex_;
  std::map<std::string, std::weak_ptr<Ends>> open_;
};

struct Reader : test::Application, ITranslationEventSink {
  void onTranslationError(const KtErrorInfo_tag& error) override { hear("failed" + text(error)); }
  void onTranscribeOperateInfo(const KtTranscribeOperateInfo_tag& info) override {
    hear("operation " + std::to_string(info.operation) + " " + info.fromVCode + ">" + info.toVCode);
  }
  void onTranscribeRelatedInfo(const KtTranscribeRelatedInfo& info) override {
    for (const auto& entry : info) {
      const auto* const speech = std::get<const KtTranscribeSpeech_tag*>(entry);
      hear(std::string("caption ") + speech->fromMessage + " = " + speech->toMessage +
           (speech->toRightToLeft ? " <" : ""));
    }
  }
  /// What follows this word in the events that begin with it.
  Texts after(const std::string& word) const {
    Texts found;
    for (const auto& event : all())
      if (event.starts_with(word + " ")) found.push_back(event.substr(word.size() + 1));
    return found;
  }
};

/// `client` only reads; `speaker` is translated.
class TranslationTest : public test::MeetingTest {
 protected:
  void SetUp() override {
    client->setClientEventSink(reader);
    speaker->setClientEventSink(speakerSink);
    speaker->setTranslationEventSink(speakerSink);
    client->startLogic();
    speaker->startLogic();
    bringIn(*client, *reader);
    EXPECT_FALSE(start(kJapanese)) << "before the first meeting";
    bringIn(*speaker, *speakerSink);
  }
  void TearDown() override {
    if (speaker) speaker->stopLogic();
    speaker.reset();
    for (const auto& connection : speech.connections()) EXPECT_EQ(connection.violation, "");
    EXPECT_THAT(logText(), Not(HasSubstr("-secret")));  // as every token of the services is named
  }

  void bringIn(ovra5::KtClient& who, Reader& hears) {
    hears.clear();
    who.beginSession(service.meetingUrl().c_str(), service.invite("room-1").c_str(), "1.0");
    ASSERT_TRUE(hears.waitFor("ready"));
    who.joinConference("Ada", {});
    ASSERT_TRUE(hears.waitFor("joined"));
  }
  /// With new tokens and settings.
  void rejoin() {
    speaker->leaveConferenceSync();
    ASSERT_TRUE(speakerSink->waitFor("left"));
    bringIn(*speaker, *speakerSink);
  }

  bool start(const TranslationLanguage& from, const TranslationLanguage& to = kNone, const std::string& id = "mic") {
    return speaker->startTranslation(from, to, "a name", id, false);
  }
  void run(const TranslationLanguage& from, const TranslationLanguage& to = kNone) {
    ASSERT_TRUE(start(from, to));
    ASSERT_TRUE(waitFor([&] { return microphones->isOpen(); })) << testing::PrintToString(speakerSink->all());
  }
  void stop() {
    const int before = static_cast<int>(reader->after("operation").size());
    ASSERT_TRUE(speaker->stopTranslation(1));
    ASSERT_TRUE(reader->waitFor("operation 1", before + 1));
    EXPECT_FALSE(microphones->isOpen());
  }
  /// The next sentence is the only one since the last call.
  void expectSentence(const std::string& text) {
    reader->waitFor("caption");
    EXPECT_THAT(reader->after("caption"), ElementsAre(text));
    reader->clear();
  }
  void expectToBeHeard(const TranslationLanguage& from, int pitch, const std::string& id = "mic") {
    microphones->say(pitch, id);
    expectSentence(from.mCode + " " + std::to_string(pitch) + " = ");
  }

  Texts textQueries() const {
    Texts queries;
    for (const auto& request : service.requests())
      if (request.resource() == kTextPath) queries.push_back(request.path.substr(request.path.find('&') + 1));
    return queries;
  }
  long requestsOf(const std::string& action) const {
    return std::ranges::count(service.requests(), action, &loopback::Request::action);
  }
  bool awaitOpenConnections(long count) const {
    return waitFor(
        [&] { return std::ranges::count(speech.connections(), true, &loopback::Speech::Connection::isOpen) == count; });
  }
  std::size_t soundBytes() const {
    std::size_t sum = 0;
    for (const auto& connection : speech.connections()) sum += connection.soundBytes;
    return sum;
  }
  void answer(const char* action, const std::string& body) {
    service.script(action, [body](const auto&) { return Answer{.body = body}; });
  }
  void cutOff(const char* action) {
    service.script(action, [](const auto&) { return Answer{.body = "{}", .isCutOff = true}; });
  }
  /// Ends the connection, and refuses the next one.
  void breakOff() {
    const auto before = speech.connections().size();
    speech.setConduct(Conduct::Refusing);
    speech.cut();
    ASSERT_TRUE(waitFor([&] { return speech.connections().size() > before; }));
    ASSERT_TRUE(awaitOpenConnections(0));
  }
  /// Lets the pause go by after which a service is asked again.
  void letRetry() {
    const auto before = speech.connections().size();
    ASSERT_TRUE(letSecondsPass([&] { return speech.connections().size() > before; }));
  }
  /// The same as `letTimePass`, but the other threads keep pace.
  bool letSecondsPass(const std::function<bool()>& isSo) {
    return waitFor([&] {
      clock->advance(1s);
      return waitFor(isSo, 500ms);
    });
  }
  /// Steps the clock until it is so.
  bool letTimePass(const std::function<bool()>& isSo) {
    return waitFor([&] {
      clock->advance(100ms);
      return isSo();
    });
  }

  loopback::Speech speech{service.meetings(), service.tls()};
  const std::shared_ptr<Microphones> microphones = std::make_shared<Microphones>();
  const std::shared_ptr<test::ManualClock> clock = std::make_shared<test::ManualClock>();  // the speaker's
  const boost::shared_ptr<Reader> reader = boost::make_shared<Reader>(), speakerSink = boost::make_shared<Reader>();
  boost::shared_ptr<ovra5::KtClient> speaker = ovra5::createClient(clock, microphones);
};

TEST_F(TranslationTest, EveryPairOfLanguagesReachesTheOthers) {
  const struct {
    TranslationLanguage from, to;
    const char* read;
    Texts queries;
  } cases[] = {
      {kJapanese, kNone, "ja 440 = ", {}},
      {kJapanese, kEnglish, "ja 440 = [en] ja 440", {"from=ja&to=en"}},
      {kJapanese, kArabic, "ja 440 = [ar] [en] ja 440 <", {"from=ja&to=en", "from=en&to=ar"}},
      {kSpokenEnglish, kNone, "en-US 440 = ", {}},
      {kSpokenEnglish, kJapanese, "en-US 440 = [ja] en-US 440", {"from=en-US&to=ja", "to=ja"}},
      {kSpokenFrench, kNone, "fr-FR 440 = ", {}},
      {kSpokenFrench, kJapanese, "fr-FR 440 = [ja] [en] fr-FR 440", {"from=fr-FR&to=en", "to=en", "from=en&to=ja"}},
      {kSpokenFrench, kArabic, "fr-FR 440 = [ar] fr-FR 440 <", {"from=fr-FR&to=ar", "to=ar"}},
      {{"", "de", "de"}, kArabic, "de 440 = [ar] de 440 <", {"from=de&to=ar"}},
  };
  Texts queries;
  for (const auto& [from, to, read, asked] : cases) {
    SCOPED_TRACE(read);
    run(from, to);
    microphones->say(440);
    expectSentence(read);
    queries.insert(queries.end(), asked.begin(), asked.end());
    EXPECT_EQ(textQueries(), queries);
    stop();
    EXPECT_THAT(reader->after("operation"), ElementsAre("1 " + from.vCode + ">" + to.vCode));
  }
  EXPECT_EQ(requestsOf(kSettingsAction), 1);
  EXPECT_EQ(requestsOf(kTokenAction), 1);
  EXPECT_FALSE(speakerSink->heard("failed"));
}

TEST_F(TranslationTest, AsksOnlyOnceForALanguageThatTheTextServiceDoesNotKnow) {
  run(kSpokenFrench, kArabic);
  for (const int pitch : {300, 400}) {
    microphones->say(pitch);
    expectSentence("fr-FR " + std::to_string(pitch) + " = [ar] fr-FR " + std::to_string(pitch) + " <");
  }
  EXPECT_THAT(textQueries(), ElementsAre("from=fr-FR&to=ar", "to=ar", "to=ar"));
}

TEST_F(TranslationTest, EndsWithItsMeetingAndMayStartAtOnceInTheNext) {
  run(kJapanese);
  microphones->play(300, 300ms);
  speaker->leaveConferenceAsync();
  EXPECT_TRUE(waitFor([&] { return !microphones->isOpen(); }));
  EXPECT_TRUE(awaitOpenConnections(0));
  ASSERT_TRUE(speakerSink->waitFor("left"));
  EXPECT_FALSE(start(kJapanese));
  speakerSink->reactWith([this](const std::string& event) {
    if (event == "joined") start(kSpokenEnglish, kNone, "other");
  });
  bringIn(*speaker, *speakerSink);
  ASSERT_TRUE(waitFor([&] { return microphones->isOpen("other"); }));
  expectToBeHeard(kSpokenEnglish, 500, "other");
}

TEST_F(TranslationTest, GoesThroughAProxyWithALogin) {
  service.setProxyCredentials("ada", "proxy@proxy-secret");
  const auto logIn = [&](bool isRight) {
    speaker->setProxySetting("127.0.0.1", service.proxyPort(), "ada", isRight ? "proxy@proxy-secret" : "wrong");
  };
  logIn(true);
  run(kJapanese, kEnglish);
  microphones->say(440);
  expectSentence("ja 440 = [en] ja 440");

  // Without the right login neither the text service nor the speech service is reached.
  logIn(false);
  microphones->say(440);
  ASSERT_TRUE(letTimePass([&] { return speakerSink->heard("failed 41020/7/901000"); }));
  logIn(true);
  run(kJapanese);
  logIn(false);
  start(kJapanese, kEnglish);
  EXPECT_TRUE(speakerSink->waitFor("failed 41020/7/801000"));

  speaker->setProxySetting("127.0.0.1", 0, "", "");  // counts as none
  run(kJapanese);
}

TEST_F(TranslationTest, HearsTheSystemsMicrophoneUpToTheStop) {
  setenv("KTLITE_SYNTHETIC_DEVICES", "tone=660", true);
  start(kSpokenEnglish, kArabic, "system");
  ASSERT_TRUE(waitFor([&] { return soundBytes() >= 5 * kBlockSize; }));
  speaker->stopTranslation(0);
  reader->waitFor("caption");
  // A busy machine makes the recording drop a frame now and then, which costs the tone a wave.
  EXPECT_THAT(reader->after("caption"), ElementsAre(testing::MatchesRegex(R"(en-US 6[56]0 = \[ar\] en-US 6[56]0 <)")));
  ASSERT_TRUE(awaitOpenConnections(0));
  EXPECT_FALSE(reader->heard("operation")) << "only a forced stop tells the meeting";
  unsetenv("KTLITE_SYNTHETIC_DEVICES");
}

TEST_F(TranslationTest, EachFailureIsToldOnceAndALaterStartWorks) {
  const std::string head = R"({"result":"OK","detail":{"status":200,"description":""})";
  const auto tokens = [&](const char* url, const char* token) {
    const auto speechAccess = service.meetings().with([](loopback::State& state) {
      state.speech.speechTokens.insert("good");
      return state.speech;
    });
    answer(kTokenAction, head + R"(,"MSSpeechServicesToken":"good","MSSpeechServicesRegion":")" +
                             speechAccess.recognitionAddress + R"(","MSTextURL":)" + url + R"(,"MSTextToken":)" +
                             token + "}");
  };
  const auto expire = [&](std::set<std::string> loopback::SpeechAccess::*kind) {
    for (const auto& language : {kJapanese, kSpokenEnglish}) {  // so that the client holds all of them
      run(language);
      stop();
    }
    reader->clear();
    service.meetings().with([&](loopback::State& state) { (state.speech.*kind).clear(); });
  };
  const auto sayOne = [&] { microphones->say(440); };
  const auto waitForTheLastTry = [&] { letTimePass([&] { return speakerSink->heard("failed"); }); };
  const auto sayInVain = [&] {
    sayOne();
    waitForTheLastTry();
  };
  const auto chooseInVain = [&] {
    microphones->play(0, 50ms);
    speaker->changeTranslationMicrophone("", "none");
  };
  const auto breakForGood = [&] {
    speech.setConduct(Conduct::Refusing);
    speech.cut();
    waitForTheLastTry();
  };
  const auto refusal = R"({"result":"NG","detail":{"status":"404","description":"no"}})";
  const struct {
    int reason;
    const TranslationLanguage& from;
    std::function<void()> before{}, whileRunning{};
    bool isAskedAnew = false;  ///< a meeting keeps what the meeting service has answered
    const char* mic = "mic";
  } cases[] = {
      {142000, kJapanese, [&] { cutOff(kSettingsAction); }, {}, true},
      {142100, kJapanese, [&] { answer(kSettingsAction, "<html>"); }, {}, true},
      {142200, kJapanese, [&] { answer(kSettingsAction, head + "}"); }, {}, true},
      {142300, kJapanese, [&] { answer(kSettingsAction, refusal); }, {}, true},
      {143000, kSpokenEnglish, [&] { cutOff(kTokenAction); }, {}, true},
      {143100, kSpokenEnglish, [&] { answer(kTokenAction, "<html>"); }, {}, true},
      {143200, kSpokenEnglish, [&] { answer(kTokenAction, head + "}"); }, {}, true},
      {143300, kJapanese, [&] { answer(kTokenAction, refusal); }, sayOne, true},
      {900000, kSpokenEnglish, [&] { tokens("null", R"("t")"); }, sayOne, true},
      {900100, kSpokenEnglish, [&] { tokens("null", "null"); }, sayOne, true},
      {901000, kJapanese, [&] { cutOff(kTextPath); }, sayInVain, true},
      {902500, kJapanese, [&] { answer(kTextPath, "<html>"); }, sayOne},
      {902800, kSpokenEnglish, [&] { answer(kTextPath, "[]"); }, sayOne},
      {801000, kJapanese, [&] { speech.setConduct(Conduct::Refusing); }},
      {803000, kJapanese, {}, breakForGood},
      {961500, kSpokenEnglish, {}, breakForGood},
      {960500, kSpokenEnglish, [&] { speaker->setProxySetting("[", 1, "", ""); }},
      {1000000, kJapanese, {}, {}, false, "none"},
      {960700, kSpokenEnglish, {}, {}, false, "none"},
      {960700, kSpokenEnglish, {}, {}, false, "other than chosen"},
      {1000000, kJapanese, {}, chooseInVain},
      {960700, kSpokenEnglish, {}, chooseInVain},
      {1000100, kJapanese, {}, [&] { microphones->lose(); }},
      {802000, kJapanese, [&] { expire(&loopback::SpeechAccess::amiVoicePasswords); }},
      {961500, kSpokenEnglish, [&] { expire(&loopback::SpeechAccess::speechTokens); }},
      {902700, kSpokenEnglish, [&] { expire(&loopback::SpeechAccess::textTokens); }, sayOne},
  };
  for (const auto& failure : cases) {
    SCOPED_TRACE(std::to_string(failure.reason) + ", row " + std::to_string(&failure - cases));
    if (failure.isAskedAnew) rejoin();
    speakerSink->clear();
    if (failure.before) failure.before();
    if (failure.whileRunning) {
      run(failure.from, kArabic);
      failure.whileRunning();
    } else {
      start(failure.from, kArabic, failure.mic);
    }
    ASSERT_TRUE(speakerSink->waitFor("failed"));
    const auto told = speakerSink->after("failed");

    for (const char* action : {kSettingsAction, kTokenAction, kTextPath}) service.script(action, {});
    speech.setConduct(Conduct::Serving);
    speaker->setProxySetting("", 0, "", "");
    run(failure.from);
    microphones->say(440);
    ASSERT_TRUE(reader->waitFor("caption"));
    EXPECT_THAT(told, ElementsAre("41020/7/" + std::to_string(failure.reason) + " "));
    EXPECT_LE(speakerSink->after("failed").size(), 1u);
    EXPECT_THAT(reader->after("operation"), ElementsAre("1 " + failure.from.vCode + ">ar"));
    stop();
    reader->clear();
  }
}

TEST_F(TranslationTest, EveryStartThatFailsIsTold) {
  for (int failures = 1; failures <= 3; ++failures) {
    start(kJapanese, kNone, "none");
    ASSERT_TRUE(reader->waitFor("operation", failures));
    EXPECT_TRUE(speakerSink->waitFor("failed", failures));
  }
  run(kJapanese, kNone);
  run(kJapanese, kNone);
  stop();
  EXPECT_EQ(speakerSink->after("failed").size(), 3u);
}

TEST_F(TranslationTest, TheMeetingIsToldOfTheEndWhenNoTranslationFollows) {
  run(kJapanese);
  speech.setConduct(Conduct::Stalled);
  speaker->stopTranslation(1);
  start(kSpokenEnglish, kNone, "other");
  speech.setConduct(Conduct::Serving);
  ASSERT_TRUE(waitFor([&] { return microphones->isOpen("other"); }));
  microphones->say(300, "other");
  ASSERT_TRUE(reader->waitFor("caption"));
  EXPECT_FALSE(reader->heard("operation"));
  speaker->stopTranslation(0);
  EXPECT_TRUE(reader->waitFor("operation 1"));
}

TEST_F(TranslationTest, TheMeetingIsToldOfNoEndWhenAStartWaits) {
  run(kSpokenEnglish, kJapanese);
  microphones->say(300);
  expectSentence("en-US 300 = [ja] en-US 300");
  answer(kTextPath, "[]");
  microphones->isSlow = true;
  microphones->say(300);  // which fails
  ASSERT_TRUE(awaitOpenConnections(0));
  std::this_thread::sleep_for(50ms);  // so that the end has been reported when the start comes
  start(kJapanese, kNone, "other");
  microphones->isSlow = false;
  ASSERT_TRUE(waitFor([&] { return microphones->isOpen("other"); }));
  microphones->say(400, "other");
  ASSERT_TRUE(reader->waitFor("caption"));
  EXPECT_FALSE(reader->heard("operation"));
}

TEST_F(TranslationTest, AServerWithoutOurTrustGetsNoToken) {
  loopback::Service stranger;
  const loopback::Speech impostor(service.meetings(), stranger.tls());
  start(kSpokenEnglish);
  EXPECT_TRUE(speakerSink->waitFor("failed 41020/7/961500"));
  EXPECT_TRUE(impostor.connections().empty());
}

TEST_F(TranslationTest, AServiceThatDoesNotAnswerIsGivenUp) {
  run(kSpokenEnglish);  // has the token at hand, since web requests go by the real time
  stop();
  speech.setConduct(Conduct::Stalled);
  start(kSpokenEnglish);
  EXPECT_TRUE(letTimePass([&] { return speakerSink->heard("failed 41020/7/961500"); }));

  speakerSink->clear();
  speech.setConduct(Conduct::Deaf);
  run(kSpokenEnglish);
  EXPECT_TRUE(letTimePass([&] {
    microphones->play(0, 100ms);
    return speakerSink->heard("failed 41020/7/961500");
  }));
}

TEST_F(TranslationTest, ATokenServesForNineMinutes) {
  for (const auto& [later, requests] : {std::pair(0s, 1), {540s, 1}, {1s, 2}}) {
    clock->advance(later);
    run(kSpokenEnglish);
    stop();
    EXPECT_EQ(requestsOf(kTokenAction), requests);
  }
}

TEST_F(TranslationTest, AMutedStartSilencesTheTranslationThatItReplacesAtOnce) {
  microphones->isSlow = true;
  run(kJapanese);
  speaker->startTranslation(kSpokenEnglish, kNone, "a name", "mic", true);
  microphones->say(200);
  speaker->stopTranslation(1);
  microphones->isSlow = false;
  ASSERT_TRUE(reader->waitFor("operation 1") && awaitOpenConnections(0));
  EXPECT_EQ(soundBytes(), 0u);
}

TEST_F(TranslationTest, AStartThatRepeatsTheOneUnderWayBringsItsOwnMute) {
  const auto startTwice = [&](bool isMuted) {
    const auto before = speech.connections().size();
    speech.setConduct(Conduct::Stalled);
    speaker->startTranslation(kJapanese, kNone, "a name", "mic", isMuted);
    ASSERT_TRUE(waitFor([&] { return speech.connections().size() > before; }));
    speaker->muteTranslationMicrophone(!isMuted);
    speaker->startTranslation(kJapanese, kNone, "a name", "mic", isMuted);
    speech.setConduct(Conduct::Serving);
    ASSERT_TRUE(waitFor([&] { return microphones->isOpen(); }));
  };
  startTwice(true);
  microphones->say(200);
  speaker->muteTranslationMicrophone(false);
  expectToBeHeard(kJapanese, 500);
  stop();

  startTwice(false);
  EXPECT_TRUE(waitFor([&] {
    microphones->say(600);
    return reader->heard("caption");
  }));
}

class RecognitionTest : public TranslationTest, public testing::WithParamInterface<const TranslationLanguage*> {
 protected:
  const TranslationLanguage& from = *GetParam();
};
INSTANTIATE_TEST_SUITE_P(BothServices, RecognitionTest, testing::Values(&kJapanese, &kSpokenEnglish),
                         [](const auto& info) { return info.param->vCode; });

TEST_P(RecognitionTest, GoesOnWithAnotherMicrophoneWhenOneIsUnpluggedInTheMiddle) {
  run(from);
  expectToBeHeard(from, 300);
  microphones->isNextGoing = true;  // with a whole docking station
  microphones->lose();
  microphones->lose("another");
  expectToBeHeard(from, 400, "another");
  speaker->changeTranslationMicrophone("", "going");  // the meeting has it for a moment, and the application follows
  ASSERT_TRUE(waitFor([&] { return microphones->isOpen("going"); }));
  microphones->lose("going");
  expectToBeHeard(from, 450, "another");
  speaker->changeTranslationMicrophone("a name", "mic");  // it is back
  expectToBeHeard(from, 500);
  ASSERT_FALSE(speakerSink->heard("failed"));

  microphones->lose();
  for (int i = 0; i < 100; ++i) microphones->lose("another");
  EXPECT_TRUE(speakerSink->waitFor("failed"));
}

TEST_P(RecognitionTest, NothingLeavesWhileMutedAndTheNextSentenceArrives) {
  start(from);
  speaker->muteTranslationMicrophone(true);  // before the start is carried out
  ASSERT_TRUE(waitFor([&] { return microphones->isOpen(); }));
  microphones->say(200);
  ASSERT_TRUE(awaitOpenConnections(0));

  speaker->muteTranslationMicrophone(false);
  microphones->play(300, 60ms);
  speaker->muteTranslationMicrophone(true);
  expectSentence(from.mCode + " 300 = ");
  ASSERT_TRUE(awaitOpenConnections(0));
  const auto whileMuted = steady_clock::now();
  microphones->say(400);

  speaker->muteTranslationMicrophone(false);
  microphones->play(400, 300ms, "mic", whileMuted);  // comes late
  expectToBeHeard(from, 500);

  speaker->changeTranslationMicrophone("", "other");
  EXPECT_FALSE(microphones->isOpen());
  expectToBeHeard(from, 600, "other");
  microphones->play(0, 50ms, "other");  // half a block, which only the stop sends
  stop();
  ASSERT_TRUE(awaitOpenConnections(0));
  EXPECT_EQ((soundBytes() + kBlockSize - 1) / kBlockSize, 22u);
}

TEST_P(RecognitionTest, ASlowServiceIsWaitedForWhileMutedAndHoldsUpNobodyAfterwards) {
  const auto mute = [&] {
    speaker->muteTranslationMicrophone(true);
    std::this_thread::sleep_for(100ms);  // so that the result is waited for
  };
  run(from);
  speech.setConduct(Conduct::Stalled);
  microphones->play(300, 300ms);
  mute();
  clock->advance(4s);
  std::this_thread::sleep_for(100ms);
  speech.setConduct(Conduct::Serving);
  expectSentence(from.mCode + " 300 = ");

  speaker->muteTranslationMicrophone(false);
  expectToBeHeard(from, 400);
  speech.setConduct(Conduct::Stalled);
  mute();
  speaker->muteTranslationMicrophone(false);
  microphones->say(500);
  const auto unmuted = clock->now();
  EXPECT_TRUE(letSecondsPass([&] { return speech.connections().size() == 3; }));
  EXPECT_LT(clock->now() - unmuted, 6s);
}

TEST_P(RecognitionTest, AConnectionThatEndsComesBackWithoutAnError) {
  run(from);
  for (std::size_t ended = 1; ended <= 4; ++ended) {
    expectToBeHeard(from, 100 * (ended + 1));
    if (ended % 2 == 0) {
      speech.cut();
    } else {
      speech.endTurn();
      microphones->play(0, 100ms);
    }
    ASSERT_TRUE(waitFor([&] { return speech.connections().size() == ended + 1; }));
  }
  expectToBeHeard(from, 900);
  EXPECT_FALSE(speakerSink->heard("failed"));
}

TEST_P(RecognitionTest, WhatIsSaidInAGapOfTheNetworkIsHeardAfterwards) {
  run(from);
  expectToBeHeard(from, 300);
  signalling.refuse(true);
  signalling.cut(speaker->getSelfParticipantId());
  breakOff();
  microphones->say(400);
  for (const auto begin = clock->now(); clock->now() - begin < 15s;) letRetry();
  speech.setConduct(Conduct::Serving);  // which the last try may still meet
  ASSERT_TRUE(letSecondsPass([&] { return logText().find("recognized:" + from.mCode + " 400") != std::string::npos; }));
  signalling.refuse(false);
  ASSERT_TRUE(letSecondsPass([&] { return reader->heard("caption"); }));
  expectSentence(from.mCode + " 400 = ");

  breakOff();
  microphones->say(500);
  speech.setConduct(Conduct::Serving);
  stop();
  expectSentence(from.mCode + " 500 = ");
  EXPECT_FALSE(speakerSink->heard("failed"));
}

TEST_P(RecognitionTest, ARepeatedConnectionThatEndsBeforeItHasWorkedIsTheLast) {
  run(from);
  speech.cut();
  ASSERT_TRUE(waitFor([&] { return speech.connections().size() == 2; }));
  microphones->play(0, 100ms);
  ASSERT_TRUE(waitFor([&] { return soundBytes() == kBlockSize; }));
  speech.cut();
  EXPECT_TRUE(speakerSink->waitFor("failed"));
  EXPECT_EQ(speech.connections().size(), 2u);
}

TEST_F(TranslationTest, HalfAnHourOnFreshConnectionsAndTokens) {
  constexpr auto kStep = 30s;  // every renewal falls on a step, after which the clock waits for the new connection
  std::map<std::string, ovra5::Clock::Time> handedOut;
  std::vector<ovra5::Clock::Time> opened;
  const auto look = [&] {
    const auto connections = speech.connections();
    for (const auto& token : service.meetings().with([](auto& state) { return state.speech.speechTokens; }))
      handedOut.emplace(token, clock->now());
    for (auto i = opened.size(); i < connections.size(); ++i) {
      opened.push_back(clock->now());
      EXPECT_LE(clock->now() - handedOut.at(connections[i].token), 540s);
    }
    EXPECT_LT(clock->now() - opened.back(), 600s);
  };
  run(kSpokenEnglish);
  look();
  std::size_t sentences = 0;
  const auto speak = [&] {
    const int pitch = 200 + 10 * static_cast<int>(++sentences);
    microphones->play(pitch, 300ms);
    microphones->play(0, 500ms);
    expectSentence("en-US " + std::to_string(pitch) + " = ");
  };
  for (auto time = kStep; time <= 30min; time += kStep) {
    clock->advance(kStep);
    // Nobody speaks in the middle, so that one renewal finds no end of a sentence.
    const bool isSpoken = time < 15min || time > 22min;
    if (isSpoken) speak();
    if (clock->now() - opened.back() >= (isSpoken ? 540s : 570s)) {
      ASSERT_TRUE(waitFor([&] { return speech.connections().size() > opened.size(); }));
      speak();
    }
    look();
  }
  EXPECT_TRUE(waitFor([&] { return soundBytes() == sentences * 8 * kBlockSize; }));
  EXPECT_EQ(opened.size(), 4u);
  EXPECT_FALSE(speakerSink->heard("failed"));
}

TEST_F(TranslationTest, APasswordThatHasExpiredIsAskedForAnew) {
  run(kJapanese);
  service.meetings().with([](loopback::State& state) { state.speech.amiVoicePasswords.clear(); });
  speech.cut();
  ASSERT_TRUE(waitFor([&] { return speech.connections().size() == 2; }));
  letRetry();
  expectToBeHeard(kJapanese, 300);
  EXPECT_EQ(requestsOf(kSettingsAction), 2);
  EXPECT_FALSE(speakerSink->heard("failed"));
}

TEST_F(TranslationTest, ARenewalThatFallsIntoAGapOfTheNetworkIsMadeAfterIt) {
  run(kSpokenEnglish);
  cutOff(kTokenAction);
  clock->advance(570s);
  ASSERT_TRUE(waitFor([&] { return requestsOf(kTokenAction) > 1; }));
  service.script(kTokenAction, {});
  letRetry();
  expectToBeHeard(kSpokenEnglish, 300);
  EXPECT_FALSE(speakerSink->heard("failed"));
}

TEST_F(TranslationTest, WhatTheTextServiceMissesInAGapOfTheNetworkIsTranslatedAfterIt) {
  run(kJapanese, kArabic);
  cutOff(kTextPath);
  microphones->say(300);
  ASSERT_TRUE(waitFor([&] { return logText().find("Text HTTP Request Send NG") != std::string::npos; }));
  service.script(kTextPath, {});
  ASSERT_TRUE(letSecondsPass([&] { return reader->heard("caption"); }));
  expectSentence("ja 300 = [ar] [en] ja 300 <");
  EXPECT_FALSE(speakerSink->heard("failed"));
}

TEST_F(TranslationTest, ATextServiceThatIsBusyOrStallsIsAskedAgain) {
  run(kJapanese, kEnglish);
  for (const Answer& answer :
       {Answer{.body = "{}", .isCutOff = true}, {.status = 429, .body = R"({"error":"busy"})"}, {.status = 503}}) {
    const auto before = textQueries().size();
    service.script(kTextPath, [this, answer](const auto&) {
      clock->stall(10s);
      return answer;
    });
    microphones->say(300);
    ASSERT_TRUE(waitFor([&] { return textQueries().size() > before; }));
    service.script(kTextPath, {});
    ASSERT_TRUE(letSecondsPass([&] { return reader->heard("caption"); }));
    expectSentence("ja 300 = [en] ja 300");
  }
  EXPECT_FALSE(speakerSink->heard("failed"));
}

TEST_F(TranslationTest, AStopInAGapOfTheNetworkDoesNotWaitForItsEnd) {
  run(kJapanese);
  breakOff();
  microphones->say(300);
  const auto tries = speech.connections().size();
  stop();
  EXPECT_EQ(speech.connections().size(), tries + 1);

  speech.setConduct(Conduct::Serving);
  run(kJapanese);
  signalling.refuse(true);
  signalling.cut(speaker->getSelfParticipantId());
  microphones->say(400);
  ASSERT_TRUE(waitFor([&] { return logText().find("recognized:ja 400") != std::string::npos; }));
  std::this_thread::sleep_for(50ms);  // so that the caption waits
  speaker->stopLogic();
  speaker.reset();
  EXPECT_TRUE(waitFor([&] { return microphones.use_count() == 1; }, 3s)) << "a thread is still there";
}

TEST_F(TranslationTest, AStopInAGapOfTheNetworkIsToldToTheMeetingAfterIt) {
  run(kJapanese);
  signalling.refuse(true);
  signalling.cut(speaker->getSelfParticipantId());
  ASSERT_TRUE(letSecondsPass([&] { return speakerSink->heard("reconnecting"); }));
  speaker->stopTranslation(1);
  ASSERT_TRUE(awaitOpenConnections(0));
  signalling.refuse(false);
  EXPECT_TRUE(letSecondsPass([&] { return reader->heard("operation 1"); }));
}

TEST_F(TranslationTest, SoundFlowsWhileTheTextServiceStalls) {
  std::promise<void> release;
  service.script(kTextPath, [until = release.get_future().share()](const loopback::Request& request) {
    until.wait();
    return Answer{.body = R"([{"translations":[{"text":")" + request.body.substr(10, 6) + R"("}]}])"};
  });
  run(kJapanese, kEnglish);
  for (const int pitch : {300, 400, 500}) microphones->say(pitch);
  EXPECT_TRUE(waitFor([&] { return soundBytes() == 30 * kBlockSize; }));
  EXPECT_FALSE(reader->heard("caption"));
  release.set_value();
  reader->waitFor("caption", 3);
  EXPECT_THAT(reader->after("caption"), ElementsAre("ja 300 = ja 300", "ja 400 = ja 400", "ja 500 = ja 500"));
}

/// Each case leaves the translation waiting for one of its services.
class StallTest : public TranslationTest, public testing::WithParamInterface<std::string> {
 protected:
  void stall() {
    const auto& where = GetParam();
    const auto connections = speech.connections().size();
    const auto requests = requestsOf(kTokenAction);
    speech.setConduct(where == "opening" ? Conduct::Stalled : Conduct::Serving);
    if (where == "token") keepSilent(kTokenAction);
    if (where == "text") keepSilent(kTextPath);
    if (where == "token" || where == "opening") {
      start(kSpokenEnglish, kArabic);
      ASSERT_TRUE(waitFor([&] {
        return where == "token" ? requestsOf(kTokenAction) > requests : speech.connections().size() > connections;
      }));
      return;
    }
    run(kSpokenEnglish, kArabic);
    if (where == "gap") return breakOff();
    if (where == "result") speech.setConduct(Conduct::Stalled);
    const auto queries = textQueries().size();
    microphones->say(440);
    ASSERT_TRUE(waitFor([&] { return where == "result" || textQueries().size() > queries; }));
  }
};
INSTANTIATE_TEST_SUITE_P(EachService, StallTest, testing::Values("token", "opening", "gap", "result", "text"),
                         [](const auto& info) { return info.param; });

TEST_P(StallTest, HoldsUpNeitherStopNorRelease) {
  stall();
  const auto begin = steady_clock::now();
  speaker->stopTranslation(1);
  ASSERT_TRUE(waitFor([&] { return !microphones->isOpen(); }));
  clock->advance(2s);
  ASSERT_TRUE(reader->waitFor("operation 1"));
  EXPECT_LT(steady_clock::now() - begin, 8s) << "it has waited for the limit of a web request";

  stall();
  speaker->stopLogic();
  speaker.reset();
  EXPECT_FALSE(microphones->isOpen());
  EXPECT_TRUE(waitFor([&] { return microphones.use_count() == 1; }, 3s)) << "a thread is still there";
  EXPECT_FALSE(speakerSink->heard("failed"));
}

TEST_F(TranslationTest, TheSinkMayStartAgainOrReleaseTheClient) {
  speakerSink->reactWith([this](const std::string& event) {
    if (event.starts_with("failed 41020/7/1000000")) start(kJapanese);
    if (event.starts_with("failed 41020/7/1000100")) boost::atomic_store(&speaker, {});
  });
  start(kJapanese, kNone, "none");
  ASSERT_TRUE(waitFor([&] { return microphones->isOpen(); }));
  microphones->lose();
  ASSERT_TRUE(waitFor([&] { return !boost::atomic_load(&speaker) && microphones.use_count() == 1; }));
}

}  // namespace
