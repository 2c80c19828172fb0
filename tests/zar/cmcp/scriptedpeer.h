// A stack of conference control whose peer is played by hand, in literal texts.
#pragma once

#include <deque>
#include <functional>

#include "tests/kit/manualclock.h"
#include "zar/cmcp/cmcpsignalingstack.h"
#include "zar/protocolstack/protocol.h"

namespace test {

struct RecordingTunnel final : ZarTunnel {
  bool send(std::string packet, std::function<void(bool)>) override {
    const bool succeeds = !broken;
    if (succeeds) packets.push_back(std::move(packet));
    if (const auto act = std::exchange(whileSending, nullptr)) act();
    return succeeds;
  }
  std::string peerName() const override { return "scip:peer"; }

  std::vector<std::string> packets;
  bool broken = false;
  std::function<void()> whileSending;  ///< once
};

class ScriptedPeer {
 public:
  ScriptedPeer() {
    ZarCmcpSignalingStackAddListener(*stack, "scip:me");
    ZarCmcpSignalingStackStart(*stack);
  }
  virtual ~ScriptedPeer() = default;

  /// Numbers are the peer's replies to our oldest command ("200-" names no dialog), and "+n" lets seconds go by.
  /// "break" makes the tunnel refuse, "close" closes it; any other word is for `act`. The story has what was noted,
  /// "false" for an act, ">command" for what we sent, and "=result" for our replies other than 200.
  std::string play(const std::string& script) {
    story.clear();
    std::istringstream words(script);
    for (std::string word; words >> word; collect()) {
      if (word == "break" || word == "close") tunnel->broken = true;
      if (word == "close")
        ZarCmcpSignalingStackCloseTunnel(*stack, *tunnel);
      else if (word[0] == '+')
        clock->advance(std::chrono::seconds(std::stoi(word)));
      else if (std::isdigit(word[0]))
        reply(word.substr(0, 3), !word.ends_with('-'));
      else if (word != "break" && !act(word))
        note("false");
    }
    return story;
  }

  /// The peer numbers its end of each dialog 100 higher than we do. `opens`: it doesn't name ours yet.
  bool command(std::uint32_t dialog, const std::string& element, bool opens = false) {
    send("<request transactionId=\"" + std::to_string(++requests_) +
         "\"><commands version=\"5\" from=\"scip:claimed\"><from/><command>" + "<dialogId><local>" +
         std::to_string(dialog + 100) + "</local>" + (opens ? "" : "<remote>" + std::to_string(dialog) + "</remote>") +
         "</dialogId>" + element + "</command></commands></request>");
    collect();
    return true;
  }

  void collect() {
    for (const auto& text : std::exchange(tunnel->packets, {})) {
      last = text;
      const auto packet = xml::parse<ZarCmcpPacket>(text).value();
      ownUri = packet.srcUri;
      peerUri = packet.dstUri;
      for (const auto& item : packet.items) {
        if (const auto* request = std::get_if<ZarCmcpRequest>(&item)) {
          const auto& command = request->commands.command.at(0);
          open_.emplace_back(request->transactionId, command.dialogId.local);
          const std::string name(xml::chosenName(command));
          note('>' + name.substr(name.starts_with("conference") ? 10 : 0));
        } else if (const auto result = std::get<1>(std::get<ZarCmcpResponse>(item).replies.content).at(0).result;
                   result != 200) {
          note('=' + std::to_string(result));
        }
      }
    }
  }

  /// The last packet, without its declarations of namespaces.
  std::string sent() {
    collect();
    std::string text = last;
    for (std::size_t at; (at = text.find(" xmlns=\"")) != text.npos;) text.erase(at, text.find('"', at + 8) + 1 - at);
    return text;
  }

  void note(const std::string& word) { story += (story.empty() ? "" : " ") + word; }
  template <class Value>
  void note(const std::string& word, Value value) {
    note(word + ':' + std::to_string(static_cast<int>(value)));
  }

  const std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
  const std::shared_ptr<RecordingTunnel> tunnel = std::make_shared<RecordingTunnel>();
  std::string story, last, ownUri = "scip:me;tag=1", peerUri = "scip:peer;tag=2";
  const std::shared_ptr<ZarCmcpSignalingStack> stack = ZarCmcpSignalingStackConstruct(clock);

 private:
  virtual bool act(const std::string& word) = 0;

  void reply(const std::string& result, bool named) {
    ASSERT_FALSE(open_.empty());
    const auto [number, dialog] = open_.front();
    open_.pop_front();
    send("<response transactionId=\"" + std::to_string(number) + "\"><replies version=\"5\"><from/><reply result=\"" +
         result + "\"><dialogId><local>" + std::to_string(dialog) + "</local>" +
         (named ? "<remote>" + std::to_string(dialog + 100) + "</remote>" : "") +
         "</dialogId></reply></replies></response>");
  }

  void send(const std::string& item) {
    ZarCmcpSignalingStackProcessTunnelPacket(
        *stack, tunnel,
        "<packet srcUri=\"" + peerUri + "\" dstUri=\"" + ownUri + "\" version=\"2\">" + item + "</packet>");
  }

  int requests_ = 0;
  std::deque<std::pair<std::uint32_t, std::uint32_t>> open_;  // each command's number and dialog
};

struct Scene {
  const char *script, *story;
  std::size_t dialogs;  ///< that remain
};

template <class Peer>
void playAll(const char* prelude, std::initializer_list<Scene> scenes) {
  for (const Scene& scene : scenes) {
    SCOPED_TRACE(scene.script);
    Peer peer;
    peer.play(prelude);
    EXPECT_EQ(peer.play(scene.script), scene.story);
    EXPECT_EQ(ZarCmcpSignalingStackCountDialogs(*peer.stack), scene.dialogs);
    if (scene.dialogs == 0) {
      EXPECT_EQ(peer.play("+100 close"), "") << "an end is told once";
    }
  }
}

}  // namespace test
