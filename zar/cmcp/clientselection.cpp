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
/// Between two sizes of a picture.
constexpr std::chrono::milliseconds kSizePeriod{500};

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
    std::optional<ovra5::Clock::Time> due;
    const auto* const show = std::get_if<ZarCmcpConferenceShow>(&wish);
    if (!show || show->state != ZarCmcpStreamState::on) {
      shown.erase(subject);
    } else if (const auto [known, isNew] = shown.try_emplace(subject, Shown{*show, {}}); !isNew) {
      const auto before = std::exchange(known->second.wanted, *show);
      if (before == *show) return true;
      if (before.params) due = known->second.sent + kSizePeriod;
    }
    wishes[subject] = std::make_shared<const Wish>(std::move(wish));
    if (due && *due > endpoint->clock().now()) {
      sendWishAt(*due, subject);
    } else {
      sendWish(subject, receipt);
    }
  }
  return receipt.take();
}

bool ZarCmcpClientMember::isCurrent(const std::string& subject, const std::shared_ptr<const Wish>& wish) const {
  const auto known = wishes.find(subject);
  return known != wishes.end() && known->second == wish;
}

void ZarCmcpClientMember::sendWishAt(ovra5::Clock::Time due, const std::string& subject, int repeats) {
  endpoint->clock().callAt(
      due, ZarWhileAlive(self(), [subject, wish = wishes.at(subject), repeats](ZarCmcpClientMember& self) {
        const ZarNotifier::Lock guard(self.calls.sends, self.calls.lock);
        if (self.isJoined() && self.isCurrent(subject, wish)) self.sendWish(subject, {}, repeats);
      }));
}

void ZarCmcpClientMember::sendWish(const std::string& subject, const ZarSendReceipt& receipt, int repeats) {
  if (const auto known = shown.find(subject); known != shown.end()) known->second.sent = endpoint->clock().now();
  calls.sends.post([alive = self(), subject, wish = wishes.at(subject), receipt, repeats] {
    const auto answered = [=, &member = *alive](const ZarCmcpReply* reply, const std::string&, bool) {
      const std::lock_guard guard(member.calls.lock);
      if (!reply || reply->result != static_cast<std::uint32_t>(ZarCmcpResult::Ok)) member.shown.erase(subject);
      if (!reply || !member.isCurrent(subject, wish)) return;
      if (repeats == 0 || !mayPass(reply->result)) {
        member.wishes.erase(subject);
        return;
      }
      member.sendWishAt(member.endpoint->clock().now() + kPause, subject, repeats - 1);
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
