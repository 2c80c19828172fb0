#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "loopback/speech/session.h"
#include "src/meetingservice/speechrequests.h"
#include "src/translation/protocol.h"
#include "src/translation/texttranslator.h"

namespace {

using namespace ovra5;
using namespace ovra5::translation;

template <class Task>
int reasonOf(Task task) try {
  task();
  return 0;
} catch (const TranslationFailure& failure) {
  return failure.reason;
}

const AmiVoiceInfo kAmiVoice{"id", "pass word", "ami.invalid", "dsr", "engine", "word"};

TEST(SpeechProtocolTest, TheAddressIsMadeOfRegionAndLanguage) {
  EXPECT_EQ(speechSetup({"japan-east2", "token"}, "fr-FR&x=\r\n").address,
            "wss://japan-east2.stt.speech.microsoft.com/speech/recognition/conversation/cognitiveservices/v1"
            "?language=fr-FR%26x%3D%0D%0A");
  const std::pair<MSTranslatorInfo, int> refused[] = {
      {{"", ""}, 960100},
      {{"east", ""}, 960200},
      {{"other.invalid/", "token"}, 960300},
      {{"ws://127.0.0.1", "token"}, 960300},
      {{"wss://127.0.0.1/ HTTP/1.1", "token"}, 960300},
      {{"east", "token\r\nHost: other"}, 960300},
  };
  for (const auto& [info, reason] : refused)
    EXPECT_EQ(reasonOf([&] { speechSetup(info, "en"); }), reason) << info.speechServicesRegion;
}

TEST(SpeechProtocolTest, OnlyASuccessfulPhraseIsASentence) {
  const std::pair<const char*, RecognitionEvent> cases[] = {
      {"X:1\r\npath: speech.phrase\r\n\r\n{\"RecognitionStatus\":\"Success\",\"DisplayText\":\"Hi.\"}",
       {RecognitionEvent::Sentence, "Hi."}},
      {"Path:speech.phrase\r\n\r\n{\"RecognitionStatus\":\"NoMatch\",\"DisplayText\":\"Hi.\"}", {}},
      {"Path:speech.phrase\r\n\r\n{\"RecognitionStatus\":\"Success\",\"DisplayText\":7}", {}},
      {"Path:speech.phrase\r\n\r\n[]", {}},
      {"Path:speech.other\r\n\r\nPath:turn.end\r\n", {}},
      {"Path:speech.endDetected\r\n\r\n{}", {RecognitionEvent::Enough}},
      {"Path:turn.end\r\n", {RecognitionEvent::Over}},
  };
  for (const auto& [message, event] : cases) EXPECT_EQ(kSpeechProtocol.read(message), event) << message;
}

TEST(AmiVoiceProtocolTest, NoSettingChangesTheCommand) {
  const auto setup = amiVoiceSetup(kAmiVoice);
  EXPECT_EQ(setup.address, "wss://ami.invalid/v1/");
  EXPECT_EQ(std::string(setup.firstFrames.at(0).payload),
            R"(s 16k engine authorization="pass word" profileWords=word)");
  const std::function<void(AmiVoiceInfo&)> faults[] = {
      [](auto& info) { info.speechServerAddress = ""; }, [](auto& info) { info.speechServerAddress = "a@b"; },
      [](auto& info) { info.dsrServerUri = ""; },        [](auto& info) { info.gramFileName = ""; },
      [](auto& info) { info.gramFileName = "a\nb"; },    [](auto& info) { info.clientPassword = "a\"b"; },
      [](auto& info) { info.userWord = "a\" key=\"b"; },
  };
  for (const auto& spoil : faults) {
    auto info = kAmiVoice;
    spoil(info);
    EXPECT_EQ(reasonOf([&] { amiVoiceSetup(info); }), 800000) << &spoil - faults;
  }
}

TEST(AmiVoiceProtocolTest, SoundTakesAnEighthOfItsSamples) {
  const auto sound = amiVoiceSetup(kAmiVoice).sound;
  std::size_t size = 0;
  for (int block = 0; block < 10; ++block) size += sound(std::string(3200, 1)).payload.size();
  EXPECT_LT(size, 4500u);
}

TEST(AmiVoiceProtocolTest, NoiseIsNoSentence) {
  const std::pair<const char*, RecognitionEvent> cases[] = {
      {R"(A{"text":"はい。"})", {RecognitionEvent::Sentence, "はい。"}},
      {R"(A {"text":"はい。","code":"o","message":"low confidence"})", {}},
      {R"(A {"text":"。"})", {}},
      {R"(A {"text":"_br"})", {}},
      {R"(U {"text":"は"})", {}},
      {"A", {}},
      {"s no", {RecognitionEvent::Refused, "s no"}},
      {"p full", {RecognitionEvent::Broken, "p full"}},
      {"e timeout", {RecognitionEvent::Broken, "e timeout"}},
  };
  for (const auto& [message, event] : cases) EXPECT_EQ(kAmiVoiceProtocol.read(message), event) << message;
}

TEST(ProtocolTest, AnEndlessSentenceIsNone) {
  for (const std::size_t length : {64'000u, 64'001u}) {
    const auto text = "\":\"" + std::string(length, 'a') + "\"}";
    const auto expected = length > 64'000 ? RecognitionEvent::Nothing : RecognitionEvent::Sentence;
    EXPECT_EQ(kAmiVoiceProtocol.read("A {\"text" + text).kind, expected);
    EXPECT_EQ(
        kSpeechProtocol.read("Path: speech.phrase\r\n\r\n{\"RecognitionStatus\":\"Success\",\"DisplayText" + text).kind,
        expected);
  }
}

TEST(TextReplyTest, EachUnusableReplyHasItsReason) {
  EXPECT_EQ(analyzeResponseBody(R"([{"translations":[{"text":"eins"},{"text":"zwei"}]}])"), "eins");
  const std::pair<const char*, int> cases[] = {
      {"<html>", 902500},
      {R"(<img src="http://wf.invalid/block.jpg">)", 902600},
      {R"({"error":"no"})", 902700},
      {"[]", 902800},
      {R"([{"translations":[]}])", 902800},
      {R"([{"translations":{"text":"eins"}}])", 902800},
      {R"([{"translations":["eins"]}])", 902800},
      {"{}", 902900},
      {"null", 902900},
  };
  for (const auto& [reply, reason] : cases) EXPECT_EQ(reasonOf([&] { analyzeResponseBody(reply); }), reason) << reply;
}

TEST(TextReplyTest, TheImageOfTheBlockPageIsASetting) {
  for (const auto& [image, reason] : {std::pair("http://filter.invalid/no.png", 902600), {"", 902500}}) {
    setenv("KTLITE_BLOCK_PAGE_IMAGE", image, true);
    EXPECT_EQ(reasonOf([] { analyzeResponseBody(R"(<img src="http://filter.invalid/no.png">)"); }), reason);
  }
  unsetenv("KTLITE_BLOCK_PAGE_IMAGE");
}

// The other tests prove something only if these servers refuse what the protocols forbid.
TEST(LoopbackSpeechTest, RefusesWhatTheProtocolsForbid) {
  const auto speech = speechSetup({"east", "token"}, "en");
  const auto &configuration = speech.firstFrames.at(0), &riff = speech.firstFrames.at(1);
  auto undated = configuration;
  undated.payload[undated.payload.find("X-Timestamp")] = 'Y';
  const std::pair<std::vector<Frame>, const char*> cases[] = {
      {{riff}, "audio before speech.config"},
      {{configuration, speech.sound(std::string(3200, 0))}, "no RIFF header"},
      {{undated}, "X-Timestamp"},
      {{configuration, riff, speech.sound(std::string(8194, 0))}, "too much audio"},
  };
  for (const auto& [frames, rule] : cases) {
    const auto talk = [&] {
      const auto session = loopback::speechSession("en");
      for (const auto& frame : frames) session->take(frame.payload, frame.opcode == Frame::Text);
    };
    EXPECT_THAT(talk, testing::ThrowsMessage<loopback::RecognitionSession::Violation>(testing::StrEq(rule)));
  }
  EXPECT_THAT(loopback::amiVoiceSession({})->take("p00", false), testing::ElementsAre(testing::StartsWith("p ")));
  const auto amiVoice = loopback::amiVoiceSession([](const auto&) { return true; });
  EXPECT_THAT(amiVoice->take("s 16k -a-general authorization=key", true), testing::ElementsAre("s"));
  EXPECT_THAT(amiVoice->take("p" + std::string(3200, 0), false), testing::ElementsAre(testing::StartsWith("p ")));
}

}  // namespace
