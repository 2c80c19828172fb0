/*
 * Checks the translation rules as plain functions and values: which actions follow from a command
 * or an event, which queued commands are passed over, which recognizer and text steps a pair of
 * languages gets, and what a full ring buffer keeps. For the control rules, a line of words is
 * turned into commands and events, fed one by one to stepOn, and the returned state is carried
 * into the next call. Actions and final phase come out as one string, so a case is one row of
 * script and expectation.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

#include "src/translation/plan.h"
#include "src/translation/ringbuffer.h"
#include "src/translation/statecontroller.h"

namespace {

using namespace ovra5::translation;
using Command = TranslatorCommand;

/// A start is named after its microphone.
Command commandOf(const std::string& word) {
  // Whatever is no command here and no event in play() becomes a start with that word as its
  // microphone, so a misspelt event shows up as an unexpected request, not as an error.
  if (word == "stop") return {Command::Stop};
  if (word == "force") return {Command::StopForce};
  if (word == "join") return {Command::Abandon};
  return {Command::Start, {.from = {"", "en", "en-US"}, .mic = {"", word}}};
}

/// The actions that follow from these commands and events, and the phase at the end.
std::string play(const std::string& script) {
  const std::map<std::string, TranslatorEvent> events{{"connected", TranslatorEvent::Connected},
                                                      {"running", TranslatorEvent::Running},
                                                      {"stopped", TranslatorEvent::Stopped},
                                                      {"failed", TranslatorEvent::Failed}};
  // Both arrays are indexed by the enumerator's number, so their order has to follow the order in
  // the enums.
  const char* const actions[] = {"prepare", "run", "stop", "abort", "release", "announce"};
  const char* const phases[] = {"None", "Starting", "Connected", "Run", "Stopping"};
  std::string told;
  ControlState state;
  std::istringstream words(script);
  for (std::string word; words >> word;) {
    const auto step = events.contains(word) ? stepOn(state, events.at(word)) : stepOn(state, commandOf(word));
    // The new state is taken over before the actions are told, because a prepare prints the
    // microphone of the state it leads to.
    state = step.next;
    for (const auto action : step.actions) {
      told += actions[static_cast<int>(action)];
      told += action == ControlAction::Prepare ? ":" + state.current.mic.deviceId + " " : " ";
    }
  }
  return told + phases[state.phase];
}

TEST(TranslationControlTest, EveryCommandAndEventInEveryPhase) {
  // In "a b c connected stopped", b and then c replace the waiting request while a is starting.
  // Once connected, a is stopped instead of run, and its end releases it and prepares c; b never
  // appears.
  const std::pair<const char*, const char*> cases[] = {
      {"stop force join connected running failed stopped", "None"},
      {"a connected running", "prepare:a run Run"},
      // the same request again
      {"a a connected a running", "prepare:a run Run"},
      {"a b a connected running", "prepare:a run Run"},
      {"a connected running a stopped", "prepare:a run stop release prepare:a Starting"},
      // another one
      {"a b c", "prepare:a Starting"},
      {"a b c connected stopped", "prepare:a stop release prepare:c Starting"},
      {"a connected b running stopped", "prepare:a run stop release prepare:b Starting"},
      {"a connected running b c stopped connected", "prepare:a run stop release prepare:c run Connected"},
      // stops
      {"a stop connected stopped", "prepare:a abort release None"},
      {"a force stopped", "prepare:a abort release announce None"},
      {"a connected stop", "prepare:a run stop Stopping"},
      {"a connected running stop stop stopped", "prepare:a run stop release None"},
      {"a connected running force stop stopped", "prepare:a run stop release announce None"},
      {"a connected running b force stopped", "prepare:a run stop release announce None"},
      {"a connected running force b stopped", "prepare:a run stop release announce prepare:b Starting"},
      // failures
      {"a b failed stopped", "prepare:a abort release announce None"},
      {"a connected failed running stopped", "prepare:a run abort release announce None"},
      {"a connected running failed b stopped", "prepare:a run abort release announce prepare:b Starting"},
      {"a connected running force failed stopped", "prepare:a run stop abort release announce None"},
      // another meeting
      {"a connected running join stopped", "prepare:a run abort release None"},
      {"a b join stopped", "prepare:a abort release None"},
      {"a connected running force join b stopped", "prepare:a run stop abort release prepare:b Starting"},
  };
  for (const auto& [script, expected] : cases) EXPECT_EQ(play(script), expected) << script;
}

TEST(TranslationControlTest, ABurstCollapsesButPassesOverNoForcedStopAndNoJoin) {
  std::deque<Command> commands;
  // The first pop passes over a and stop to return force, the second passes over b to return join,
  // the third passes over c and stop to return d, and the fourth finds nothing.
  for (const char* word : {"a", "stop", "force", "b", "join", "c", "stop", "d"}) commands.push_back(commandOf(word));
  EXPECT_EQ(popLatest(commands)->type, Command::StopForce);
  EXPECT_EQ(popLatest(commands)->type, Command::Abandon);
  EXPECT_EQ(popLatest(commands)->parameter.mic.deviceId, "d");
  EXPECT_FALSE(popLatest(commands));
}

TEST(TranslationPlanTest, OnlyTheWholeVCodeDecidesInAnyCase) {
  const auto upper = plan({"", "JA", "ja-m"}, {"", "EN", "en-m"});
  EXPECT_EQ(upper.recognizer, RecognitionService::AmiVoice);
  EXPECT_THAT(upper.steps, testing::ElementsAre(TextStep{"ja-m", "en-m"}));
  EXPECT_EQ(plan({"", "ja-JP", "ja"}, {}).recognizer, RecognitionService::Speech);
  EXPECT_THAT(plan({"", "ja", "ja"}, {"", "de", ""}).steps, testing::IsEmpty());
}

TEST(RingBufferTest, KeepsTheOldestBlocksWithTheirOwnLengths) {
  // Two blocks of three bytes: "long" is cut to "lon", and "lost" is dropped because both blocks
  // are taken. Popping "a" makes room for "bc".
  RingBuffer ring(3, 2);
  for (const char* block : {"a", "long", "lost"}) ring.push(block);
  EXPECT_EQ(ring.pop(), "a");
  ring.push("bc");
  EXPECT_EQ(ring.pop(), "lon");
  EXPECT_EQ(ring.pop(), "bc");
  EXPECT_EQ(ring.pop(), std::nullopt);
}

}  // namespace
