// What a client's conference member asks to receive.
#include <array>
#include <chrono>
#include <utility>

#include "base/zartask/whilealive.h"
#include "zar/cmcp/clientmember_impl.h"
#include "zar/records/media/conversion.h"

namespace {

/// Before something is asked for again that met with a server's error.
constexpr std::chrono::seconds kPause{3};

bool mayPass(std::uint32_t result) {
  return result >= zarResult::ServerError && result != static_cast<std::uint32_t>(ZarCmcpResult::NotImplemented);
}

std::optional<ZarProtocolShowParameters> parametersOf(const std::optional<ZarShowRequest>& show) {
  return show ? std::optional(ZarShowRequestToProtocol(*show)) : std::nullopt;
}

bool askForVideo(ZarCmcpClientMember& member, const std::string& subject, ZarCmcpDynamicVideo video) {
  return member.ask(subject, ZarCmcpConferenceShowSelected{.video = std::move(video)});
}

bool askForSource(ZarCmcpClientMember& member, ZarCmcpConferenceShow show) {
  const auto subject = "source " + show.sourceId;
  return member.ask(subject, std::move(show));
}

}  // namespace

bool ZarCmcpClientMember::ask(const std::string& subject, Wish wish) {
  const ZarSendReceipt receipt;
  {
    const ZarNotifier::Lock guard(calls.sends, calls.lock);
    const auto* const show = std::get_if<ZarCmcpConferenceShow>(&wish);
    if (!show || show->state != ZarCmcpStreamState::on) {
      shown.erase(subject);
    } else if (const auto [known, isNew] = shown.try_emplace(subject, *show);
               !isNew && std::exchange(known->second, *show) == *show) {
      return true;
    }
    wishes[subject] = std::make_shared<const Wish>(std::move(wish));
    sendWish(subject, receipt);
  }
  return receipt.take();
}

void ZarCmcpClientMember::sendWish(const std::string& subject, const ZarSendReceipt& receipt, int repeats) {
  calls.sends.post([alive = self(), subject, wish = wishes.at(subject), receipt, repeats] {
    const auto isCurrent = [subject, wish](const ZarCmcpClientMember& member) {
      const auto known = member.wishes.find(subject);
      return known != member.wishes.end() && known->second == wish;
    };
    const auto answered = [=, &member = *alive](const ZarCmcpReply* reply, const std::string&, bool) {
      const std::lock_guard guard(member.calls.lock);
      if (!reply || reply->result != static_cast<std::uint32_t>(ZarCmcpResult::Ok)) member.shown.erase(subject);
      if (!reply || !isCurrent(member)) return;
      if (repeats == 0 || !mayPass(reply->result)) {
        member.wishes.erase(subject);
        return;
      }
      auto& clock = member.endpoint->clock();
      clock.callAt(clock.now() + kPause, ZarWhileAlive(member.self(), [=](ZarCmcpClientMember& self) {
                     const ZarNotifier::Lock again(self.calls.sends, self.calls.lock);
                     if (self.isJoined() && isCurrent(self)) self.sendWish(subject, {}, repeats - 1);
                   }));
    };
    if (alive->sendCommand(*wish, answered)) return;
    receipt.fail();
    const std::lock_guard guard(alive->calls.lock);
    alive->shown.erase(subject);
  });
}

void ZarCmcpClientMemberRepeatUnanswered(ZarCmcpClientMember& member) {
  const ZarNotifier::Lock guard(member.calls.sends, member.calls.lock);
  for (const auto& [subject, wish] : member.wishes) member.sendWish(subject, {});
}

bool ZarCmcpClientMemberShowSource(ZarCmcpClientMember& member, const std::string& sourceId,
                                   const std::optional<ZarShowRequest>& show) {
  return askForSource(member, {.sourceId = sourceId, .state = ZarCmcpStreamState::on, .params = parametersOf(show)});
}

bool ZarCmcpClientMemberShowSourceAutomatically(ZarCmcpClientMember& member, const std::string& sourceId) {
  return askForSource(member, {.sourceId = sourceId, .state = ZarCmcpStreamState::auto_});
}

bool ZarCmcpClientMemberHideSource(ZarCmcpClientMember& member, const std::string& sourceId) {
  return askForSource(member, {.sourceId = sourceId, .state = ZarCmcpStreamState::off});
}

bool ZarCmcpClientMemberSelectAudio(ZarCmcpClientMember& member, std::uint32_t count) {
  return member.ask(
      "audio", ZarCmcpConferenceShowSelected{
                   .audio = ZarCmcpDynamicAudio{.count = count,
                                                .policy = ZarCmcpDynamicAudioStreamSelectionPolicy::loudestSpeaker}});
}

bool ZarCmcpClientMemberSelectVideo(ZarCmcpClientMember& member, const std::vector<ZarCmcpGenerationRequest>& requests,
                                    bool switchOthersOff) {
  std::array<const ZarCmcpGenerationRequest*, kZarCmcpGenerations> slots{};
  for (const auto& request : requests)
    if (request.id < slots.size()) slots[request.id] = &request;
  ZarCmcpDynamicVideo video;
  std::string subject = "generations";
  for (std::uint32_t id = 0; id < slots.size(); ++id) {
    if (!slots[id] && !switchOthersOff) continue;
    subject += ' ' + std::to_string(id);
    if (slots[id] && slots[id]->on)
      video.generation.push_back(
          {.id = id, .state = ZarCmcpGenerationState::on, .params = parametersOf(slots[id]->show)});
    else
      video.generation.push_back({.id = id, .state = ZarCmcpGenerationState::off});
  }
  return askForVideo(member, subject, std::move(video));
}

bool ZarCmcpClientMemberSetSelfViewPolicy(ZarCmcpClientMember& member, ZarCmcpSelfViewPolicy policy) {
  return askForVideo(member, "self view", {.policy = policy});
}

bool ZarCmcpClientMemberSetDynamicViewPolicy(ZarCmcpClientMember& member, bool showEvenIfStaticallyViewed) {
  using enum ZarCmcpDynamicViewPolicy;
  return askForVideo(
      member, "dynamic view",
      {.dynamicViewPolicy = showEvenIfStaticallyViewed ? ShowEvenIfStaticallyViewed : ShowIfNotStaticallyViewed});
}

bool ZarCmcpClientMemberBlockParticipants(ZarCmcpClientMember& member, const std::vector<std::string>& block,
                                          const std::vector<std::string>& unblock) {
  ZarCmcpDynamicVideo video;
  for (const auto& id : block) video.block.push_back({.id = id, .on = true});
  for (const auto& id : unblock) video.block.push_back({.id = id, .on = false});
  return member.post(ZarCmcpConferenceShowSelected{.video = std::move(video)});
}
